// Whatever a message server answers, to any question, the client stays within its memory and comes
// to an end. The first byte of the input chooses the question; with its top bit the login is not
// answered beforehand. Messages follow: two bytes of length, an error number and the body. With the
// error number kBare the body is the whole message.

#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "groups/administration_executor.h"
#include "groups/client_list.h"
#include "groups/client_operations.h"
#include "groups/counter_operations.h"
#include "groups/group_lists.h"
#include "groups/group_table.h"
#include "groups/logon_operations.h"
#include "groups/named_value_store.h"
#include "groups/secure_names.h"
#include "groups/server_choice.h"
#include "groups/server_operations.h"
#include "groups/server_settings.h"
#include "groups/server_statistics.h"
#include "platform/sockets.h"

namespace {

constexpr u8 kBare = 0x7F;
constexpr u8 kOwnLogin = 0x80;
constexpr i32 kWait = 2000;
constexpr VEM_UC kHost[] = u"127.0.0.1";

std::string framed(u8 error, std::string_view body) {
  std::string message;
  if (error != kBare) {
    message.assign(kMsHeadLength, '\0').replace(0, 11, "**MESSAGE**").replace(68, 10, "MSG_SERVER");
    message[12] = kMsVersion;
    message[13] = static_cast<char>(error);
  }
  const u32 length = NiHtonl(static_cast<u32>(message.append(body).size()));
  return std::string(reinterpret_cast<const char*>(&length), 4) + message;
}

platform::Lock script_lock;
std::string* script;  // never freed: the server outlives main

// Says all of the script at once to each client, and then that there is no more.
void serve(i32 listener) {
  for (;;) {
    platform::SocketAddress client;
    i32 socket = -1;
    if (platform::socket_accept(listener, &client, &socket) != 0) continue;
    i32 count = 0;
    {
      const platform::LockGuard guard(script_lock);
      platform::socket_send(socket, script->data(), static_cast<u32>(script->size()), nullptr, 0,
                            platform::SOCKET_NO_WAIT, &count);
    }
    platform::socket_shutdown(socket, 1);
    char unread[4096];
    while (platform::socket_receive(socket, unread, sizeof unread, 0, &count) == 0 && count > 0) {
    }
    platform::socket_close(socket);
  }
}

VEM_UC service[8];

bool start_server() {
  DpTrcHandle = std::fopen("/dev/null", "w");  // nonsense is dumped at any trace level
  script = new std::string;
  i32 listener = -1;
  platform::SocketAddress address = {.port = 0, .ipv4 = kLoopbackAddress};
  if (platform::socket_open(SI_AF_INET, SI_SOCK_STREAM, 0, &listener) != 0 ||
      platform::socket_bind(listener, address) != 0 || platform::socket_listen(listener, 64) != 0 ||
      platform::socket_name(listener, &address) != 0) {
    std::abort();
  }
  std::ranges::copy(std::to_string(NiNtohs(address.port)), service);
  std::thread(serve, listener).detach();
  return true;
}

// Each array has just the size that its operation may fill.
VEM_UC address[32], release[4], qap_name[257], name[41], id[40], value[100], small[5], other[5];
VEM_UC lines[kMsStatisticsTextUnits];
const VEM_UC *text, *second_text, *third_text;
const i32 kSmall = std::size(small);
i32 count, second_count, integers[10];
u16 port;

constexpr void (*kGroupQuestions[])() = {
    [] { LgGroup(kHost, service, u"PUBLIC", address, &port, release, nullptr, name); },
    [] { LgGroupQap(kHost, service, u"PUBLIC", address, &port, release, qap_name, nullptr, name); },
    [] {
      LgGroupQap(kHost, service, u"_A_N_Y_", address, &port, release, qap_name, nullptr, name);
    },
    [] { LgGroupToAdrQap(kHost, service, nullptr, u"PUBLIC", &text, &second_text, &third_text); },
    [] { LgGetInteger(kHost, service, u"PUBLIC", integers); },
    [] { LgGetShortText(kHost, service, u"PUBLIC", name); },
    [] {
      LgServerQapRec* servers;
      LgClassQapRec* groups;
      LgApplSrvInfoWithQap(kHost, service, &servers, &count, &groups, &second_count);
    },
};

constexpr void (*kQuestions[])() = {
    [] { MsClientList(nullptr, nullptr, kWait, false); },
    [] { MsGetLogon3(u"A", nullptr, &port, small, kSmall, other, kSmall, true, kWait); },
    [] { MsGetVirtHostSnd(u"A", 1, 2, small, kSmall, nullptr, &port, true, kWait); },
    [] { MsGetAltIpadrSnd(u"A", nullptr, true, kWait); },
    [] { MsGetSecurityKeyByNameSnd(u"A", &text, true, kWait); },
    [] { MsGetSecurityKeyByIpAdrSnd(1, 1, &text, true, kWait); },
    [] { MsIGetNameByIpAdrSnd(1, 1, &text, true, kWait); },
    [] { MsGetTextFromClientSnd(u"A", &text, &count, true, kWait); },
    [] { MsGetTextFromClient2(u"A", &text, &count, true, kWait); },
    [] { MsIGetProfileValueSnd(u"A", small, &kSmall, true, kWait); },
    [] { MsGetNiTrace(u"A", &port, true, kWait); },
    [] { MsGetCounterSnd(id, &count, &second_count, true, kWait); },
    [] { MsDumpSnd(nullptr, 0, 1, &text, &count, true, kWait); },
    [] { MsGetProfileValue(u"A", value); },
    [] { MsGetTimeInfo(value, nullptr, name, &count); },
    [] {
      const MsCounterEntry* entries;
      if (MsLstCounterSnd(nullptr, &count, &entries, true, kWait) != 0) return;
      if (count < 0 || count * i64{sizeof *entries} > kMsMostMessage) std::abort();
    },
    [] { MsLstOpenRequestsSnd(&count, nullptr, true, kWait); },
    [] {
      const u8* statistics;
      if (MsGetStatistikSnd(&statistics, true, kWait) == 0)
        MsOpPrintStatistic(statistics, lines, nullptr);
    },
    [] {
      const u8* block;
      if (MsReceive(&block, &count, nullptr, nullptr, id, kWait) != 0) return;
      LgClassRec* groups;
      LgClListBuf(&groups, &second_count, block, count);
      MsOpDumpInfo(static_cast<std::FILE*>(DpTrcHandle.load()), block, count);
      std::vector<u8> request(block, block + count);
      u8* answer;
      AdDefOpcode(AD_KWB_STRG, AdXStrg);
      AdExecBlk(request.data(), count, &answer, &second_count);
    },
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  [[maybe_unused]] static const bool is_started = start_server();
  if (size == 0) return 0;
  std::string answers = bytes[0] & kOwnLogin ? "" : framed(0, "");
  for (std::string_view rest(reinterpret_cast<const char*>(bytes) + 1, size - 1);
       rest.size() >= 3;) {
    const std::string_view body = rest.substr(3, u8(rest[0]) << 8 | u8(rest[1]));
    answers += framed(rest[2], body);
    rest.remove_prefix(3 + body.size());
  }
  {
    const platform::LockGuard guard(script_lock);
    script->swap(answers);
  }

  const std::size_t question =
      (bytes[0] & ~kOwnLogin) % (std::size(kGroupQuestions) + std::size(kQuestions));
  if (question < std::size(kGroupQuestions)) {
    LgGroupReread();
    kGroupQuestions[question]();
    if (MsIsAttached()) std::abort();
  } else if (MsAttach(u"-", u"-", 0, kHost, service) == 0) {
    kQuestions[question - std::size(kGroupQuestions)]();
    MsDetach();
  }
  return 0;
}
