#include "compression/table_compression.h"

#include <gtest/gtest.h>

#include <memory>

#include "compression/test_lines.h"
#include "compression/test_streams.h"
#include "tables/raised_error.h"
#include "tables/scarce_memory.h"
#include "tables/table_api.h"

namespace table_compression_test {

using Table = std::unique_ptr<std::remove_pointer_t<ITAB_H>, decltype(&ItDeleteU)>;

Table table_of(u32 width, const Bytes& bytes = {}) {
  Table table(ItCreateU(u"TEST", width, 0, 0), ItDeleteU);
  for (std::size_t at = 0; at < bytes.size(); at += width) {
    std::memcpy(ItAppLineU(table.get()), &bytes[at], std::min<u64>(width, bytes.size() - at));
  }
  return table;
}

Bytes bytes_of(const Table& table) {
  Bytes bytes;
  for (u32 line = 1; line <= ItFillU(table.get()); line++) {
    const u8* first = static_cast<u8*>(ItGetLineU(table.get(), line));
    bytes.insert(bytes.end(), first, first + ItLengU(table.get()));
  }
  return bytes;
}

Bytes with_header(u8 kind, Bytes data, u32 claimed_beyond = 0) {
  const u32 size = u32(data.size()) + 8 + claimed_beyond;
  data.insert(data.begin(), {0x7B, kind, 0, 0xEA, 0, u8(size >> 16), u8(size >> 8), u8(size)});
  return data;
}

TEST(TableCompressionTest, TablesComeBack) {
  CsRSetDebug(8, nullptr);  // no random bits
  for (const auto& [lines, packed_width] : {std::pair{0, 250}, {1, 3}, {900, 250}}) {
    const Bytes text = sample_text(100 * lines);
    const Table packed = table_of(packed_width, {1, 2, 3}), back = table_of(100, {4});
    ASSERT_EQ(ItCompress(packed.get(), table_of(100, text).get()), ITS_OK);
    const Bytes expected = with_header(2, compressed(text, CS_LZH).bytes);
    EXPECT_TRUE(bytes_of(packed) == bytes_of(table_of(packed_width, expected)));
    EXPECT_EQ(ItExpandedLength(packed.get()), 100 * lines);
    EXPECT_EQ(ItDecompress(back.get(), packed.get()), ITS_OK);
    EXPECT_TRUE(bytes_of(back) == text);
  }
  CsRSetDebug(0, nullptr);
}

TEST(TableCompressionTest, ReadsOrRefusesWhatAPartnerSends) {
  const Bytes text = sample_text(5000);
  const Bytes lzh = compressed(text, CS_LZH).bytes, lzc = compressed(text, CS_LZC).bytes;
  const auto half = [](const Bytes& all) { return Bytes(all.begin(), all.begin() + 1000); };
  Bytes boasting = lzh;
  boasting[3] = 0x7F;
  const struct {
    Bytes source;
    i32 result;
    const char* told;
  } cases[] = {
      {with_header(0, text), ITS_OK, ""},
      {with_header(1, lzc), ITS_OK, ""},
      {{}, ITS_END, "962   ==> error ItDecompress ->ItsOpen\n"},
      {text, ITS_ERROR, "962 "},
      {with_header(3, lzh), ITS_ERROR, "1016 "},
      {with_header(2, {1, 2}), ITS_END, "1035 "},
      {with_header(2, text), ITS_ERROR, "CsRInitDecompress rc "},
      {with_header(2, half(lzh)), ITS_ERROR, "1092 "},
      {with_header(2, half(lzh), 5000), ITS_ERROR, "1092 "},
      {with_header(2, half(lzc)), ITS_ERROR, "1092 "},
      {with_header(0, text, 5000), ITS_ERROR, "1092 "},
      {with_header(0, text, -5008), ITS_ERROR, "1092 "},
      {with_header(2, boasting), 1052, "DECOMPR len "},
  };
  ItSetCompressionErrorHook(collect_line);
  for (const auto& [source, result, told] : cases) {
    collected_lines.clear();
    const Table back = table_of(100);
    EXPECT_EQ(ItDecompress(back.get(), table_of(16, source).get()), result) << told;
    EXPECT_TRUE(collected_lines.starts_with(told)) << collected_lines;
    EXPECT_TRUE(result == ITS_OK ? bytes_of(back) == text : ItFillU(back.get()) <= 51) << told;
    EXPECT_FALSE(CsRHandleValid(CS_FIRST_HANDLE));
  }
  ItSetCompressionErrorHook(nullptr);
}

TEST(TableCompressionTest, MemoryThatRunsOutCostsNoHandle) {
  const Table packed = table_of(250, with_header(2, compressed(Bytes(200'000), CS_LZH).bytes));
  const Table back = table_of(100);
  const ScarceMemory scarce(3);
  EXPECT_FALSE(error_of([&] { ItDecompress(back.get(), packed.get()); }).id.empty());
  EXPECT_FALSE(CsRHandleValid(CS_FIRST_HANDLE));
  EXPECT_EQ(ItDecompressTo([](void*, std::span<const u8>) { return 12; }, nullptr, packed.get()),
            12);
  EXPECT_FALSE(CsRHandleValid(CS_FIRST_HANDLE));
}

TEST(TableCompressionTest, AnApplicationsLockIsHeldAroundThePool) {
  static std::string calls;
  zop_compress_set_lock_function([](i32 lock) {
    calls += lock != 0 ? "lock " : "unlock ";
    calls += CsRHandleValid(CS_FIRST_HANDLE) ? "taken, " : "free, ";
  });
  EXPECT_EQ(ItCompress(table_of(250).get(), table_of(4, {1}).get()), ITS_OK);
  zop_compress_set_lock_function(nullptr);
  EXPECT_EQ(calls, "lock free, unlock taken, lock taken, unlock free, ");

  while (CsRAllocHandle() > 0) continue;
  EXPECT_EQ(ItCompress(table_of(250).get(), table_of(4, {1}).get()), ITS_ERROR);
  CsRFreeAll();
}

}  // namespace table_compression_test
