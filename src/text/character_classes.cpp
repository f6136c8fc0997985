#include "text/character_classes.h"

#include <unicode/uvernum.h>
#include <clocale>
#include <cstdlib>
#include <cwctype>
#include <iterator>

#include "platform/end_process.h"
#include "platform/platform.h"
#include "text/icu_libraries.h"
#include "text/unicode_startup.h"

namespace {

constexpr char kStartupModule[] = "nlsui_ctype";

// While a thread starts ICU, every other question (its own included: a trace may ask one) is
// answered by the C library, without waiting.
enum StartState { kIdle, kStarting, kStarted };
std::atomic<StartState> state = kIdle;

void* common_library = nullptr;
void* collator = nullptr;

using character_classes::Mapping;
using character_classes::Test;

// What a slot holds at first: it starts ICU and asks the slot again. From then on, and for good
// when ICU cannot be used, it answers through the C library.
template <std::atomic<Test>& slot, int (*c_library)(std::wint_t)>
i8 first_test(i32 character) {
  if (state == kIdle) {
    initIcuInSharedLib();
    return slot.load()(character);
  }
  return c_library(static_cast<std::wint_t>(character)) != 0;
}

template <std::atomic<Mapping>& slot, std::wint_t (*c_library)(std::wint_t)>
i32 first_mapping(i32 character) {
  if (state == kIdle) {
    initIcuInSharedLib();
    return slot.load()(character);
  }
  return static_cast<VEM_UC>(c_library(static_cast<std::wint_t>(character)));
}

}  // namespace

namespace character_classes {

constinit std::atomic<Test> isalnum = first_test<isalnum, std::iswalnum>;
constinit std::atomic<Test> isalpha = first_test<isalpha, std::iswalpha>;
constinit std::atomic<Test> iscntrl = first_test<iscntrl, std::iswcntrl>;
constinit std::atomic<Test> islower = first_test<islower, std::iswlower>;
constinit std::atomic<Test> isprint = first_test<isprint, std::iswprint>;
constinit std::atomic<Test> isspace = first_test<isspace, std::iswspace>;
constinit std::atomic<Test> isupper = first_test<isupper, std::iswupper>;
constinit std::atomic<Mapping> tolower = first_mapping<tolower, std::towlower>;
constinit std::atomic<Mapping> toupper = first_mapping<toupper, std::towupper>;

}  // namespace character_classes

