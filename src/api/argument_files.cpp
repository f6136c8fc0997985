// A program's arguments from a file, and into one (ZopFileArgvU in zop/open_options.h).

#include <algorithm>
#include <limits>
#include <memory>
#include <new>
#include <span>

#include "api/protection_wish.h"
#include "core/last_error.h"
#include "platform/files.h"
#include "text/c_runtime_text16.h"
#include "text/character_classes.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "text/utf8_streams.h"
#include "zop/open_options.h"
#include "zop/settings.h"

namespace {

using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;
using Arguments = std::span<VEM_UC*>;

struct FileNames {
  const VEM_UC* input = nullptr;
  const VEM_UC* output = nullptr;
};

// Answers the arguments that are left. Values of other options need no care: none begins with '-'.
Arguments take_file_options(Arguments arguments, FileNames& names) {
  std::size_t kept = 0;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const TextView word = arguments[i];
    if (!word.starts_with(u"-i") && !word.starts_with(u"-o")) {
      arguments[kept++] = arguments[i];
      continue;
    }
    const VEM_UC*& name = word[1] == u'i' ? names.input : names.output;
    if (word.size() > 2) {
      name = &word[2];
    } else if (i + 1 < arguments.size() && arguments[i + 1][0] != u'-') {
      name = arguments[++i];
    }
  }
  if (kept < arguments.size()) arguments[kept] = nullptr;
  return arguments.first(kept);
}

bool is_space(VEM_UC unit) { return unit == u' ' || unit == u'\n'; }
bool starts_word(TextView line, std::size_t at) {
  return !is_space(line[at]) && (at == 0 || is_space(line[at - 1]));
}

// Whether it is a line of options, or begins with a keyword, that asks for protection.
bool is_wish(TextView line) {
  line = line.substr(0, line.find_last_not_of(u'\n') + 1);
  line = line.substr(std::min(line.find_first_not_of(kUnseen), line.size()));
  if (!line.starts_with(u'-')) return asks_for_protection(line);
  for (std::size_t at = 0; at < line.size(); ++at) {
    if (starts_word(line, at) && asks_for_protection(line.substr(at))) return true;
  }
  return false;
}

// Only the first line counts. But nobody who asks for protection further down goes without it:
// such a file cannot be read.
std::unique_ptr<VEM_UC[]> read_first_line(const VEM_UC* name) {
  const File file(fopenU(name, u"r"), std::fclose);
  const i64 size = file ? platform::file_size(file.get()) : -1;
  if (size < 0 || size >= std::numeric_limits<int>::max() - 1) return nullptr;
  const auto room = static_cast<u32>(size) + 1;
  std::unique_ptr<VEM_UC[]> line(new (std::nothrow) VEM_UC[2 * std::size_t{room}]);
  if (size == 0 || !line) return nullptr;
  skip_byte_order_mark(file.get());
  if (!fgetsU16(line.get(), static_cast<int>(room), file.get())) return nullptr;
  VEM_UC* const further = line.get() + room;
  while (!std::feof(file.get()) && !std::ferror(file.get())) {
    if (fgetsU16(further, static_cast<int>(room), file.get()) && is_wish(further)) {
      ZopInitU();  // before which there is no last error
      zop_note_refusal(u"'%s' asks for protection behind its first line", name);
      return nullptr;
    }
  }
  return line;
}

// The new vector and its words are one block of the heap.
bool insert_words(TextView line, Arguments& arguments) {
  std::size_t count = arguments.size();
  for (std::size_t at = 0; at < line.size(); ++at) count += starts_word(line, at);
  auto* const vector = static_cast<VEM_UC**>(
      std::calloc(1, (count + 1) * sizeof(VEM_UC*) + (line.size() + 1) * sizeof(VEM_UC)));
  if (!vector) return false;
  auto* const words = reinterpret_cast<VEM_UC*>(vector + count + 1);
  std::ranges::replace_copy_if(line, words, is_space, u'\0');

  const Arguments program = arguments.first(arguments.empty() ? 0 : 1);
  VEM_UC** next = std::ranges::copy(program, vector).out;
  for (std::size_t at = 0; at < line.size(); ++at) {
    if (starts_word(line, at)) *next++ = words + at;
  }
  std::ranges::copy(arguments.subspan(program.size()), next);
  arguments = {vector, count};
  return true;
}

bool write_arguments(const VEM_UC* name, Arguments arguments) {
  File file(fopenU(name, u"w"), std::fclose);
  if (!file) return false;
  for (std::size_t i = 1; i < arguments.size(); ++i) {
    if (fprintfU16(file.get(), u"%s ", arguments[i]) < 0) return false;
  }
  return std::fclose(file.release()) == 0;
}

}  // namespace

ZOP_RC ZopFileArgvU(int32_t* argc, VEM_UC*** argv) {
  if (!argc || !argv || !*argv || *argc < 0) return ZOP_FAILURE;
  FileNames names;
  Arguments arguments = take_file_options({*argv, std::find(*argv, *argv + *argc, nullptr)}, names);
  *argc = static_cast<i32>(arguments.size());
  if (names.input) {
    const auto line = read_first_line(names.input);
    if (!line || !insert_words(line.get(), arguments)) return ZOP_FAILURE;
    *argc = static_cast<i32>(arguments.size());
    *argv = arguments.data();
  }
  return !names.output || write_arguments(names.output, arguments) ? ZOP_OK : ZOP_FAILURE;
}
