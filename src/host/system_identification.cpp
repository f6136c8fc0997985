#include "host/system_identification.h"

#include <new>
#include <string>

#include "platform/platform.h"
#include "text/formatted_text.h"
#include "text/system_names.h"

int NTUname(SystemIdentification* identification) try {
  constexpr std::size_t kSize = 64;
  *identification = {u"Windows NT", u"unknown"};
  snprintfTruncU16(identification->release, kSize, u"%d.%d", platform::kWindowsMajor,
                   platform::kWindowsMinor);
  snprintfTruncU16(identification->version, kSize, u"%s ",
                   text_from_system(platform::system_build()).c_str());

  const u32 processors = platform::processor_count();
  const platform::ProcessorVersion version = platform::processor_version();
  VEM_UC* machine = identification->machine;
  const int used = processors > 1 ? snprintfU16(machine, kSize, u"%ux ", processors) : 0;
  snprintfTruncU16(machine + used, kSize - used, u"AMD64 Level %d (Mod %d Step %d)", version.family,
                   version.model, version.stepping);

  std::string node;
  if (platform::own_host_name(&node)) {
    snprintfTruncU16(identification->node_name, kSize, u"%s", text_from_system(node).c_str());
  }
  return 0;
} catch (const std::bad_alloc&) {
  return 0;  // with what is known so far
}
