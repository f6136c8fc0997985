// test_host.h
// A host for tests of the converter cache: it answers profile parameters, keeps what the converter
// writes, and works in a folder of its own. The cache is fresh before and after.
#pragma once

#include <filesystem>
#include <fstream>
#include <map>
#include <string>

#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/host_hooks.h"
#include "platform/test_folder.h"
#include "text/fields.h"

class TestHost {
 public:
  static inline std::map<std::u16string, std::u16string> profile;
  static inline std::string written;  // through text writer 1, a line each

  TestHost() {
    reset_cache();
    std::filesystem::current_path(folder_.path);
    rscpHooks.profile_parameter.set([](const VEM_UC* name) {
      const auto found = profile.find(name);
      return found != profile.end() ? found->second.c_str() : nullptr;
    });
    set_text_writer(1, [](const VEM_UC* text, i32 length) {
      const platform::LockGuard lock(writer_lock_);
      written.append(text, text + length) += '\n';
    });
  }
  ~TestHost() {
    reset_cache();
    std::filesystem::current_path(folder_before_);
    rscpHooks.profile_parameter.set(nullptr);
    set_text_writer(1, nullptr);
    profile.clear();
    written.clear();
  }

  static void reset_cache() {
    converter_cache_state = kCacheInitStarted;  // a failed cache would refuse to end
    rscpf_finish(kTolerateAll);
    rscpecl_error_clear();
  }

  static CacheImage& image() { return *rscpgcb_get_ccc_buffer(); }
  static bool wrote(std::string_view text) { return written.find(text) != written.npos; }
  static void write_file(const char* name, std::string_view content) {
    std::ofstream(name, std::ios::binary) << content;
  }

  // The text of the thread's newest error.
  static std::string last_error() {
    const rscpErrEntry_t* const entry = newest_error(rscpges_get_error_stack());
    if (entry == nullptr) return {};
    return {entry->text, entry->text + fieldlenU16(entry->text, std::size(entry->text))};
  }

  static u32 reorganise() {
    rscpict3_invalidate_convert_tables(nullptr, 0, u"test", -1, kTolerateAll);
    return rscpnr__need_reorg(false, kTolerateAll);
  }

  // The entry at which the links end on the way of these bytes.
  static T1Entry input_entry(const T1Entry* table, std::string_view bytes) {
    for (const char byte : bytes) {
      const T1Entry entry = table[static_cast<u8>(byte)];
      if (entry.kind() != T1Entry::kLink) return entry;
      table = image().t1(entry.table());
    }
    return table[kT1EndOfInput];
  }

  // A compact rule is answered like a rule in a T3.
  static T3Entry output_entry(const T2Entry* root, u32 character) {
    const T2Entry block = root[character / kT3Characters];
    if (block.is_rule()) return T3Entry::by_rule(block.rule(), block.attribute());
    return block.is_table() ? image().t3(block.table())[character % kT3Characters] : T3Entry{};
  }

  // Empty where the character has a rule, or nothing.
  static std::string output_code(const T2Entry* root, u32 character) {
    const T3Entry entry = output_entry(root, character);
    std::string code;
    for (u32 i = 0; !entry.is_rule() && i < entry.length(); ++i) {
      const bool is_inline = entry.length() <= T3Entry::kLongestInline;
      code += static_cast<char>(is_inline ? entry.byte(i) : image().at(entry.long_code())[i]);
    }
    return code;
  }

 private:
  static inline platform::Lock writer_lock_{};
  const std::filesystem::path folder_before_ = std::filesystem::current_path();
  TestFolder folder_;
};
