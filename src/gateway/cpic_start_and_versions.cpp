#include "gateway/cpic_start_and_versions.h"

#include <atomic>

#include "base/release.h"
#include "base/threads.h"
#include "core/connection_errors.h"
#include "gateway/conversation_table.h"
#include "gateway/cpic_extras.h"
#include "gateway/cpic_setup.h"
#include "gateway/cpic_texts.h"
#include "gateway/network_text_fields.h"
#include "gateway/program_arguments.h"
#include "gateway/secure_layer_calls.h"
#include "gateway/side_info_file.h"
#include "host/process_utilities.h"
#include "network/network_handles.h"
#include "network/network_settings.h"
#include "text/formatted_text.h"

namespace {

constexpr u32 kInterfaceVersion = 3;
constexpr u32 kRelease = 6400;
constexpr u32 kBuild = 0;
constexpr u32 kPatch = 46;

struct LayerVersions {
  i32 trace;
  i32 network;
  i32 cpic;
  bool operator==(const LayerVersions&) const = default;
};
constexpr LayerVersions kExpectedVersions = {.trace = 2, .network = 37, .cpic = 3};

LayerVersions layer_versions() {
  return {DpGetLibVersion(), NiGetParam(NIP_VERSION), CpicGetVersion()};
}

constinit std::atomic<bool> started = false;

}  // namespace

i32 CpicDllProcessAttach(VEM_UC** argv) {
  if (started.exchange(true)) return 1;
  i32 count;
  if (argv == nullptr) argv = NTGetArgv(&count);
  ThrInitMT();
  if (argv != nullptr) VEM_CMACCP(argv);
  VEM_STINIT(argv, nullptr, nullptr, u' ');  // after a failure the first conversation tries again
  return CpicDllThreadAttach();
}

i32 CpicDllThreadAttach() { return NiThrInit() == 0; }

i32 CpicDllThreadDetach() {
  CpicThreadGlobFree(nullptr);
  CpicLogonBufFree(nullptr);
  NiThrExit(nullptr);
  ErrThrFree();
  return 1;
}

i32 CpicDllProcessDetach() {
  cpic::stop_secure_layer();
  CpicDllThreadDetach();
  NiExit();
  ErrKeyDelete();
  STIFreeGlobals();
  gateway::forget_side_info();
  gateway::free_text_buffers();
  CpicLogonKeyDelete();
  cpic::forget_arguments();
  NTFreeArgv();
  started = false;
  return 1;
}

uint32_t ZopGetVersionU() { return kInterfaceVersion; }

void ZopGetPatchLevelU(uint32_t* release, uint32_t* build, uint32_t* patch) {
  if (release != nullptr) *release = kRelease;
  if (build != nullptr) *build = kBuild;
  if (patch != nullptr) *patch = kPatch;
}

ZOP_RC ZopCheckVersionsOfUsedLibsU() {
  if (layer_versions() == kExpectedVersions) return ZOP_OK;
  zop_report_io_error(ZOPIO_ERROR_VERSION_MISMATCH, u"zopvers");
  return ZOP_VERSION_MISMATCH;
}

ZOP_RC ZopGetAllLibVersionsU(VEM_UC* text, int32_t room) {
  if (text == nullptr || room < 0) return ZOP_FAILURE;
  const LayerVersions versions = layer_versions();
  VEM_UC lines[400];
  snprintfTruncU16(
      lines, std::size(lines),
      u"\nThis ZOP library belongs to the VEM Y/5 Release *** %s,%u,%u %s *** MT-SL\n\n"
      u"Versions of VEM internal libraries:\n"
      u"  dptr:  %3d\n  ni  :  %3d\n  cpic:  %3d\n  zop :  %3d\n\n",
      kLibraryRelease, kBuild, kPatch, u"UNICODE ", versions.trace, versions.network, versions.cpic,
      kInterfaceVersion);
  store_text(text, static_cast<std::size_t>(room), text_of(lines), 0);
  return ZOP_OK;
}
