#include "security/frames.h"

#include <algorithm>
#include <new>

#include "base/big_endian.h"
#include "security/call_frame.h"

namespace {

constexpr char kTraceModule[] = "qapxxall";

constexpr std::string_view kTag = "QAPFRAME";
constexpr u32 kAtType = 8, kAtVersion = 9, kAtHeaderLength = 10, kAtTokenLength = 12;
constexpr u32 kAtDataLength = 16, kAtAdapterId = 20, kAtFlags = 22;
constexpr u32 kMaskLength = 4, kFieldHead = 2;
constexpr u8 kFirstVersionWithFields = 3;
constexpr u32 kMinShift = 1, kMaxShift = 3, kUseShift = 5, kQopBits = 3;  // in the flags

enum Rule : u8 { kNone, kRequired, kEither };
constexpr struct FrameType {
  const char* name;
  Rule token;
  Rule data;
} kTypes[] = {
    {"REVERSE_REQ", kNone, kRequired},  {"INIT_REQ", kNone, kNone},
    {"INIT", kRequired, kEither},       {"INIT_ACK", kNone, kNone},
    {"ACCEPT", kRequired, kEither},     {"ACCEPT_ACK", kNone, kNone},
    {"ACCEPT_FAILED", kNone, kEither},  {"DATA_OPEN", kNone, kRequired},
    {"DATA_MIC", kRequired, kRequired}, {"DATA_WRAP", kRequired, kNone},
    {"SHUTDOWN", kNone, kNone},         {"SHUTDOWN_MSG", kNone, kRequired},
    {"REJECTED", kNone, kNone},         {"ERROR", kNone, kEither},
};
static_assert(std::size(kTypes) == FR_ERROR + 1);

bool obeys(Rule rule, std::size_t length) {
  return rule == kEither || (rule == kRequired) == (length != 0);
}

u8* put(u8* at, QapBytes bytes) { return std::copy_n(bytes.data(), bytes.size(), at); }

bool has_header(QapBytes bytes) {
  return bytes.size() >= kQapHeaderLength && as_text(bytes).starts_with(kTag);
}

// ---- Writing -----------------------------------------------------------------------------------
struct Extensions {
  u32 mask = 0;
  u64 length = 0;
};

Extensions measure(const QapFields& fields) {
  Extensions area;
  for (u32 i = 0; i < fields.size(); ++i) {
    if (fields[i].data() == nullptr) continue;
    area.mask |= 1u << i;
    area.length += kFieldHead + fields[i].size();
  }
  if (area.mask != 0) area.length += kMaskLength;
  return area;
}

u8* put_fields(u8* at, const QapFields& fields, Extensions area) {
  QAP_TRACE(3, "      MakeFrame: (ext_flags = 0x%08lx, ext_len = %u)\n", area.mask,
            static_cast<u32>(area.length));
  at = put32(at, area.mask);
  for (const QapBytes field : fields) {
    if (field.data() != nullptr) at = put(put16(at, field.size()), field);
  }
  return at;
}

u16 flags_of(const QapQopLimits& qop) {
  const auto bits = [](i32 level, u32 shift) {
    return (static_cast<u32>(level) & kQopBits) << shift;
  };
  return static_cast<u16>(bits(qop.min, kMinShift) | bits(qop.max, kMaxShift) |
                          bits(qop.use, kUseShift));
}

// ---- Reading -----------------------------------------------------------------------------------
QapQopLimits limits_in(u16 flags) {
  const auto level = [=](u32 shift) { return static_cast<i32>(flags >> shift & kQopBits); };
  const QapQopLimits qop = {level(kMinShift), level(kMaxShift), level(kUseShift)};
  return qop.min != QAP_QOP_NONE && qop.min <= qop.use && qop.use <= qop.max ? qop : QapQopLimits{};
}

bool read_fields(QapBytes area, QapParsedFrame* frame) {
  if (area.size() < kMaskLength) {
    QAP_TRACE_ERROR("  UnFrame: short header extension length\n");
    return false;
  }
  if (frame->version < kFirstVersionWithFields) {
    QAP_TRACE_ERROR("  UnFrame: ignoring header extensionsin Protocol V%u !\n", frame->version);
    return true;
  }
  const u32 mask = get32(area.data());
  QapBytes rest = area.subspan(kMaskLength);
  for (u32 i = 0; i < kQapFieldCount; ++i) {
    if ((mask >> i & 1) == 0) continue;
    const u32 length = rest.size() >= kFieldHead ? get16(rest.data()) : 0;
    if (kFieldHead + length > rest.size()) {
      QAP_TRACE_ERROR("  UnFrame: ext_header field too large (%u)\n", length);
      return false;
    }
    rest = rest.subspan(kFieldHead + length);
  }
  frame->fields.area = area.data();
  QAP_TRACE(3, "      UnFrame: (ext_flags= 0x%08lx, ext_len= %u)\n", mask,
            static_cast<u32>(area.size()));
  if (!rest.empty()) {
    QAP_TRACE(3, "UnFrame(): unparsed header ext. left (len=%u)--ignored.\n",
              static_cast<u32>(rest.size()));
  }
  return true;
}

// ---- Texts -------------------------------------------------------------------------------------
u32 convert(char* out, std::string_view text, u32 size, bool from_network) {
  if (size == 0) return 0;
  u32 count = 0;
  u32 replaced = 0;
  for (const char character : text.substr(0, size - 1)) {
    const u8 code = static_cast<u8>(character);
    const bool is_printable = code >= ' ' && code <= '~';
    if (code == 0 || (from_network && !is_printable && code < 0x80)) break;
    if (!is_printable) replaced = code;
    out[count++] = is_printable ? character : '?';
  }
  std::fill(out + count, out + size, '\0');
  if (replaced != 0) {
    QAP_TRACE(2, "%s(): unrecognized char code %u in \"%s\" string:\n    \"%.*s\"\n",
              from_network ? "QapPNetToString" : "QapPStringToNet", replaced,
              from_network ? "network" : "local", static_cast<i32>(std::min(count, 300u)),
              text.data());
  }
  return count;
}

std::unique_ptr<char[]> converted(std::string_view text, u32 count, bool from_network) {
  std::unique_ptr<char[]> out(new (std::nothrow) char[u64{count} + 1]());
  if (out != nullptr) convert(out.get(), text, count + 1, from_network);
  return out;
}

}  // namespace

