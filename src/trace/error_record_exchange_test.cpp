#include "trace/error_record_exchange.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>
#include <memory>
#include <string>

#include "platform/platform.h"
#include "platform/test_folder.h"
#include "text/ascii_and_ebcdic.h"

namespace error_record_exchange_test {

using Text = std::u16string;
using namespace std::literals;

std::string wire_form() {
  std::string bytes(2000, 0);
  u32 written = 0;
  EXPECT_EQ(ErrCpIntToNet(bytes.data(), &written, static_cast<u32>(bytes.size())), ERR_OK);
  return bytes.substr(0, written);
}

// Hands the bytes over in memory of just their size, where a sanitizer sees every step too far.
int receive(std::string_view bytes) {
  const std::unique_ptr<char[]> copy(new char[bytes.size()]);
  std::copy(bytes.begin(), bytes.end(), copy.get());
  return ErrCpNetToInt(copy.get(), static_cast<u32>(bytes.size()));
}

int copy_in(std::u16string_view record) {
  const std::unique_ptr<VEM_UC[]> copy(new VEM_UC[record.size()]);
  std::copy(record.begin(), record.end(), copy.get());
  return ErrCpTo(copy.get(), static_cast<u32>(record.size()));
}

int read_all() { return ErrIGet(u' ', {}); }

TEST(ErrorRecordExchange, TravelsAndComesBack) {
  ErrSet(u"GW", 2, u"gwxx", 10, u"Zürich → 東京 %s", -7, u"detail", u"\U0001F600");
  const std::string bytes = wire_form();
  EXPECT_TRUE(bytes.starts_with("*ERR*\0001\0Zürich → 東京 😀\0-7\0GW\000640\0"sv));
  EXPECT_TRUE(bytes.ends_with("\0*ERR*\0"sv));

  ErrClear();
  EXPECT_EQ(receive(bytes), ERR_OK);
  EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR), Text(u"Zürich → 東京 \U0001F600"));
  EXPECT_EQ(wire_form(), bytes);

  u32 written;
  char small[20];
  EXPECT_EQ(ErrCpIntToNet(small, &written, sizeof(small)), ERR_NOT_CONVERTIBLE);
  ErrClear();
  EXPECT_EQ(wire_form(), "");
}

TEST(ErrorRecordExchange, ReadsEbcdic) {
  ErrSet(u"GW", 2, u"gwxx", 10, u"link down", -7, nullptr);
  std::string bytes = wire_form();
  for (char& byte : bytes) {
    if (byte != 0) byte = static_cast<char>(rscpc4_latin1_to_ebcdic_byte(static_cast<u8>(byte)));
  }
  EXPECT_TRUE(bytes.starts_with("\x5C\xC5\xD9\xD9\x5C\0"sv));
  ErrClear();
  EXPECT_EQ(receive(bytes), ERR_OK);
  EXPECT_EQ(read_all(), ERR_OK);
  EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR), Text(u"link down"));
}

TEST(ErrorRecordExchange, RefusesWhatIsTooLong) {
  ErrSet(u"GW", 0, nullptr, 0, u"", 0, nullptr);
  const std::size_t room = 500 - wire_form().size();
  ErrSet(u"GW", 0, nullptr, 0, u"%s", 0, nullptr, Text(room, u'x').c_str());
  std::string bytes = wire_form();
  ASSERT_EQ(bytes.size(), 500u);
  EXPECT_EQ(receive(bytes), ERR_OK);
  EXPECT_EQ(receive(bytes.insert(8, "y")), ERR_TOO_LARGE);
  EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR), Text(room, u'x'));
  EXPECT_EQ(copy_in(u"*ERR*\0" + Text(500, u'x') + u"*ERR*\0"s), ERR_TOO_LARGE);
  EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR), Text(room, u'x'));
}

// Partners may send anything. Whatever a damaged record holds, reading it stays inside.
TEST(ErrorRecordExchange, ReportsDamagedRecords) {
  const struct {
    std::string_view bytes;
    int received, read;
  } cases[] = {
      {""sv, ERR_BAD_EYECATCHER, ERR_NO_INFO},
      {"*ERR*"sv, ERR_BAD_EYECATCHER, ERR_BAD_EYECATCHER},
      {"*ERR*\0*ERR*"sv, ERR_BAD_EYECATCHER, ERR_BAD_EYECATCHER},
      {"*ERR*\0"sv, ERR_OK, ERR_INCOMPLETE},
      {"*ERR*\0*ERR*\0"sv, ERR_OK, ERR_INCOMPLETE},
      {"*ERR*x*ERR*\0"sv, ERR_OK, ERR_BAD_EYECATCHER},
      {"no record at all"sv, ERR_BAD_EYECATCHER, ERR_BAD_EYECATCHER},
      {"\x5C\xC5\xD9\xD9\x5C"sv, ERR_BAD_EYECATCHER, ERR_BAD_EYECATCHER},
  };
  for (const auto& c : cases) {
    ErrSet(u"GW", 0, nullptr, 0, u"a longer record than the next", 0, nullptr);
    EXPECT_EQ(receive(c.bytes), c.received) << c.bytes;
    EXPECT_EQ(read_all(), c.read) << c.bytes;
    EXPECT_EQ(ErrGetFld(ERR_FLD_LOCATION), Text()) << c.bytes;
    if (c.read == ERR_NO_INFO) continue;

    VEM_UC* record;
    u32 length, length_after;
    ErrGetAttr(&record, &length);
    for (i32 position = 0; position < ERR_FIELDS; position++) {
      const std::u16string_view field = ErrGetFld(position);
      EXPECT_TRUE(field.empty() || field.data() + field.size() < record + length) << c.bytes;
    }
    const Text before(record, length);
    EXPECT_EQ(ErrReplace(ERR_FLD_LOCATION, u"here"), ERR_INCOMPLETE) << c.bytes;
    ErrGetAttr(&record, &length_after);
    EXPECT_EQ(Text(record, length_after), before);
    EXPECT_EQ(copy_in(before), c.received) << c.bytes;
  }
}

