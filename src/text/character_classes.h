// character_classes.h
// What a character is (letter, digit, printable ...) and its upper and lower case, as ICU knows it.
// ICU is loaded at run time, by the first question. Without it the process ends, unless the
// environment variable NLSUI_7BIT_FALLBACK allows the C library's answers.
#pragma once

#include <atomic>
#include <string_view>

#include "platform/types.h"

namespace character_classes {

// Where the answers come from. Each slot first holds a function that starts ICU.
using Test = i8 (*)(i32 character);
using Mapping = i32 (*)(i32 character);
extern std::atomic<Test> isalnum, isalpha, iscntrl, islower, isprint, isspace, isupper;
extern std::atomic<Mapping> tolower, toupper;

}  // namespace character_classes

// Each takes a character, or a 16-bit unit widened without sign.
inline bool isalnumU16(i32 ch) { return character_classes::isalnum.load()(ch) != 0; }
inline bool isalphaU16(i32 ch) { return character_classes::isalpha.load()(ch) != 0; }
inline bool iscntrlU16(i32 ch) { return character_classes::iscntrl.load()(ch) != 0; }
inline bool islowerU16(i32 ch) { return character_classes::islower.load()(ch) != 0; }
inline bool isprintU16(i32 ch) { return character_classes::isprint.load()(ch) != 0; }
inline bool isspaceU16(i32 ch) { return character_classes::isspace.load()(ch) != 0; }
inline bool isupperU16(i32 ch) { return character_classes::isupper.load()(ch) != 0; }
inline i32 tolowerU16(i32 ch) { return character_classes::tolower.load()(ch); }
inline i32 toupperU16(i32 ch) { return character_classes::toupper.load()(ch); }

// What nobody sees around a word. The last three, which come with copied texts, pass for a part of
// it.
constexpr std::u16string_view kUnseen = u" \t\r\uFEFF\u00A0\u200B";
constexpr std::u16string_view kInvisible = kUnseen.substr(3);

inline bool isgraphU16(i32 ch) { return ch != u' ' && isprintU16(ch); }
inline bool ispunctU16(i32 ch) { return ch != u' ' && isprintU16(ch) && !isalnumU16(ch); }
inline bool isdigitU16(VEM_UC ch) { return ch >= u'0' && ch <= u'9'; }
inline bool isxdigitU16(i32 ch) {  // ASCII digits alone
  return (ch >= u'0' && ch <= u'9') || (ch >= u'A' && ch <= u'F') || (ch >= u'a' && ch <= u'f');
}

// Start ICU, once in a process. Every question does so by itself, through the first of them.
void initIcuInSharedLib();
void loadIcu();
void nlsui_startIcu();  // with the start-up trace as it is set now

// Opens an English ICU collator of tertiary strength. Nothing uses it yet.
void nlsui_initCollation();
