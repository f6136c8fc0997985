#include "groups/message_records.h"

#include <algorithm>

#include "network/network_records.h"
#include "text/ascii_and_ebcdic.h"

using message_server::speaks_ebcdic;

void MsStrToNet(u8* field, i32 size, i32* length, const VEM_UC* text, i32 n) {
  const i32 room = std::max(0, std::min(size, n));
  i32 used = 0;
  for (; text != nullptr && used < room && text[used] != 0 && text[used] <= 127; ++used) {
    field[used] = static_cast<u8>(text[used]);
  }
  if (speaks_ebcdic) rscpc4_ascii_to_ebcdic(field, used);
  std::fill(field + used, field + room, 0);
  if (length != nullptr) *length = n;
}

void MsStrFromNet(VEM_UC* text, i32 size, i32* length, const u8* field, i32 n) {
  (speaks_ebcdic ? rscpc4_bytes_to_u16 : rscpb7_bytes_to_u16)(text, field, std::min(size, n));
  if (length != nullptr) *length = n;
}

namespace message_server {

i32 length_within(const VEM_UC* text, i32 most) {
  i32 length = 0;
  while (text != nullptr && length < most && text[length] != 0) ++length;
  return length;
}

FieldReader FieldReader::from(i32 offset) const {
  return has(offset, 0) ? FieldReader(bytes_ + offset, length_ - offset) : FieldReader();
}

u32 FieldReader::address_at(i32 offset) const { return NiHtonl(u32_at(offset)); }

void FieldReader::units_at(i32 offset, i32 count, VEM_UC* units) const {
  const FieldReader rest = from(offset);
  const i32 present = std::min(count, rest.length_);
  MsStrFromNet(units, count, nullptr, rest.bytes_, present);
  std::fill(units + present, units + count, 0);
}

void FieldReader::string_at(i32 offset, i32 count, VEM_UC* string) const {
  units_at(offset, count, string);
  string[count] = 0;
}

void FieldReader::padded_at(i32 offset, i32 count, VEM_UC* field, i32 width) const {
  units_at(offset, count, field);
  std::fill(field + length_within(field, count), field + width, u' ');
}

void FieldWriter::put_u8(i32 offset, u32 value) const {
  if (offset < std::ssize(bytes_)) bytes_[offset] = static_cast<u8>(value);
}

void FieldWriter::put_u16(i32 offset, u32 value) const {
  put_u8(offset, value >> 8);
  put_u8(offset + 1, value);
}

void FieldWriter::put_u32(i32 offset, u32 value) const {
  put_u16(offset, value >> 16);
  put_u16(offset + 2, value);
}

void FieldWriter::put_address(i32 offset, u32 address) const { put_u32(offset, NiNtohl(address)); }

void FieldWriter::put_text(i32 offset, i32 width, const VEM_UC* text) const {
  const i32 room = static_cast<i32>(bytes_.size()) - offset;
  if (room > 0) MsStrToNet(&bytes_[offset], room, nullptr, text, width);
}

}  // namespace message_server
