#include "api/program_start.h"

#include <new>

#include "api/library_calls.h"
#include "call/command_lines.h"
#include "core/error_file.h"
#include "platform/process.h"
#include "text/system_names.h"

namespace {

constexpr u32 kLongestCommand = 512;

// The list without its blanks, which stays valid when another replaces it; null while there is
// none; or the address of kEveryProgram.
constexpr VEM_UC kEveryProgram[] = u"*";
constinit SharedValue<const VEM_UC*> permission;

template <class Test>
bool any_part(TextView text, TextView separators, Test test) {
  for (;;) {
    const std::size_t end = text.find_first_of(separators);
    if (test(text.substr(0, end))) return true;
    if (end == TextView::npos) return false;
    text.remove_prefix(end + 1);
  }
}

// Judged as the start will read it, or quotes could hide the dots.
bool climbs_up(TextView command) {
  const std::vector<std::u16string> words = zop_split_command(command);
  return !words.empty() && any_part(words[0], u"/\\", [](TextView part) { return part == u".."; });
}

// Why it was not started; empty when it was.
std::u16string start(ZOP_HANDLE handle, TextView received, bool with_own_gateway) {
  std::u16string command(without_leading_blanks(without_trailing_blanks(received)));
  if (command.empty()) return u"Command is empty";
  if (permission == nullptr) return u"ZOP partner does not allow to start any program";
  if (std::u16string error; zop_expand_shell_path(&command, &error) != 0) return error;
  if (with_own_gateway) update_gwhost(handle, &command);
  if (zop_program_allowed(command.c_str()) != 0) return kProgramNotAllowed;
  VEM_UC error[256];
  return ZopExecProgramU(command.c_str(), error, std::size(error)) == 0 ? u"" : error;
}

}  // namespace

ZOP_RC ZopAllowStartProgramU(const VEM_UC* list) try {
  if (list == nullptr) {
    permission = kEveryProgram;
    return ZOP_OK;
  }
  std::u16string entries = list;
  std::erase(entries, u' ');
  if (entries.find_first_not_of(u';') == entries.npos) {
    permission = nullptr;
    return ZOP_OK;
  }
  const VEM_UC* const copy = lasting_text(entries);
  permission = copy;
  return copy != nullptr ? ZOP_OK : ZOP_MEMORY_INSUFFICIENT;
} catch (const std::bad_alloc&) {
  permission = nullptr;
  return ZOP_MEMORY_INSUFFICIENT;
}

i32 zop_program_allowed(const VEM_UC* command) {
  const VEM_UC* const list = permission;
  if (list == kEveryProgram) return 0;
  const TextView text = command;
  const auto matches = [&](TextView entry) { return !entry.empty() && text.starts_with(entry); };
  return any_part(text_or_empty(list), u";", matches) && !climbs_up(text) ? 0 : 1;
}

i32 zop_expand_shell_path(std::u16string* path, std::u16string* error) {
  const std::size_t separator = path->find_first_of(u"/\\ ");
  if (!path->starts_with(u'$') || separator == path->npos || (*path)[separator] == u' ') return 0;
  const std::u16string name = path->substr(1, separator - 1);
  if (name == u"SHELL" || name == u"shell") return 0;

  std::u16string start;
  if (!name.empty()) {
    // Not through the library's cache, which a partner's names would fill.
    const char* const value = platform::environment(system_name(name.c_str()).c_str());
    if (value == nullptr) {
      *error = u"Unknown '" + name + u"' as Environment Variable";
      return 1;
    }
    start = text_from_system(value) + u'/';
  }
  *path = (start + path->substr(separator + 1)).substr(0, kLongestCommand - 1);
  return 0;
}

void update_gwhost(ZOP_HANDLE handle, std::u16string* command) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) {
    return zop_error_printf(handle, u"Error in %s: handle %u is not refernced\n", u"update_gwhost",
                            handle);
  }
  constexpr TextView kOption = u" -g";
  const TextView host = text_of(connection->partner.host);
  const std::size_t option = command->find(kOption);
  if (host.empty() || option == command->npos) return;
  const std::size_t value = option + kOption.size();
  const std::size_t old_host = command->find_first_not_of(u' ', value);
  if (old_host == command->npos) return;
  const std::size_t end = std::min(command->find(u' ', old_host), command->size());
  command->replace(value, end - value, host);
}

ZOP_RC zop_start_program_handler(ZOP_HANDLE handle) {
  VEM_UC command[kLongestCommand + 1] = {};
  VEM_UC registers = u' ';
  VEM_UC use_gateway_host = u' ';
  const ZOP_PARAMETER importing[] = {text_place(u"COMMAND", command),
                                     ZOP_PARAM(u"REG_SERVER", ZOPTYPE_CHAR, registers),
                                     ZOP_PARAM(u"USE_GWHOST", ZOPTYPE_CHAR, use_gateway_host),
                                     {}};
  if (const ZOP_RC rc = ZopGetDataU(handle, importing, nullptr)) return rc;
  VEM_UC error[256];
  try {
    set_text(error, start(handle, command, registers == u'Y' && use_gateway_host != u'N'));
  } catch (const std::bad_alloc&) {
    set_text(error, u"No memory");
  }
  const ZOP_PARAMETER exporting[] = {text_parameter(u"ERROR", error), {}};
  return ZopSendDataU(handle, error[0] != 0 ? exporting : nullptr, nullptr);
}