QapBytes QapReceivedFields::operator[](u32 field) const {
  const u32 mask = area != nullptr ? get32(area) : 0;
  if ((mask >> field & 1) == 0) return {};
  const u8* at = area + kMaskLength;
  for (u32 i = 0; i < field; ++i) {
    if ((mask >> i & 1) != 0) at += kFieldHead + get16(at);
  }
  return {at + kFieldHead, get16(at)};
}

bool QapPCheckFrame(u32 type, std::size_t token_length, std::size_t data_length) {
  return type < std::size(kTypes) && obeys(kTypes[type].token, token_length) &&
         obeys(kTypes[type].data, data_length);
}

const char* QapPFrameTypeName(u32 type) {
  return type < std::size(kTypes) ? kTypes[type].name : "????";
}

i32 QapPBufReserve(QapBuf* buffer, u64 size, bool keep) {
  constexpr u64 kSpare = 56, kStep = 2048, kAllocatorsShare = 40, kLargest = (1u << 31) - 4096;
  const u64 need = kSpare + qap.max_token_overhead + size;
  if (need <= buffer->capacity) return QAP_OK;
  if (need > kLargest) return no_memory(need);
  const u64 capacity = (need + kAllocatorsShare + kStep - 1) / kStep * kStep - kAllocatorsShare;
  SecretBytes bytes = make_secret_bytes(capacity);
  if (bytes == nullptr) return no_memory(capacity);
  if (keep) put(bytes.get(), bytes_of(*buffer));
  buffer->bytes = std::move(bytes);
  buffer->capacity = static_cast<u32>(capacity);
  return QAP_OK;
}

