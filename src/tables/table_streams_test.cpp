#include "tables/table_streams.h"

#include <gtest/gtest.h>

#include <memory>
#include <numeric>
#include <vector>

#include "tables/table_api.h"

namespace table_streams_test {

using Bytes = std::vector<u8>;
using Table = std::unique_ptr<TABH, decltype(&ItDeleteU)>;

Table table_of_width(u32 width) { return {ItCreateU(u"STREAM", width, 0, 0), ItDeleteU}; }

Bytes counting(u32 length, u8 first = 1) {
  Bytes bytes(length);
  std::iota(bytes.begin(), bytes.end(), first);
  return bytes;
}

std::pair<i32, Bytes> read(ItsStream& stream, u32 count) {
  Bytes bytes(count);
  const i32 result = ItsRead(&stream, bytes.data(), count, &count);
  bytes.resize(count);
  return {result, bytes};
}

TEST(TableStreams, AHeaderKeepsKindAndExactLengthInTablesOfAnyWidth) {
  for (const u32 width : {1, 5, 8, 16, 108, 2048}) {
    SCOPED_TRACE(width);
    const Table table = table_of_width(width);
    ItAppLineU(table.get());
    ItsStream stream;
    u8 header[kItsHeaderSize] = {0, 2};
    ASSERT_EQ(ItsOpen(table.get(), kItsWrite | kItsHeader, &stream, header), ITS_OK);
    ASSERT_EQ(ItsWrite(&stream, counting(100).data(), 100), ITS_OK);
    EXPECT_EQ(ItsTell(&stream), 100u);
    ASSERT_EQ(ItsClose(&stream), ITS_OK);
    EXPECT_EQ(ItsTell(&stream), 0u);
    EXPECT_EQ(ItFillU(table.get()), (108 + width - 1) / width);

    ASSERT_EQ(ItsOpen(table.get(), kItsRead | kItsHeader, &stream, header), ITS_OK);
    EXPECT_EQ(Bytes(header, header + 8), (Bytes{0x7B, 2, 0, 0xEA, 0, 0, 0, 108}));
    EXPECT_EQ(read(stream, 40), std::pair(ITS_OK, counting(40)));
    EXPECT_EQ(read(stream, 200), std::pair(ITS_END, counting(60, 41)));
    EXPECT_EQ(read(stream, 1), std::pair(ITS_END, Bytes()));
  }
}

TEST(TableStreams, WithoutAHeaderTheZerosOfTheLastLineAreRead) {
  const Table table = table_of_width(4);
  ItsStream stream;
  ItsOpen(table.get(), kItsWrite, &stream, nullptr);
  ItsWrite(&stream, counting(5).data(), 5);
  ItsOpen(table.get(), kItsRead, &stream, nullptr);
  EXPECT_EQ(read(stream, 8), std::pair(ITS_OK, Bytes{1, 2, 3, 4, 5, 0, 0, 0}));
  EXPECT_EQ(read(stream, 1).first, ITS_END);
}

TEST(TableStreams, SeeksReachEveryWrittenByteAndNoOther) {
  const Table table = table_of_width(16);
  ItsStream stream;
  ItsOpen(table.get(), kItsRead | kItsWrite, &stream, nullptr);
  EXPECT_EQ(ItsSeek(&stream, kItsStart, 0), ITS_OK);
  EXPECT_EQ(ItsSeek(&stream, kItsStart, 1), ITS_END);
  ItsWrite(&stream, counting(40).data(), 40);
  const struct {
    u32 origin;
    i32 offset, result;
    u32 position;
  } steps[] = {
      {kItsStart, 2, ITS_OK, 2},   {kItsCurrent, 5, ITS_OK, 7},  {kItsCurrent, -8, ITS_END, 7},
      {kItsStart, 16, ITS_OK, 16}, {kItsStart, 41, ITS_END, 16}, {kItsEnd, 1, ITS_END, 16},
      {3, 0, ITS_ERROR, 16},       {kItsEnd, 0, ITS_OK, 40},     {kItsEnd, -26, ITS_OK, 14},
  };
  for (const auto& step : steps) {
    EXPECT_EQ(ItsSeek(&stream, step.origin, step.offset), step.result) << step.offset;
    EXPECT_EQ(ItsTell(&stream), step.position) << step.offset;
  }
  ItsWrite(&stream, counting(4, 100).data(), 4);  // over the end of a line
  Bytes expected = counting(40);
  std::iota(&expected[14], &expected[18], 100);
  for (int round = 0; round < 2; ++round) {
    ItsSeek(&stream, kItsStart, 0);
    EXPECT_EQ(read(stream, 100), std::pair(ITS_END, expected));
  }
}

TEST(TableStreams, FailuresAreToldWithTheirPlaces) {
  static std::vector<i32> sites;
  ItsSetErrorHook([](i32 site, const VEM_UC*, const VEM_UC*) { sites.push_back(site); });
  const Table table = table_of_width(16);
  ItsStream stream;
  EXPECT_EQ(ItsOpen(table.get(), kItsRead | kItsHeader, &stream, nullptr), ITS_END);
  ItAppLineU(table.get());
  EXPECT_EQ(ItsOpen(table.get(), kItsRead | kItsHeader, &stream, nullptr), ITS_ERROR);
  EXPECT_EQ(ItsWrite(&stream, "x", 1), ITS_ERROR);
  ASSERT_EQ(ItsOpen(table.get(), kItsWrite | kItsHeader, &stream, nullptr), ITS_OK);
  EXPECT_EQ(read(stream, 1).first, ITS_ERROR);
  ItFreeU(table.get());
  EXPECT_EQ(ItsClose(&stream), ITS_ERROR);
  EXPECT_EQ(ItsOpen(nullptr, kItsWrite | kItsHeader, &stream, nullptr), ITS_ERROR);
  EXPECT_EQ(sites, (std::vector{85, 91, 120, 225, 550, 157, 69}));
}

TEST(TableStreams, ALengthInTheHeaderNeverLeadsBeyondTheTable) {
  for (const auto& [length, expected] : {std::pair<u8, u32>{3, 0}, {255, 8}}) {
    const Table table = table_of_width(16);
    const u8 line[16] = {0x7B, 0, 0, 0xEA, 0, 0, 0, length};
    ItAppLineU(table.get());
    ItPutLineU(table.get(), 1, line);
    ItsStream stream;
    ASSERT_EQ(ItsOpen(table.get(), kItsRead | kItsHeader, &stream, nullptr), ITS_OK);
    EXPECT_EQ(read(stream, 100), std::pair(ITS_END, Bytes(expected)));
  }
}

}  // namespace table_streams_test
