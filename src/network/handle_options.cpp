#include "network/handle_options.h"

#include <algorithm>
#include <iterator>

#include "network/socket_primitives.h"
#include "text/formatted_text.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";

// ---- Names -----------------------------------------------------------------------------------
struct NamedNumber {
  i32 number;
  const VEM_UC* name;
};

constexpr NamedNumber kLevels[] = {
    {SI_SOL_SOCKET, u"SOL_SOCKET"},
    {SI_IPPROTO_IP, u"IPPROTO_IP"},
    {41, u"IPPROTO_IPV6"},
    {SI_IPPROTO_TCP, u"SI_IPPROTO_TCP"},  // Callers rely on: this name alone has a prefix
};

}  // namespace

const VEM_UC* NiSockOptLevelName(i32 level) {
  const auto* const entry = std::ranges::find(kLevels, level, &NamedNumber::number);
  return entry != std::end(kLevels) ? entry->name : u"?";
}

const VEM_UC* NiSockOptName(i32 option) {
  const platform::SocketOption* const found = platform::find_socket_option(option);
  return found != nullptr ? found->name : u"?";
}

// ---- One option ------------------------------------------------------------------------------
namespace {

i32 report_failure(NiHandle hdl, const SI_SOCK& sock, SiFunction function, i32 si_code, i32 level,
                   i32 option, const VEM_UC* caller) {
  VEM_UC what[64];
  snprintfTruncU16(what, std::size(what), u"%s-%s", NiSockOptLevelName(level),
                   NiSockOptName(option));
  return NI_SOCKET_FAILURE(caller, function, hdl, sock, si_code, what);
}

}  // namespace

i32 NiIGetSockOpt(NiHandle hdl, i32 level, i32 option, void* first, void* second,
                  const VEM_UC* caller) {
  NiHdlRec* rec = network::valid_record(caller, hdl);
  if (rec == nullptr) return NIEINVAL;
  const i32 code = SiGetSockOpt(&rec->sock, level, option, first, second);
  return code == 0
             ? 0
             : report_failure(hdl, rec->sock, SI_FN_GET_SOCK_OPT, code, level, option, caller);
}

i32 NiISetSockOpt(NiHandle hdl, i32 level, i32 option, const void* first, const void* second,
                  const VEM_UC* caller) {
  NiHdlRec* rec = network::valid_record(caller, hdl);
  if (rec == nullptr) return NIEINVAL;
  const i32 code = SiSetSockOpt(&rec->sock, level, option, first, second);
  if (code != 0) {
    return report_failure(hdl, rec->sock, SI_FN_SET_SOCK_OPT, code, level, option, caller);
  }
  NI_TRACE(rec, u"%s: set option %s-%s of hdl %d / socket %d\n", caller, NiSockOptLevelName(level),
           NiSockOptName(option), hdl, rec->sock.socket);
  return 0;
}

// ---- Each option by name ---------------------------------------------------------------------
#define SOCKET_OPTION(Name, Value, level, option)                              \
  i32 NiGet##Name(NiHandle hdl, Value* value) {                                \
    if (value == nullptr) return NIEINVAL;                                     \
    return NiIGetSockOpt(hdl, level, option, value, nullptr, u"NiGet" #Name);  \
  }                                                                            \
  i32 NiSet##Name(NiHandle hdl, Value value) {                                 \
    return NiISetSockOpt(hdl, level, option, &value, nullptr, u"NiSet" #Name); \
  }

SOCKET_OPTION(SO_ReuseAddr, u8, SI_SOL_SOCKET, SI_SO_REUSEADDR)
SOCKET_OPTION(SO_KeepAlive, u8, SI_SOL_SOCKET, SI_SO_KEEPALIVE)
SOCKET_OPTION(SO_SndBuf, u32, SI_SOL_SOCKET, SI_SO_SNDBUF)
SOCKET_OPTION(SO_RcvBuf, u32, SI_SOL_SOCKET, SI_SO_RCVBUF)
SOCKET_OPTION(IP_MulticastIF, u32, SI_IPPROTO_IP, SI_IP_MULTICAST_IF)
SOCKET_OPTION(IP_MulticastTTL, u32, SI_IPPROTO_IP, SI_IP_MULTICAST_TTL)

i32 NiNoticeSilence(NiHandle hdl) {
  constexpr struct {
    i32 option;
    u32 value;
  } kPace[] = {{SI_TCP_KEEPIDLE, 5 * 60}, {SI_TCP_KEEPINTVL, 60}, {SI_TCP_KEEPCNT, 5}};
  for (const auto& [option, value] : kPace) {
    const i32 code =
        NiISetSockOpt(hdl, SI_IPPROTO_TCP, option, &value, nullptr, u"NiNoticeSilence");
    if (code != 0) return code;
  }
  return NiSetSO_KeepAlive(hdl, 1);
}

i32 NiGetSO_Linger(NiHandle hdl, u8* on, u32* seconds) {
  if (on == nullptr || seconds == nullptr) return NIEINVAL;
  return NiIGetSockOpt(hdl, SI_SOL_SOCKET, SI_SO_LINGER, on, seconds, u"NiGetSO_Linger");
}
i32 NiSetSO_Linger(NiHandle hdl, u8 on, u32 seconds) {
  return NiISetSockOpt(hdl, SI_SOL_SOCKET, SI_SO_LINGER, &on, &seconds, u"NiSetSO_Linger");
}

i32 NiGetTCP2_NoDelay(NiHandle hdl, i32 level, u8* on) {
  if (on == nullptr) return NIEINVAL;
  return NiIGetSockOpt(hdl, level, SI_TCP_NODELAY, on, nullptr, u"NiGetTCP2_NoDelay");
}
i32 NiSetTCP2_NoDelay(NiHandle hdl, i32 level, u8 on) {
  return NiISetSockOpt(hdl, level, SI_TCP_NODELAY, &on, nullptr, u"NiSetTCP2_NoDelay");
}
i32 NiGetTCP_NoDelay(NiHandle hdl, u8* on) { return NiGetTCP2_NoDelay(hdl, SI_IPPROTO_TCP, on); }
i32 NiSetTCP_NoDelay(NiHandle hdl, u8 on) { return NiSetTCP2_NoDelay(hdl, SI_IPPROTO_TCP, on); }
