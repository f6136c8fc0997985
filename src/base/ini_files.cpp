#include "base/ini_files.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>

#include "text/c_runtime_text16.h"
#include "text/character_classes.h"
#include "text/system_names.h"
#include "text/text_case.h"

namespace {

using Text = std::u16string_view;

std::u16string file_text(const VEM_UC* path, bool is_named, int* error) {
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(open_settingsU(path, is_named),
                                                             std::fclose);
  *error = file ? 0 : errno;
  if (!file) return {};
  std::string bytes;
  char block[4096];
  while (const std::size_t n = std::fread(block, 1, sizeof block, file.get())) {
    bytes.append(block, n);
  }
  return text_from_system(bytes);
}

Text trimmed(Text text) {
  text.remove_prefix(std::min(text.find_first_not_of(kUnseen), text.size()));
  return text.substr(0, text.find_last_not_of(kUnseen) + 1);
}

Text unquoted(Text text) {
  const bool quoted =
      text.size() >= 2 && text.front() == text.back() && (text[0] == u'"' || text[0] == u'\'');
  return quoted ? text.substr(1, text.size() - 2) : text;
}

std::u16string place_of(Text section, Text key) {
  std::u16string place(section);
  place.append(u"\n").append(key);
  strlwrU16(place.data());
  return place;
}

}  // namespace

IniFile::IniFile(const VEM_UC* path, bool is_named) {
  const std::u16string text = file_text(path, is_named, &error_);
  Text rest = text;
  Text section;
  while (!rest.empty()) {
    const Text whole_line = rest.substr(0, rest.find(u'\n'));
    rest.remove_prefix(std::min(whole_line.size() + 1, rest.size()));
    const Text line = trimmed(whole_line);
    const std::size_t equals = line.find(u'=');
    if (line.starts_with(u'[')) {
      section = trimmed(line.substr(0, line.find(u']')).substr(1));
    } else if (equals != Text::npos && !line.starts_with(u';')) {
      values_.try_emplace(place_of(section, trimmed(line.substr(0, equals))),
                          unquoted(trimmed(line.substr(equals + 1))));
    }
  }
}

std::optional<std::u16string_view> IniFile::value(const VEM_UC* section, const VEM_UC* key) const {
  const auto found = values_.find(place_of(section, key));
  return found != values_.end() ? std::optional<Text>(found->second) : std::nullopt;
}
