// value_adapter.h
// Every value travels in its sender's form. The receiver brings it to the length of its target and
// into this side's code page, byte order and format of floating-point numbers.
#pragma once

#include "call/structure_conversion.h"

inline bool arrives_in_own_form(const ZopCntl& connection) {
  return connection.format.char_size == sizeof(VEM_UC) && !connection.format.needs_conversion;
}

// For all values of one type and capacity, such as the lines of a table.
class ValueAdapter {
 public:
  // The value's address is not looked at.
  ValueAdapter(const ZopCntl& connection, const ZopValueInfo& value);

  u32 capacity() const { return capacity_; }
  // So many bytes of the partner's are the value as they stand.
  bool copies(u32 length) const { return length == capacity_ && !converts_; }
  // Behind so many of them, none matters. At most a few times the capacity.
  u32 needed() const { return needed_; }
  // Whether so many may lie at the target when they are stored.
  bool in_place(u32 count) const { return in_place_ && count <= capacity_; }

  // ZOPGET_BAD_PARAMETER, with a line in the error file, when the type allows no such length.
  GetCode check(u32 length) const;

  // Makes the value of one of that length, which has passed the check, from its first needed()
  // bytes. *received: how much of the target they stand for. A shorter WSTRING leaves the rest of
  // the target as it is; all other types fill it. ZOPGET_BAD_PARAMETER also when one character too
  // many is a digit, and no terminator.
  GetCode store(const u8* bytes, u32 length, u8* target, u32* received) const;
  bool fills_target() const;

 private:
  bool accepts(u32 length) const;
  bool is_terminator(const u8* unit) const;
  GetCode length_mismatch(u32 length) const;
  void fill(u8* target, u32 count) const;
  void drop_half_character(u8* target) const;

  const ZopCntl& connection_;
  const u32 type_;
  const u32 capacity_;
  const bool may_be_terminated_;  // digits from a partner with 16-bit characters
  const bool converts_;
  const Padding padding_;
  bool in_place_ = true;
  u32 needed_;
  FieldPlan plan_;  // of a structure
  // The padding behind this would take the front of a newer field from a longer structure, and
  // return it to the partner as if it were the whole.
  u32 fields_end_ = capacity_;
};

// Converts the value's received bytes where they lie; of a text, received is then the new length.
// A number of a wrong length, and a type that has no conversion, are a partner_fault.
GetCode zop_convert(ZOP_HANDLE handle, ZopValueInfo* value);

// Whether what is being read must stay out of traces, and out of memory that is used again.
bool reads_secret(const ZopCntl& connection);
