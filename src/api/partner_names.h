// partner_names.h
// Names and numbers of partners, on their way into the records of an open or a registration. One
// that is cut or misread would lead elsewhere, so it is refused. Blanks at the end do not count.
#pragma once

#include "api/failure_message.h"
#include "text/digits.h"
#include "text/record_texts.h"

// False, with the thread's message set.
inline bool refuse_long_name(TextView keyword) {
  return fail_with(u"Max. length for ID/Value exceeded '%.*s...'", static_cast<int>(keyword.size()),
                   keyword.data());
}
constexpr VEM_UC kWrongSystemNumber[] = u"SYSNR value invalid. Valid are only 0 to 99";

// Into a string, and into a field that is padded with blanks. True, or refused.
template <std::size_t N>
bool take_name(VEM_UC (&string)[N], TextView name, TextView keyword) {
  if (without_trailing_blanks(name).size() >= N) return refuse_long_name(keyword);
  set_text(string, name);
  return true;
}
template <std::size_t N>
bool take_padded_name(VEM_UC (&field)[N], TextView name, TextView keyword) {
  if (without_trailing_blanks(name).size() > N) return refuse_long_name(keyword);
  set_padded(field, name);
  return true;
}

// A number of at most so many digits, perhaps between blanks; -1 for any other text.
inline i32 short_number_in(TextView text, std::size_t most_digits) {
  text = without_leading_blanks(without_trailing_blanks(text));
  const bool is_number = !text.empty() && text.size() <= most_digits &&
                         text.find_first_not_of(u"0123456789") == text.npos;
  return is_number ? leading_number(text) : -1;
}
inline i32 system_number_in(TextView text) { return short_number_in(text, 2); }
// Into its field, always with two digits: no partner is named "vemdp5". True, or refused.
inline bool take_system_number(i32 number, VEM_UC (&field)[2]) {
  if (number < 0 || number > 99) return fail_with(kWrongSystemNumber);
  field[0] = static_cast<VEM_UC>(u'0' + number / 10);
  field[1] = static_cast<VEM_UC>(u'0' + number % 10);
  return true;
}
