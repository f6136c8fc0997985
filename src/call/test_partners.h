// test_partners.h
// For tests of the readers: partners of every kind, whose messages are made by hand, and a
// connection that receives them.
#pragma once

#include <algorithm>

#include "call/receive_reply.h"
#include "call/structure_types.h"
#include "call/table_deltas.h"
#include "call/test_written_messages.h"
#include "core/receive_loop.h"
#include "tables/checksums_and_digest.h"

struct Partner {
  const char* name;
  bool big_endian;
  u32 char_size;
  std::string_view code_page;

  Bytes number(u64 value, u32 size = 4) const {
    Bytes bytes;
    for (u32 at = 0; at < size; ++at) bytes.push_back(static_cast<u8>(value >> 8 * at));
    if (big_endian) std::ranges::reverse(bytes);
    return bytes;
  }
  Bytes real(double value) const { return number(std::bit_cast<u64>(value), 8); }
  // Of characters that have the same number in all its code pages.
  Bytes text(TextView units) const {
    Bytes bytes;
    for (const VEM_UC unit : units) bytes = std::move(bytes) + number(unit, char_size);
    return bytes;
  }
  Bytes header() const {
    Bytes bytes = {1, u8(big_endian ? 2 : 1), 1, u8(char_size == 1 ? 1 : 4 + char_size / 2)};
    for (const char digit : code_page) bytes.push_back(static_cast<u8>(digit - '0'));
    return container(kIdProtocolHeader, bytes);
  }
  Bytes parameter(TextView parameter_name, const Bytes& value, u16 id = kIdValue) const {
    return container(kIdParameterName, text(parameter_name)) + container(id, value);
  }
  Bytes table(TextView table_name, u32 line_length, u32 lines, const Bytes& between = {}) const {
    return container(kIdTableName, text(table_name)) + between +
           container(kIdTableInfo, numbers({line_length, lines}));
  }
};

constexpr Partner kUnicode = {"Unicode", false, 2, "4103"};
constexpr Partner kBigUnicode = {"BigUnicode", true, 2, "4102"};
constexpr Partner kLatin = {"Latin", false, 1, "1100"};
constexpr Partner kBigLatin = {"BigLatin", true, 1, "1100"};
constexpr Partner kUtf8 = {"Utf8", false, 1, "4110"};
constexpr Partner kWide = {"Wide", false, 4, "4105"};
constexpr Partner kBigWide = {"BigWide", true, 4, "4104"};

inline void PrintTo(const Partner& partner, std::ostream* out) { *out << partner.name; }

// A head that announces more than will come.
inline Bytes claim(u16 id, u32 length) {
  return big_endian_16(id) + big_endian_16(kLongLengthMark) + numbers({length}) + Bytes(10, 'x');
}

inline Bytes scrambled_by(const Partner& partner, Bytes bytes) {
  constexpr u32 kSeed = 0x12345678;
  ox_scramble(bytes.data(), static_cast<u32>(bytes.size()), kSeed);
  return partner.number(kSeed) + bytes;
}

class ReaderTest : public ConnectionTest {
 protected:
  ReaderTest() {
    ox_cnvrscp_init();
    zop_install_receive_handlers();
    zop_hooks.detach_deltas = delta_detach_head;
    connect();
  }
  ~ReaderTest() override {
    for (const ZOP_TABLE& entry : tables) ItDeleteU(entry.ithandle);
  }

  // A new connection, over which nothing that was served before arrives.
  void connect(VEM_UC role = kRoleClient) {
    transport.emplace();
    handle = role == kRoleClient ? transport->open() : transport->accept();
    zop_clear_message();
    last_error() = {};
  }
  ZopCntl& connection() const { return block_of(handle); }

  template <class T>
  void want(const VEM_UC* name, u32 type, T& target, u32 size = sizeof(T)) {
    parameters.push_back({name, u32(TextView(name).size()), type, size, &target});
  }
  // The library makes a server's table.
  ZOP_TABLE& want_table(const VEM_UC* name, u32 type, u32 width) {
    const ITAB_H table = is_server() ? nullptr : ItCreateU(name, width, 0, 0);
    return tables.emplace_back(ZOP_TABLE{name, u32(TextView(name).size()), type, width, table});
  }

  ReceiveResult receive(const Bytes& containers, std::size_t piece_size = SIZE_MAX) {
    return receive_unended(containers + container(kIdEnd), piece_size);
  }
  ReceiveResult receive_unended(const Bytes& bytes, std::size_t piece_size = SIZE_MAX) {
    transport->serve(bytes, piece_size);
    return zop_extended_receive(handle, find, this, on_error, nullptr, nullptr);
  }

  static std::vector<Bytes> lines_of(ITAB_H table) {
    std::vector<Bytes> lines;
    for (u32 line = 1; line <= ItFillU(table); ++line) {
      const auto* bytes = static_cast<const u8*>(ItGetLineU(table, line));
      lines.emplace_back(bytes, bytes + ItLengU(table));
    }
    return lines;
  }

  static u32 find(ZopRecvDesc* descriptor, ZopValueInfo* value, u32) {
    auto& test = *static_cast<ReaderTest*>(descriptor->context);
    const TextView name(descriptor->name, descriptor->name_length);
    const auto describe = [&](void* address, u32 length, u32 type, ParameterKind kind) {
      zop_valinfo_init(value, address, length, type);
      if (zop_type_is_installed(type)) {
        zop_valinfo_set_type(value, address, length, ZOPTYPE_STRUCTURE, TypeHandleToRudi(type));
      } else if (descriptor->parameter_description.desc_kind == kDescribedByPartner) {
        value->description = descriptor->parameter_description;
      }
      value->kind = kind;
      value->move = test.move;
      value->move_context = &test;
      return 0;
    };
    for (const ZOP_PARAMETER& p : test.parameters) {
      if (name == p.name) return describe(p.addr, p.leng, p.type, kParameterChanging);
    }
    for (ZOP_TABLE& t : test.tables) {
      if (name != t.name) continue;
      if (test.is_server()) descriptor->table_entry = &t;
      return describe(test.is_server() ? nullptr : t.ithandle, t.leng, t.type, kParameterTable);
    }
    return 1;
  }
  bool is_server() const { return connection().role == kRoleServer; }

  std::optional<ScriptedTransport> transport;
  ZOP_HANDLE handle = 0;
  std::vector<ZOP_PARAMETER> parameters;
  std::deque<ZOP_TABLE> tables;
  ZopErrorCallback on_error = nullptr;
  MoveCallback move = nullptr;
};

// Runs once for each partner.
class AnyPartnerTest : public ReaderTest, public testing::WithParamInterface<Partner> {
 protected:
  const Partner& partner = GetParam();
};
inline const auto kAllPartners =
    testing::Values(kUnicode, kBigUnicode, kLatin, kBigLatin, kUtf8, kWide, kBigWide);
