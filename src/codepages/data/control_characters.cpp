// Written by tools/import_code_pages.cpp from ICU 72.1. Do not edit.
// clang-format off
#include "codepages/data/imported_segments.h"
#include "codepages/table_entries.h"

using namespace std::string_view_literals;

namespace {

// The control characters of ASCII
constexpr MappingRun kC0[] = {
{"\x00"sv, U"\u0000\u0001\u0002\u0003\u0004\u0005\u0006\u0007\u0008\u0009\u000A\u000B\u000C\u000D\u000E\u000F\u0010\u0011\u0012\u0013\u0014\u0015\u0016\u0017\u0018\u0019\u001A\u001B\u001C\u001D\u001E\u001F"sv},
{"\x7F"sv, U"\u007F"sv},
};

// The others, in ISO 8859
constexpr MappingRun kC1[] = {
{"\x80"sv, U"\u0080\u0081\u0082\u0083\u0084\u0085\u0086\u0087\u0088\u0089\u008A\u008B\u008C\u008D\u008E\u008F\u0090\u0091\u0092\u0093\u0094\u0095\u0096\u0097\u0098\u0099\u009A\u009B\u009C\u009D\u009E\u009F"sv},
};

// In UTF-8
constexpr MappingRun kC1U8[] = {
{"\xC2\x80"sv, U"\u0080\u0081\u0082\u0083\u0084\u0085\u0086\u0087\u0088\u0089\u008A\u008B\u008C\u008D\u008E\u008F\u0090\u0091\u0092\u0093\u0094\u0095\u0096\u0097\u0098\u0099\u009A\u009B\u009C\u009D\u009E\u009F"sv},
};

// In GB 18030
constexpr MappingRun kC1GB[] = {
{"\x81\x30\x81\x30"sv, U"\u0080\u0081\u0082\u0083\u0084\u0085\u0086\u0087\u0088\u0089"sv},
{"\x81\x30\x82\x30"sv, U"\u008A\u008B\u008C\u008D\u008E\u008F\u0090\u0091\u0092\u0093"sv},
{"\x81\x30\x83\x30"sv, U"\u0094\u0095\u0096\u0097\u0098\u0099\u009A\u009B\u009C\u009D"sv},
{"\x81\x30\x84\x30"sv, U"\u009E\u009F"sv},
};

// All control characters in ibm-500
constexpr MappingRun kCE[] = {
{"\x00"sv, U"\u0000\u0001\u0002\u0003\u009C\u0009\u0086\u007F\u0097\u008D\u008E\u000B\u000C\u000D\u000E\u000F\u0010\u0011\u0012\u0013\u009D\u0085\u0008\u0087\u0018\u0019\u0092\u008F\u001C\u001D\u001E\u001F\u0080\u0081\u0082\u0083\u0084\u000A\u0017\u001B\u0088\u0089\u008A\u008B\u008C\u0005\u0006\u0007\u0090\u0091\u0016\u0093\u0094\u0095\u0096\u0004\u0098\u0099\u009A\u009B\u0014\u0015\u009E\u001A"sv},
{"\xFF"sv, U"\u009F"sv},
};

// All control characters in UTF-16BE
constexpr MappingRun kCU2H[] = {
{"\x00\x00"sv, U"\u0000\u0001\u0002\u0003\u0004\u0005\u0006\u0007\u0008\u0009\u000A\u000B\u000C\u000D\u000E\u000F\u0010\u0011\u0012\u0013\u0014\u0015\u0016\u0017\u0018\u0019\u001A\u001B\u001C\u001D\u001E\u001F"sv},
{"\x00\x7F"sv, U"\u007F\u0080\u0081\u0082\u0083\u0084\u0085\u0086\u0087\u0088\u0089\u008A\u008B\u008C\u008D\u008E\u008F\u0090\u0091\u0092\u0093\u0094\u0095\u0096\u0097\u0098\u0099\u009A\u009B\u009C\u009D\u009E\u009F"sv},
};

// All control characters in UTF-16LE
constexpr MappingRun kCU2L[] = {
{"\x00\x00"sv, U"\u0000"sv},
{"\x01\x00"sv, U"\u0001"sv},
{"\x02\x00"sv, U"\u0002"sv},
{"\x03\x00"sv, U"\u0003"sv},
{"\x04\x00"sv, U"\u0004"sv},
{"\x05\x00"sv, U"\u0005"sv},
{"\x06\x00"sv, U"\u0006"sv},
{"\x07\x00"sv, U"\u0007"sv},
{"\x08\x00"sv, U"\u0008"sv},
{"\x09\x00"sv, U"\u0009"sv},
{"\x0A\x00"sv, U"\u000A"sv},
{"\x0B\x00"sv, U"\u000B"sv},
{"\x0C\x00"sv, U"\u000C"sv},
{"\x0D\x00"sv, U"\u000D"sv},
{"\x0E\x00"sv, U"\u000E"sv},
{"\x0F\x00"sv, U"\u000F"sv},
{"\x10\x00"sv, U"\u0010"sv},
{"\x11\x00"sv, U"\u0011"sv},
{"\x12\x00"sv, U"\u0012"sv},
{"\x13\x00"sv, U"\u0013"sv},
{"\x14\x00"sv, U"\u0014"sv},
{"\x15\x00"sv, U"\u0015"sv},
{"\x16\x00"sv, U"\u0016"sv},
{"\x17\x00"sv, U"\u0017"sv},
{"\x18\x00"sv, U"\u0018"sv},
{"\x19\x00"sv, U"\u0019"sv},
{"\x1A\x00"sv, U"\u001A"sv},
{"\x1B\x00"sv, U"\u001B"sv},
{"\x1C\x00"sv, U"\u001C"sv},
{"\x1D\x00"sv, U"\u001D"sv},
{"\x1E\x00"sv, U"\u001E"sv},
{"\x1F\x00"sv, U"\u001F"sv},
{"\x7F\x00"sv, U"\u007F"sv},
{"\x80\x00"sv, U"\u0080"sv},
{"\x81\x00"sv, U"\u0081"sv},
{"\x82\x00"sv, U"\u0082"sv},
{"\x83\x00"sv, U"\u0083"sv},
{"\x84\x00"sv, U"\u0084"sv},
{"\x85\x00"sv, U"\u0085"sv},
{"\x86\x00"sv, U"\u0086"sv},
{"\x87\x00"sv, U"\u0087"sv},
{"\x88\x00"sv, U"\u0088"sv},
{"\x89\x00"sv, U"\u0089"sv},
{"\x8A\x00"sv, U"\u008A"sv},
{"\x8B\x00"sv, U"\u008B"sv},
{"\x8C\x00"sv, U"\u008C"sv},
{"\x8D\x00"sv, U"\u008D"sv},
{"\x8E\x00"sv, U"\u008E"sv},
{"\x8F\x00"sv, U"\u008F"sv},
{"\x90\x00"sv, U"\u0090"sv},
{"\x91\x00"sv, U"\u0091"sv},
{"\x92\x00"sv, U"\u0092"sv},
{"\x93\x00"sv, U"\u0093"sv},
{"\x94\x00"sv, U"\u0094"sv},
{"\x95\x00"sv, U"\u0095"sv},
{"\x96\x00"sv, U"\u0096"sv},
{"\x97\x00"sv, U"\u0097"sv},
{"\x98\x00"sv, U"\u0098"sv},
{"\x99\x00"sv, U"\u0099"sv},
{"\x9A\x00"sv, U"\u009A"sv},
{"\x9B\x00"sv, U"\u009B"sv},
{"\x9C\x00"sv, U"\u009C"sv},
{"\x9D\x00"sv, U"\u009D"sv},
{"\x9E\x00"sv, U"\u009E"sv},
{"\x9F\x00"sv, U"\u009F"sv},
};

// All control characters in UTF-32BE
constexpr MappingRun kCU4H[] = {
{"\x00\x00\x00\x00"sv, U"\u0000\u0001\u0002\u0003\u0004\u0005\u0006\u0007\u0008\u0009\u000A\u000B\u000C\u000D\u000E\u000F\u0010\u0011\u0012\u0013\u0014\u0015\u0016\u0017\u0018\u0019\u001A\u001B\u001C\u001D\u001E\u001F"sv},
{"\x00\x00\x00\x7F"sv, U"\u007F\u0080\u0081\u0082\u0083\u0084\u0085\u0086\u0087\u0088\u0089\u008A\u008B\u008C\u008D\u008E\u008F\u0090\u0091\u0092\u0093\u0094\u0095\u0096\u0097\u0098\u0099\u009A\u009B\u009C\u009D\u009E\u009F"sv},
};

// All control characters in UTF-32LE
constexpr MappingRun kCU4L[] = {
{"\x00\x00\x00\x00"sv, U"\u0000"sv},
{"\x01\x00\x00\x00"sv, U"\u0001"sv},
{"\x02\x00\x00\x00"sv, U"\u0002"sv},
{"\x03\x00\x00\x00"sv, U"\u0003"sv},
{"\x04\x00\x00\x00"sv, U"\u0004"sv},
{"\x05\x00\x00\x00"sv, U"\u0005"sv},
{"\x06\x00\x00\x00"sv, U"\u0006"sv},
{"\x07\x00\x00\x00"sv, U"\u0007"sv},
{"\x08\x00\x00\x00"sv, U"\u0008"sv},
{"\x09\x00\x00\x00"sv, U"\u0009"sv},
{"\x0A\x00\x00\x00"sv, U"\u000A"sv},
{"\x0B\x00\x00\x00"sv, U"\u000B"sv},
{"\x0C\x00\x00\x00"sv, U"\u000C"sv},
{"\x0D\x00\x00\x00"sv, U"\u000D"sv},
{"\x0E\x00\x00\x00"sv, U"\u000E"sv},
{"\x0F\x00\x00\x00"sv, U"\u000F"sv},
{"\x10\x00\x00\x00"sv, U"\u0010"sv},
{"\x11\x00\x00\x00"sv, U"\u0011"sv},
{"\x12\x00\x00\x00"sv, U"\u0012"sv},
{"\x13\x00\x00\x00"sv, U"\u0013"sv},
{"\x14\x00\x00\x00"sv, U"\u0014"sv},
{"\x15\x00\x00\x00"sv, U"\u0015"sv},
{"\x16\x00\x00\x00"sv, U"\u0016"sv},
{"\x17\x00\x00\x00"sv, U"\u0017"sv},
{"\x18\x00\x00\x00"sv, U"\u0018"sv},
{"\x19\x00\x00\x00"sv, U"\u0019"sv},
{"\x1A\x00\x00\x00"sv, U"\u001A"sv},
{"\x1B\x00\x00\x00"sv, U"\u001B"sv},
{"\x1C\x00\x00\x00"sv, U"\u001C"sv},
{"\x1D\x00\x00\x00"sv, U"\u001D"sv},
{"\x1E\x00\x00\x00"sv, U"\u001E"sv},
{"\x1F\x00\x00\x00"sv, U"\u001F"sv},
{"\x7F\x00\x00\x00"sv, U"\u007F"sv},
{"\x80\x00\x00\x00"sv, U"\u0080"sv},
{"\x81\x00\x00\x00"sv, U"\u0081"sv},
{"\x82\x00\x00\x00"sv, U"\u0082"sv},
{"\x83\x00\x00\x00"sv, U"\u0083"sv},
{"\x84\x00\x00\x00"sv, U"\u0084"sv},
{"\x85\x00\x00\x00"sv, U"\u0085"sv},
{"\x86\x00\x00\x00"sv, U"\u0086"sv},
{"\x87\x00\x00\x00"sv, U"\u0087"sv},
{"\x88\x00\x00\x00"sv, U"\u0088"sv},
{"\x89\x00\x00\x00"sv, U"\u0089"sv},
{"\x8A\x00\x00\x00"sv, U"\u008A"sv},
{"\x8B\x00\x00\x00"sv, U"\u008B"sv},
{"\x8C\x00\x00\x00"sv, U"\u008C"sv},
{"\x8D\x00\x00\x00"sv, U"\u008D"sv},
{"\x8E\x00\x00\x00"sv, U"\u008E"sv},
{"\x8F\x00\x00\x00"sv, U"\u008F"sv},
{"\x90\x00\x00\x00"sv, U"\u0090"sv},
{"\x91\x00\x00\x00"sv, U"\u0091"sv},
{"\x92\x00\x00\x00"sv, U"\u0092"sv},
{"\x93\x00\x00\x00"sv, U"\u0093"sv},
{"\x94\x00\x00\x00"sv, U"\u0094"sv},
{"\x95\x00\x00\x00"sv, U"\u0095"sv},
{"\x96\x00\x00\x00"sv, U"\u0096"sv},
{"\x97\x00\x00\x00"sv, U"\u0097"sv},
{"\x98\x00\x00\x00"sv, U"\u0098"sv},
{"\x99\x00\x00\x00"sv, U"\u0099"sv},
{"\x9A\x00\x00\x00"sv, U"\u009A"sv},
{"\x9B\x00\x00\x00"sv, U"\u009B"sv},
{"\x9C\x00\x00\x00"sv, U"\u009C"sv},
{"\x9D\x00\x00\x00"sv, U"\u009D"sv},
{"\x9E\x00\x00\x00"sv, U"\u009E"sv},
{"\x9F\x00\x00\x00"sv, U"\u009F"sv},
};

constexpr Segment kSegments[] = {
{"C0", SegmentKind::kMapping, kC0},
{"C1", SegmentKind::kMapping, kC1},
{"C1U8", SegmentKind::kMapping, kC1U8},
{"C1GB", SegmentKind::kMapping, kC1GB},
{"CE", SegmentKind::kMapping, kCE},
{"CU2H", SegmentKind::kMapping, kCU2H},
{"CU2L", SegmentKind::kMapping, kCU2L},
{"CU4H", SegmentKind::kMapping, kCU4H},
{"CU4L", SegmentKind::kMapping, kCU4L},
};

}  // namespace

std::span<const Segment> control_segments() { return kSegments; }
