#include "trace/hex_dump.h"

#include <sstream>
#include <vector>

#include "trace/trace_test_fixture.h"

namespace hex_dump_test {

class HexDumpTest : public TraceTest {
 protected:
  // The lines of a dump behind address and offset, which it checks.
  std::vector<std::string> lines(const void* data, int first_offset = 0) {
    std::istringstream text(file.written());
    std::vector<std::string> found;
    for (std::string line; std::getline(text, line);) {
      EXPECT_EQ(line.substr(0, tag.size()), tag);
      line.erase(0, tag.size());
      if (line.starts_with("Adresse") || line.starts_with("---")) continue;
      char head[40];
      const int offset = static_cast<int>(found.size()) * 16;
      std::snprintf(head, sizeof head, "%016llX  %06d  ",
                    static_cast<unsigned long long>(reinterpret_cast<std::uintptr_t>(data)) +
                        first_offset + offset,
                    offset);
      EXPECT_EQ(line.substr(0, 26), head);
      found.push_back(line.substr(26));
    }
    return found;
  }

  // The characters of a dump as one text.
  std::string characters(const void* data, int first_offset = 0) {
    std::string text;
    for (const std::string& line : lines(data, first_offset)) text += line.substr(37, 16);
    return text;
  }
};

using testing::ElementsAre;

TEST_F(HexDumpTest, lines_have_sixteen_bytes) {
  u8 data[20];
  for (int i = 0; i < 20; ++i) data[i] = static_cast<u8>(i);
  data[17] = 'A';
  DpTrcHex(file.stream, u"title", data, 20, DP_HEX_PLAIN);
  EXPECT_THAT(lines(data), ElementsAre("00010203 04050607 08090a0b 0c0d0e0f |................|",
                                       "10411213                            |.A..            |"));

  DpTrcHex(file.stream, u"title", data, 1, DP_HEX_PLAIN);
  const std::string text = file.written(), rule = tag + std::string(72, '-') + "\n";
  EXPECT_THAT(text, testing::StartsWith(tag + "Adresse   Offset  title\n" + rule));
  EXPECT_THAT(text, testing::EndsWith(rule));

  DpTrcHex(file.stream, u"title", data, 0, DP_HEX_PLAIN);
  DpTrcHex(file.stream, u"title", nullptr, 20, DP_HEX_PLAIN);
  DpTrcHex(file.stream, u"title", data, 20, 3);
  DpHexDump(file.stream, u"title", data, 20, DP_HEX_PLAIN, 0, 0);
  EXPECT_EQ(file.written(), "");
}

TEST_F(HexDumpTest, characters_can_be_translated) {
  const u8 ebcdic[] = {0xC3, 0xD6, 0xD5, 0xD5, 0x40, 0x81, 0xF9, 0x25, 0x00, 'C'};
  DpTrcHex(file.stream, u"", ebcdic, sizeof ebcdic, DP_HEX_EBCDIC);
  EXPECT_EQ(characters(ebcdic), "CONN a9. {      ");
  DpHexDump(file.stream, u"", ebcdic, sizeof ebcdic, DP_HEX_EBCDIC, 1, 9);
  EXPECT_EQ(characters(ebcdic), "....@..%.{      ");
  const u8 latin1[] = {' ', '!', 0xC4, 0xEC, 'A', '\n'};
  DpTrcHex(file.stream, u"", latin1, sizeof latin1, DP_HEX_TO_EBCDIC);
  EXPECT_EQ(characters(latin1), "@OJX.@          ");
}

TEST_F(HexDumpTest, session_ids_stay_out) {
  struct Case {
    std::string data;
    std::string shown;
  };
  const Case cases[] = {
      {"a SID:ANON:secret-ATT b", "a ................... b"},
      {"SID%3aANON%3asecret-NEW b", "....................... b"},
      // The end marker lies across two lines, and another id begins behind it.
      {"SID:ANON:12345-ATT SID:ANON:6-NEW!", ".................. ..............!"},
      {"SID:ANON:no end in these data", std::string(29, '.')},
      {"no SID:ANON:", "no SID:ANON:"},
  };
  for (const Case& c : cases) {
    DpTrcHex(file.stream, u"", c.data.data(), static_cast<u32>(c.data.size()), DP_HEX_PLAIN);
    std::string shown = characters(c.data.data());
    shown.resize(c.data.size());
    EXPECT_EQ(shown, c.shown);
  }
  const std::string id = "SID:ANON:x-ATT;";
  DpTrcHex(file.stream, u"", id.data(), 15, DP_HEX_PLAIN);
  EXPECT_THAT(lines(id.data()),
              ElementsAre("xxxxxxxx xxxxxxxx xxxxxxxx xxxx3b   |..............; |"));
}

TEST_F(HexDumpTest, logon_password_shows_as_x) {
  std::vector<u8> record(75, 0x81);  // 'a'
  record[0] = 0xC3, record[1] = 0xD6, record[2] = 0xD5, record[3] = 0xD5;
  const std::vector<u8> before = record;
  DpTrcHexConn(file.stream, u"", record.data(), 75, DP_HEX_EBCDIC);
  EXPECT_EQ(characters(record.data()).substr(0, 75),
            "CONN" + std::string(23, 'a') + "XXXXXXXX" + std::string(40, 'a'));
  EXPECT_EQ(record, before);
  // A record that ends early is no danger.
  DpTrcHexConn(file.stream, u"", record.data(), 30, DP_HEX_EBCDIC);
  EXPECT_EQ(characters(record.data()).substr(24, 6), "aaaXXX");
}

TEST_F(HexDumpTest, gateway_passwords_show_as_x) {
  struct Case {
    u8 version, request, flags;
    u32 length;
    std::size_t password;  // 0 for none
  };
  const Case cases[] = {
      {6, 17, 1, 80, 48},    {6, 201, 1, 100, 80},        {6, 202, 4, 348, 80 + 156},
      {6, 1, 4, 348, 236},   {6, 202, 4, 400, 400 - 112}, {6, 202, 0, 348, 0},
      {4, 202, 0, 348, 236}, {6, 203, 0, 348, 0},
  };
  for (const Case& c : cases) {
    std::vector<u8> packet(c.length, 'a');
    packet[0] = c.version, packet[1] = c.request, packet[30] = c.flags;
    DpTrcHexGwPkt(file.stream, u"", packet.data(), c.length, DP_HEX_PLAIN);
    const std::size_t found = characters(packet.data()).find("XXXXXXXX");
    EXPECT_EQ(found, c.password != 0 ? c.password : std::string::npos) << int{c.request};
  }
  std::vector<u8> packet(348, 'a');
  packet[0] = 6, packet[1] = 1, packet[30] = 4;
  DpTrcHexGwPktW(file.stream, u"", packet.data(), 348, DP_HEX_PLAIN, 0);
  EXPECT_EQ(file.written(), "");
  DpTrcHexGwPktW(file.stream, u"", packet.data(), 348, DP_HEX_PLAIN, 1);
  EXPECT_EQ(characters(packet.data()).find("XXXXXXXX"), 236u);
  dump_gateway_packet_part(file.stream, u"", packet.data(), 348, 80, 80 + 160, DP_HEX_PLAIN);
  EXPECT_EQ(characters(packet.data(), 80), std::string(156, 'a') + "XXXX");
}

}  // namespace hex_dump_test
