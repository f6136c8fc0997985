#include "api/front_end_commands.h"

#include "core/connection_memory.h"
#include "core/thread_block.h"

namespace {

constexpr TextView kHost = u"/H/";
constexpr TextView kPassword = u"/P/";
constexpr std::size_t kNowhere = TextView::npos;

std::u16string with_start(TextView command, TextView marker, std::u16string start) {
  const std::size_t at = up_to_blank(command).rfind(marker);
  if (at == kNowhere) return std::u16string(command);
  return start.append(command.substr(at));
}

std::size_t end_of_password(TextView command, std::size_t marker) {
  return std::min(command.find_first_of(u"/ ", marker + kPassword.size()), command.size());
}

void move_password_to_the_end(std::u16string& command) {
  const std::size_t marker = command.find(kPassword);
  const std::size_t blank = command.find(u' ', marker);
  if (blank == kNowhere) return;
  const auto start = command.begin();
  std::rotate(start + marker, start + end_of_password(command, marker), start + blank);
}

}  // namespace

std::u16string zop_command_behind_route(TextView command, TextView route) {
  for (const TextView end : {u"/H/", u"/H", u"/"}) {
    if (!route.ends_with(end)) continue;
    route.remove_suffix(end.size());
    break;
  }
  return with_start(command, u"/H", std::u16string(route));
}

std::u16string zop_command_for_host(TextView command, TextView host, TextView address) {
  const std::size_t slash = host.rfind(u'/');
  const bool is_route = address.empty() ? host.starts_with(u'/') : slash != kNowhere;
  std::u16string start(is_route ? u"" : kHost);
  start.append(address.empty() ? host : host.substr(0, slash + 1)).append(address);
  return with_start(command, u"/S", start);
}

bool zop_has_gui_route() {
  const ZopThreadGlobals* const thread = zop_get_globals();
  return thread != nullptr && !is_unset(thread->gui_route);
}

void zop_apply_gui_route(std::u16string* command) {
  if (!zop_has_gui_route()) return move_password_to_the_end(*command);
  auto& kept = zop_get_globals()->gui_route;
  const TextView route = text_of(kept);
  if (route.starts_with(kHost)) {
    command->replace(0, command->find(u' '), route);
  } else if (const std::size_t marker = command->find(kPassword); marker != kNowhere) {
    command->replace(marker, end_of_password(*command, marker) - marker, route);
  }
  wipe_bytes(kept, sizeof kept);
}
