// protection_keywords.h
// The keywords by which strings, files and arguments ask for protected conversations. None may be
// overlooked because of how it is written: who finds one that does not count refuses it.
#pragma once

#include <algorithm>
#include <ranges>

#include "text/character_classes.h"

// The keyword with exactly the text's letters and digits, in any case and whatever else is around
// or between them; null when there is none, and behind a mark that puts it out of use.
inline const VEM_UC* protection_keyword(std::u16string_view text) {
  constexpr const VEM_UC* kKeywords[] = {u"QAP_MODE", u"QAP_QOP", u"QAP_LIB", u"QAP_MYNAME",
                                         u"QAP_PARTNERNAME"};
  const std::size_t start = text.find_first_not_of(kUnseen);
  if (start == text.npos || std::u16string_view(u"*/#;").find(text[start]) != text.npos) {
    return nullptr;
  }
  const auto letters = std::views::filter([](VEM_UC unit) { return isalnumU16(unit); });
  const auto found = std::ranges::find_if(kKeywords, [&](std::u16string_view keyword) {
    return std::ranges::equal(text | letters, keyword | letters, {}, toupperU16);
  });
  return found != std::end(kKeywords) ? *found : nullptr;
}

// The same for a line with its value: "QAP_MODE=1", "QAP_MODE 1" or "QAP_MODE:1 # on". More words
// make a remark.
inline const VEM_UC* protection_in_line(std::u16string_view line) {
  if (const std::size_t equals = line.find(u'='); equals != line.npos) {
    return protection_keyword(line.substr(0, equals));
  }
  constexpr std::u16string_view kBlanks = u" \t\r\n", kBetween = u" \t\r\n:";
  line.remove_prefix(std::min(line.find_first_not_of(kUnseen), line.size()));
  const std::size_t end = line.find_first_of(kBetween);
  const std::size_t value = line.find_first_not_of(kBetween, end);
  if (value == line.npos) return nullptr;
  const std::size_t next = line.find_first_not_of(kBlanks, line.find_first_of(kBlanks, value));
  const bool is_one_word = next == line.npos || line[next] == u'#' || line[next] == u';';
  return is_one_word ? protection_keyword(line.substr(0, end)) : nullptr;
}
