// Any text as a connect string, up to the options of its open.

#include <cstdlib>

#include "api/connect_options.h"
#include "platform/test_folder.h"
#include "tables/stream_files.h"
#include "text/utf8.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  [[maybe_unused]] static const bool started = [] {
    static const TestFolder folder;
    platform::set_environment("ZOP_LOGON_INI_PATH", folder.path.c_str());
    return platform::set_environment("ZOP_TRACE_DIR", folder.path.c_str());
  }();
  const std::u16string text = text_from_utf8({reinterpret_cast<const char*>(data), size});
  VEMIsHandle* stream;
  VEMIsCreate(&stream);
  const StreamFile log(stream);

  ZopConnectParams params;
  ZOP_ERROR_INFO_EX error = {};
  ZOP_OPTIONS options = {};
  ZopTrustedLogon trusted = {};
  ZOP_CONNOPT_CPIC cpic = {};
  ZOP_CONNOPT_CPIC_EXT external = {};
  ZOP_EXT_DATA extended = {};
  ZOP_CONNOPT_VERSION_3 version3 = {};
  if (zop_openex_parse(text.c_str(), &params, &error, log.get()) ||
      zop_openex_fill_logon(&params, &options, nullptr, &trusted, &error) ||
      zop_openex_check_dest(&params, &options, &error) ||
      zop_openex_fill_connopt(&params, &options, &cpic, &external, &extended, &version3, &error)) {
    return 0;
  }
  // What has passed names a destination, a client of three characters and a language of one.
  if (TextView(options.destination).empty() || TextView(options.client).size() != 3 ||
      TextView(options.language).size() != 1) {
    std::abort();
  }
  return 0;
}