i32 MakeFrame(QAP_HDL* session, QapBytes token, QapBytes data, u32 type, u16 flags,
              const QapFields* fields, QapBuf* buffer) {
  const Extensions area = fields != nullptr ? measure(*fields) : Extensions{};
  const u64 header_length = kQapHeaderLength + area.length;
  if (!QapPCheckFrame(type, token.size(), data.size()) || header_length > UINT16_MAX) {
    return QAPERR_INTERNAL;
  }
  if (const i32 code = QapPBufReserve(buffer, area.length + token.size() + data.size(), false)) {
    return code;
  }
  flags |= session->frame_flags;
  if (type == FR_INIT_REQ || type == FR_INIT || type == FR_ACCEPT) flags |= flags_of(session->qop);

  u8* at = put(buffer->bytes.get(), as_bytes(kTag));
  *at++ = static_cast<u8>(type);
  *at++ = kQapFrameVersion;
  at = put16(at, header_length);
  at = put32(at, token.size());
  at = put32(at, data.size());
  at = put16(at, session->adapter_id);
  at = put16(at, flags);
  if (area.mask != 0) at = put_fields(at, *fields, area);
  at = put(put(at, token), data);
  buffer->used = static_cast<u32>(at - buffer->bytes.get());

  QAP_TRACE(3, "      MakeFrame: (len=%d, token=%d, data=%d, flags=0x%04x) FR_%s >>\n",
            buffer->used, static_cast<u32>(token.size()), static_cast<u32>(data.size()), flags,
            QapPFrameTypeName(type));
  ++session->frames_sent;
  return QAP_OK;
}

i32 UnFrame(QAP_HDL* session, QapBytes input, QapParsedFrame* frame) {
  if (!has_header(input)) return QAPERR_INVALID_FRAME;
  const u32 type = input[kAtType];
  const u32 header_length = get16(&input[kAtHeaderLength]);
  const u32 token_length = get32(&input[kAtTokenLength]);
  const u32 data_length = get32(&input[kAtDataLength]);
  const u64 length = u64{header_length} + token_length + data_length;
  if (header_length < kQapHeaderLength || length > input.size()) return QAPERR_INVALID_FRAME;
  if (type < std::size(kTypes) && !QapPCheckFrame(type, token_length, data_length)) {
    return QAPERR_INVALID_FRAME;
  }

  const u16 flags = get16(&input[kAtFlags]);
  *frame = {.type = type,
            .version = input[kAtVersion],
            .adapter_id = get16(&input[kAtAdapterId]),
            .flags = flags,
            .qop = limits_in(flags),
            .whole = input.first(length),
            .fields = {},
            .token = input.subspan(header_length, token_length),
            .data = input.subspan(length - data_length, data_length)};
  QAP_TRACE(3, "      UnFrame: (len=%d, token=%d, data=%d, flags=0x%04x) FR_%s <<\n",
            static_cast<u32>(length), token_length, data_length, flags, QapPFrameTypeName(type));
  const QapBytes area = input.first(header_length).subspan(kQapHeaderLength);
  if (!area.empty() && !read_fields(area, frame)) return QAPERR_INVALID_FRAME;
  ++session->frames_received;
  return QAP_OK;
}

bool QapDetectFrame(const void* bytes, u32 length) {
  const QapBytes input(static_cast<const u8*>(bytes), bytes != nullptr ? length : 0);
  QAP_TRACE(3, "->> %s(ptr=%p, len=%lu)\n", __func__, bytes, length);
  dump_frames("ptr", input);
  const QapCall call(__func__, nullptr, QapCall::kNoSession, QapCall::kNothing);
  const bool is_frame = input.size() > kTag.size() && as_text(input).starts_with(kTag);
  call.finish(QAP_OK, {QapArgument::text("result", is_frame ? "true" : "false")});
  return is_frame;
}

// The first frame up to its data: a token is a signature, or encrypted.
std::size_t traceable_length(QapBytes frames) {
  if (!has_header(frames)) return 0;
  const u64 before_data = u64{get16(&frames[kAtHeaderLength])} + get32(&frames[kAtTokenLength]);
  return before_data <= frames.size() ? before_data : kQapHeaderLength;
}

u32 QapPStringToNet(char* out, std::string_view text, u32 size) {
  return convert(out, text, size, false);
}

u32 QapPNetToString(char* out, std::string_view text, u32 size) {
  return convert(out, text, size, true);
}

std::unique_ptr<char[]> QapPStringToNetDup(std::string_view text, u32 count) {
  return converted(text, count, false);
}

std::unique_ptr<char[]> QapPNetToStringDup(std::string_view text, u32 count) {
  return converted(text, count, true);
}
