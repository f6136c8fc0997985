#include "core/gateway_services.h"

#include <algorithm>
#include <iterator>

#include "text/character_classes.h"
#include "text/formatted_text.h"

GatewayServiceName::GatewayServiceName(i32 system_number, bool is_protected) {
  snprintfTruncU16(text, std::size(text), u"vemgw%02d%s", system_number, is_protected ? u"s" : u"");
}

GatewayServiceName::GatewayServiceName(TextView system_number, bool is_protected) {
  snprintfTruncU16(text, std::size(text), u"vemgw%s%.*s%s", system_number.size() == 1 ? u"0" : u"",
                   static_cast<int>(system_number.size()), system_number.data(),
                   is_protected ? u"s" : u"");
}

void turn_service_into_port(VEM_UC* service) {
  constexpr TextView kName = u"vemgw";
  if (!TextView(service).starts_with(kName)) return;
  const TextView rest = service + kName.size();
  if (rest.size() < 2 || !isdigitU16(rest[0]) || !isdigitU16(rest[1])) return;
  const bool is_secure = rest.substr(2) == u"s";
  if (rest.size() > 2 && !is_secure) return;
  const VEM_UC port[] = {is_secure ? u'4' : u'3', is_secure ? u'8' : u'3', rest[0], rest[1], 0};
  std::ranges::copy(port, service);
}
