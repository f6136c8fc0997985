// test_written_messages.h
// For tests of the writers: a connection whose output can be looked at, container by container.
#pragma once

#include <cstring>

#include "call/call_message_writer.h"
#include "call/structure_types.h"
#include "call/table_deltas.h"
#include "core/connection_buffer.h"
#include "core/hooks.h"
#include "core/test_containers.h"
#include "core/test_transport.h"
#include "core/text_conversion.h"
#include "tables/table_api.h"

struct Written {
  u16 id;
  Bytes data = {};
  bool operator==(const Written&) const = default;

  u32 number(std::size_t index) const {
    u32 value = 0;
    for (std::size_t at = 4 * index; at < 4 * index + 4; ++at) value = value << 8 | data.at(at);
    return value;
  }
};
using Containers = std::vector<Written>;
using Ids = std::vector<u16>;

inline void PrintTo(const Written& written, std::ostream* out) {
  *out << std::hex << written.id << ':';
  for (const u8 byte : written.data) *out << ' ' << u32{byte};
  *out << std::dec;
}

// "05 02 00"
inline Bytes from_hex(const std::string& text) {
  std::istringstream words(text);
  Bytes bytes;
  for (u32 byte; words >> std::hex >> byte;) bytes.push_back(static_cast<u8>(byte));
  return bytes;
}

inline Bytes numbers(std::initializer_list<u32> values) {
  Bytes bytes;
  for (const u32 value : values) bytes = bytes + big_endian_16(value >> 16) + big_endian_16(value);
  return bytes;
}

inline Containers containers_in(const Bytes& bytes) {
  Containers containers;
  for (std::size_t at = 0; at < bytes.size();) {
    const auto next = [&] {
      at += 2;
      return u32{bytes.at(at - 2)} << 8 | bytes.at(at - 1);
    };
    const auto id = static_cast<u16>(next());
    u32 length = next();
    if (length == kLongLengthMark) {
      length = next() << 16;
      length |= next();
    }
    const std::size_t start = std::exchange(at, at + length);
    EXPECT_EQ(next(), id);
    containers.push_back({id, Bytes(&bytes[start], &bytes[start + length])});
  }
  return containers;
}

inline Ids ids_of(const Containers& containers) {
  Ids ids;
  for (const Written& written : containers) ids.push_back(written.id);
  return ids;
}

class WriterTest : public ConnectionTest {
 protected:
  WriterTest() {
    ox_cnvrscp_init();
    zop_hooks.detach_deltas = delta_detach_head;
    handle = open();
  }
  ~WriterTest() override {
    for (ITAB_H table : tables_) ItDeleteU(table);
  }

  // As it is behind its connect header.
  ZOP_HANDLE open() {
    const ZOP_HANDLE opened = transport.open();
    block_of(opened).state.message_started = true;
    return opened;
  }
  ZopCntl& connection() const { return block_of(handle); }
  void use_narrow_partner() const {
    connection().format.char_size = 1;
    connection().format.code_page = code_page_of(u"1100");
  }

  // What has been written since the last look.
  Bytes sent_bytes(ZOP_HANDLE from = 0) {
    ox_zopflush(from != 0 ? from : handle);
    Bytes bytes = transport.written();
    transport.pieces.clear();
    return bytes;
  }
  Containers sent(ZOP_HANDLE from = 0) { return containers_in(sent_bytes(from)); }

  ITAB_H table_with(u32 width, const std::vector<Bytes>& lines = {}) {
    ITAB_H table = tables_.emplace_back(ItCreateU(u"T", width, 0, 0));
    for (const Bytes& line : lines) std::ranges::copy(line, static_cast<u8*>(ItAppLineU(table)));
    return table;
  }
  void delete_table(ITAB_H table) {
    std::erase(tables_, table);
    ItDeleteU(table);
  }

  // An INT and a CHAR 1: 8 bytes of which 6 are used, and for a narrow partner 5 of 8.
  static ZOP_TYPEHANDLE padded_structure() {
    const ZOP_TYPE_ELEMENT fields[] = {{u"N", ZOPTYPE_INT, 4, 0}, {u"C", ZOPTYPE_CHAR, 2, 0}};
    ZopTypeCandidate candidate;
    bool is_new;
    ZOP_TYPEHANDLE type = 0;
    EXPECT_EQ(zop_new_struct_desc(fields, 2, &candidate, false), kDescriptorBuilt);
    EXPECT_EQ(zopInstallType(&candidate, &is_new, &type), ZOP_OK);
    return type;
  }

  ZopCallCtx context(MessageDirection direction = kDirectionCall, ZOP_HANDLE on = 0) const {
    return {&kNoCallOps, direction, on != 0 ? on : handle, kCallOrdinary, 0, kDetailPlain, 0};
  }

  ScriptedTransport transport;
  ZOP_HANDLE handle;

 private:
  std::vector<ITAB_H> tables_;
};