TEST(ErrorRecordExchange, KeepsAnErrorAcrossOthers) {
  ErrSet(u"NI", 0, nullptr, 0, u"first", -1, nullptr);
  VEM_UC* record;
  u32 length;
  ASSERT_EQ(ErrGetAttr(&record, &length), ERR_OK);
  const Text kept(record, length);
  ErrSet(u"NI", 0, nullptr, 0, u"second", -1, nullptr);
  EXPECT_EQ(copy_in(kept), ERR_OK);
  EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR), Text(u"first"));
  EXPECT_EQ(ErrGetFld(ERR_FLD_COUNTER), Text(u"3"));

  VEM_UC area[500];
  EXPECT_EQ(ErrCpFrom(area, 2 * length - 1), ERR_TOO_LARGE);
  EXPECT_EQ(ErrCpFrom(area, 2 * length), ERR_OK);
  EXPECT_EQ(Text(area, 8), kept.substr(0, 8));
  EXPECT_EQ(ErrSetLength(501), ERR_BAD_PARAMETER);
  EXPECT_EQ(ErrSetLength(0), ERR_OK);
  EXPECT_FALSE(ErrHasInfo());
}

TEST(MessageTexts, AreFoundByLanguageAndNumber) {
  const std::string path =
      testing::TempDir() + "zop_messages_" + std::to_string(platform::process_number());
  std::FILE* file = std::fopen(path.c_str(), "w");
  std::fputs("D12345Kein Dienst & für &\nE1234\nE12345No service &2 of &1\nE99999\n", file);
  std::fclose(file);
  platform::set_environment("ERR_MSG_FILE", path.c_str());

  ErrSet(u"NI", 0, nullptr, 0, u"(12345)%s %s", 0, u"(99999)d", u"alpha", u"beta");
  EXPECT_EQ(ErrGetFldTxt(ERR_FLD_ERROR, u'E'), Text(u"No service beta of alpha"));
  EXPECT_EQ(ErrGetFldTxt(ERR_FLD_ERROR, u'D'), Text(u"Kein Dienst alpha für beta"));
  EXPECT_EQ(ErrGetFldTxt(ERR_FLD_ERROR, u'F'), Text(u"alpha beta"));
  EXPECT_EQ(ErrGetFldTxt(ERR_FLD_ERROR, u' '), Text(u"alpha beta"));
  EXPECT_EQ(ErrGetFldTxt(ERR_FLD_DETAIL, u'E'), Text());

  VEM_UC small[6];
  EXPECT_TRUE(ErrGetTxt(u"12345", u'D', small, 6));
  EXPECT_EQ(small, Text(u"Kein "));
  std::remove(path.c_str());
}

TEST(MessageTexts, ComeFromTheFileNamedFirstOrFromAHook) {
  const TestFolder folder;
  std::ofstream(folder.path / "first") << "E12345from the file: &\n";
  platform::set_environment("ERR_MSG_FILE", "overruled");
  EXPECT_EQ(ErrSetMsgFile((folder.path / "first").u16string().c_str()), ERR_OK);
  EXPECT_EQ(ErrSetMsgFile(u"second"), ERR_OK);
  ErrSet(u"NI", 0, nullptr, 0, u"(12345)%s", 0, nullptr, u"alpha");
  EXPECT_TRUE(Text(ErrGetInfoTxtLang(u'E')).starts_with(u"\nERROR       from the file: alpha\n"));

  ErrSetTxtHook([](const VEM_UC* number, VEM_UC language, VEM_UC* output, u32 size) {
    output[(language + Text(number) + u" &").copy(output, size - 1)] = 0;
    return true;
  });
  EXPECT_EQ(ErrGetFldTxt(ERR_FLD_ERROR, u'F'), Text(u"F12345 alpha"));
  ErrSetTxtHook(ErrGetTxt);
}

TEST(MessageTexts, TakeArgumentsByNumberOrInTurn) {
  const struct {
    const VEM_UC *text, *arguments, *merged;
  } cases[] = {
      {u"&2 before &1", u"a;;;;b", u"b before a"},
      {u"&, & and &.", u"a;;;;b", u"a, b and ."},
      {u"&0 &3 &4!", u"a;;;;b", u"a  !"},
      {u"& &1 &", u"a;;;;b", u"a a b"},
      {u"x&", u"", u"x"},
  };
  for (const auto& c : cases) {
    Text merged = u"old";
    ErrMergeTxt(&merged, c.text, c.arguments);
    EXPECT_EQ(merged, c.merged);
  }

  Text specifications;
  ErrGetVargFmt(&specifications, u"%s at 100%% of %-5.3d, %ld%%%I64x");
  EXPECT_EQ(specifications, u"%s;;;;%-5.3d;;;;%ld;;;;%I64x");
  EXPECT_EQ(ErrSetMsgNoLen(11), ERR_BAD_PARAMETER);
}

}  // namespace error_record_exchange_test
