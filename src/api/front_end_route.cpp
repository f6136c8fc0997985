#include "api/front_end_route.h"

#include "core/thread_block.h"

namespace {

constexpr std::size_t kLongestPart = 100;  // the host, and the password

}  // namespace

void zop_set_gui_route(TextView route) {
  if (ZopThreadGlobals* thread = zop_get_globals()) set_text(thread->gui_route, route);
}

void zop_split_route_password(VEM_UC* host) {
  const std::size_t blank = TextView(host).find(u' ');
  if (blank == 0 || blank >= kLongestPart || !zop_get_globals()) return;
  VEM_UC* const behind = host + blank + 1;
  const TextView password = up_to_blank(behind).substr(0, kLongestPart);
  if (!password.starts_with(u"/P/")) return;
  zop_set_gui_route(password);
  std::fill_n(behind, password.size(), u' ');
}