namespace {

constexpr const char* kBaseFunctions[] = {"u_errorName",       "u_getVersion",
                                          "u_versionToString", "u_getUnicodeVersion",
                                          "u_charType",        "u_getIntPropertyValue"};
constexpr const char* kTests[] = {"u_isalnum", "u_isalpha", "u_iscntrl", "u_islower",
                                  "u_isprint", "u_isspace", "u_isupper"};
std::atomic<Test>* const kTestSlots[] = {&character_classes::isalnum, &character_classes::isalpha,
                                         &character_classes::iscntrl, &character_classes::islower,
                                         &character_classes::isprint, &character_classes::isspace,
                                         &character_classes::isupper};
constexpr const char* kMappings[] = {"u_toupper", "u_tolower"};

// Never called: an ICU without them is only traced.
constexpr const char* kOtherFunctions[] = {
    "ubidi_open",           "ubidi_close",         "ubidi_setInverse",   "ubidi_setPara",
    "ubidi_writeReordered", "ubidi_getLogicalMap", "ubidi_getVisualMap", "ubidi_getLevelAt",
    "u_charMirror",         "u_shapeArabic",       "unorm_normalize"};

bool bind_character_classes() {
  void* mappings[std::size(kMappings)];
  void* tests[std::size(kTests)];
  if (!bind_icu_functions(common_library, kMappings, mappings)) return false;
  if (!bind_icu_functions(common_library, kTests, tests)) return false;

  const auto to_upper = reinterpret_cast<Mapping>(mappings[0]);
  if (to_upper(0x101) == 0x101) {
    STARTUP_TRACE(STARTUP_MEDIUM, "ICU data shared lib does not behave correctly.");
    return false;
  }
  character_classes::toupper = to_upper;
  character_classes::tolower = reinterpret_cast<Mapping>(mappings[1]);
  for (std::size_t i = 0; i < std::size(tests); i++) {
    *kTestSlots[i] = reinterpret_cast<Test>(tests[i]);
  }
  return true;
}

void trace_versions(void* const* base_functions) {
  const auto get_version = reinterpret_cast<void (*)(u8*)>(base_functions[1]);
  const auto to_text = reinterpret_cast<void (*)(const u8*, char*)>(base_functions[2]);
  const auto get_unicode_version = reinterpret_cast<void (*)(u8*)>(base_functions[3]);

  u8 version[4];
  char text[20];
  STARTUP_TRACE(STARTUP_MEDIUM, "Compiled with ICU version %s", U_ICU_VERSION_SHORT);
  get_version(version);
  to_text(version, text);
  STARTUP_TRACE(STARTUP_MEDIUM, "Running with ICU version %s", text);
  get_unicode_version(version);
  to_text(version, text);
  STARTUP_TRACE(STARTUP_MEDIUM, "ICU uses Unicode version %s", text);
}

// The slots hold their first functions still, which answer through the C library.
void fall_back() {
  if (platform::environment("NLSUI_7BIT_FALLBACK") == nullptr) {
    STARTUP_TRACE(STARTUP_LOW,
                  "Terminating.\n"
                  "   You may set the environment variable NLSUI_7BIT_FALLBACK to run the program\n"
                  "   without the ICU libraries in an emergency mode.");
    platform::end_process("the ICU libraries cannot be loaded");
  }
  STARTUP_TRACE(STARTUP_LOW, "Unicode ctype functions are replaced with wctype functions");
  STARTUP_TRACE(STARTUP_MEDIUM, "Locale is currently set to: %s", std::setlocale(LC_ALL, nullptr));
  if (common_library != nullptr) nlsui_dlclose(common_library);
  common_library = nullptr;
}

void start_icu() {
  common_library = open_icu_common_library(ZOP_ICU_DIRECTORY);
  if (common_library == nullptr) return fall_back();
  void* base[std::size(kBaseFunctions)];
  if (!bind_icu_functions(common_library, kBaseFunctions, base)) return;
  if (!bind_character_classes()) return fall_back();
  void* others[std::size(kOtherFunctions)];
  if (bind_icu_functions(common_library, kOtherFunctions, others)) trace_versions(base);
}

bool open_collator() {
  constexpr const char* kFunctions[] = {"ucol_open", "ucol_setStrength", "ucol_close",
                                        "ucol_getSortKey", "ucol_strcoll"};
  constexpr int kTertiary = 2;
  void* library = open_icu_collation_library(ZOP_ICU_DIRECTORY);
  void* functions[std::size(kFunctions)];
  if (library == nullptr || !bind_icu_functions(library, kFunctions, functions)) {
    STARTUP_TRACE(STARTUP_LOW, "%s is closed again", nlsui_getIcuLibRecord()->collation_library);
    if (library != nullptr) nlsui_dlclose(library);
    return false;
  }
  int status = 0;
  collator = reinterpret_cast<void* (*)(const char*, int*)>(functions[0])("en_US", &status);
  if (status > 0) {
    STARTUP_TRACE(STARTUP_LOW, "ICU collator for locale 'en_US' could not be set.");
    return false;
  }
  STARTUP_TRACE(STARTUP_MEDIUM, "ICU collator for locale 'en_US' was opened.");
  reinterpret_cast<void (*)(void*, int)>(functions[1])(collator, kTertiary);
  STARTUP_TRACE(STARTUP_MEDIUM, "ICU collation strength was set to UCOL_TERTIARY.");
  return true;
}

void trace_and_start(const char* function) {
  if (state == kStarted) return;
  nlsui_getInitTraceLevel();
  STARTUP_TRACE_PARAGRAPH(STARTUP_HIGH, "%s() was called", function);
  nlsui_startIcu();
}

}  // namespace

void initIcuInSharedLib() { trace_and_start("initIcuInSharedLib"); }
void loadIcu() { trace_and_start("loadIcu"); }

void nlsui_startIcu() {
  StartState expected = kIdle;
  if (!state.compare_exchange_strong(expected, kStarting)) return;
  start_icu();
  state = kStarted;
}

void nlsui_initCollation() {
  if (state != kStarted || common_library == nullptr || !open_collator()) {
    STARTUP_TRACE_PARAGRAPH(STARTUP_LOW, "ICU collation will not be used");
  }
}
