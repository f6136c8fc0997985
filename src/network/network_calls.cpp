#include "network/network_calls.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "network/address_texts.h"
#include "network/close_and_shutdown.h"
#include "network/datagrams.h"
#include "network/name_lookup_cache.h"
#include "network/own_addresses.h"
#include "network/wait_for_sockets.h"
#include "platform/platform.h"
#include "trace/error_record.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nixx";
constexpr VEM_UC kNoText[] = u"*** ERROR ***";
constexpr VEM_UC kForCallers[] =
    u"internal error\n(this retcode should be handled by caller of NI-layer)";
constexpr std::size_t kHostUnits = 64;  // of a name with its terminator
constexpr std::size_t kServiceUnits = 32;

struct CodeTexts {
  i32 code;
  const VEM_UC* name;
  const VEM_UC* text;
};
#define CODE(name, text) \
  { name, u"" #name, text }
// Callers rely on: the texts as they are spelt ("occured", "administator"); they reach partners.
constexpr CodeTexts kCodes[] = {
    {0, u"VEM_O_K", nullptr},
    CODE(NIEINTERN, u"internal error"),
    CODE(NIEHOST_UNKNOWN, u"hostname '%s' unknown"),
    CODE(NIESERV_UNKNOWN, u"service '%s' unknown"),
    CODE(NIESERV_USED, u"service '%s' in use"),
    CODE(NIETIMEOUT, u"timeout occured"),
    CODE(NIECONN_BROKEN, u"connection to partner broken"),
    CODE(NIETOO_SMALL, kForCallers),
    CODE(NIEINVAL, kForCallers),
    CODE(NIEWAKEUP, kForCallers),
    CODE(NIECONN_REFUSED, u"partner not reached (host %s, service %s)"),
    CODE(NIEPING, kForCallers),
    CODE(NIECONN_PENDING, u"timeout while pending for route completion"),
    CODE(NIEVERSION, u"invalid client version"),
    CODE(NIEMYHOSTNAME, u"cannot read own hostname"),
    CODE(NIENOFREEPORT, u"no free connect port found within range"),
    CODE(NIEMYHOST_VERIFY, u"verify own hostname (%s) failed"),
    CODE(NIEQAP_FAILURE, u"QAP processing failed:\n%s"),
    CODE(NIEOPCODE, u"Opcode received"),
    CODE(NIEQUE_FULL, u"Queue overflow"),
    CODE(NIETOO_BIG, u"Network packet too big"),
    CODE(NIEACCEPT, u"Accepted handle pending"),
    CODE(NIEPASSED, u"Handle passed to other process"),
    CODE(NIEROUT_HOST_UNKNOWN, u"hostname '%s' unknown"),
    CODE(NIEROUT_SERV_UNKNOWN, u"service '%s' unknown"),
    CODE(NIEROUT_CONN_REFUSED, u"partner not reached (host %s, service %s)"),
    CODE(NIEROUT_INTERN, u"internal error"),
    CODE(NIEROUT_PERM_DENIED, u"%s: route permission denied (%s to %s, %s)"),
    CODE(NIEROUT_CONN_BROKEN, u"connection to %s, %s broken"),
    CODE(NIEROUT_VERSION, u"invalid client version"),
    CODE(NIEROUT_CANCELED, u"route canceled by administator"),
    CODE(NIEROUT_SHUTDOWN, u"router shutdown"),
    CODE(NIEROUT_INFO_DENIED, u"info access denied (%s to %s, %s)"),
    CODE(NIEROUT_OVERFLOW, u"maximum number of clients reached"),
    {NIEROUT_TALKMODE, nullptr, u"talkmode Native2 not allowed"},
    CODE(NIEROUT_NOCLIENT, u"invalid client requested"),
    CODE(NIEROUT_QAP_FAILURE, u"QAP processing failed:\n%s"),
};
#undef CODE

const VEM_UC* text_of(i32 code, const VEM_UC* CodeTexts::*column) {
  const auto* const found = std::ranges::find(kCodes, code, &CodeTexts::code);
  if (found != std::end(kCodes) && found->*column != nullptr) return found->*column;
  TRACE(1, u"NiTxt: unknown error %d\n", code);
  return kNoText;
}

bool fits(const VEM_UC* name, std::size_t units) {
  return std::u16string_view(name).size() < units;
}

i32 wait_for(const VEM_UC* caller, NiHandle hdl, u32 what, i32 timeout, bool through_buffers) {
  const network::HandleInUse use(caller, hdl);
  NiHdlRec* const rec = use.rec;
  if (rec == nullptr) return NIEINVAL;
  const bool is_listening = rec->state == NI_LISTEN;
  if (is_listening && what == SI_PEEK_WRITE) {
    TRACE_ERROR(u"%s: invalid call for hdl %d", caller, hdl);
    return NIETIMEOUT;
  }
  if (through_buffers && rec->buf_ops != nullptr) {
    return rec->buf_ops->check(rec->buf_ext, timeout, nullptr, static_cast<i32>(what));
  }
  if (what == SI_PEEK_READ && network::holds_input(*rec, !through_buffers)) return 0;
  return is_listening ? NiIPeekListen(rec, timeout) : NiIPeek(hdl, &rec->sock, what, timeout);
}

}  // namespace

// ---- Codes -----------------------------------------------------------------------------------

const VEM_UC* NiErrName(i32 code) { return text_of(code, &CodeTexts::name); }
const VEM_UC* NiTxt(i32 code) { return text_of(code, &CodeTexts::text); }

// ---- Waiting ---------------------------------------------------------------------------------

i32 NiPeek(NiHandle hdl, i32 timeout) {
  return wait_for(u"NiPeek", hdl, SI_PEEK_READ, timeout, true);
}
i32 NiWriteOK(NiHandle hdl, i32 timeout) {
  return wait_for(u"NiWriteOK", hdl, SI_PEEK_WRITE, timeout, true);
}
i32 NiRawPeek(NiHandle hdl, i32 timeout) {
  return wait_for(u"NiRawPeek", hdl, SI_PEEK_READ, timeout, false);
}
i32 NiRawWriteOK(NiHandle hdl, i32 timeout) {
  return wait_for(u"NiRawWriteOK", hdl, SI_PEEK_WRITE, timeout, false);
}

void NiWait(i32 milliseconds) {
  TRACE(2, u"NiWait: sleep (%d msecs) ...\n", milliseconds);
  const i32 rc = NiISelect(nullptr, nullptr, nullptr, milliseconds);
  if (rc != NIETIMEOUT) TRACE(2, u"NiWait: NiISelect (rc=%d)\n", rc);
}

i32 NiGetRawSocket(NiHandle hdl, i32* socket) {
  *socket = -1;
  const network::HandleInUse use(u"NiGetRawSocket", hdl);
  NiHdlRec* rec = use.rec;
  if (rec == nullptr) return NIEINVAL;
  if (rec->sock.socket == -1) {
    TRACE_ERROR(u"NiIGetRawSocket: hdl %d or socket %d invalid", hdl, rec->sock.socket);
    return NI_FAILURE(NIEINVAL, u"NiIGetRawSocket: hdl or socket invalid");
  }
  if (rec->state == NI_CONN_WAIT) {
    if (const i32 rc = NiIConnect(nullptr, 0, NI_BLOCK, 0, &rec); rc != 0) return rc;
  }
  *socket = rec->sock.socket;
  return 0;
}

i64 NiUnsent(NiHandle hdl) {
  const network::HandleInUse use(u"NiUnsent", hdl);
  i32 bytes = 0;
  if (use.rec != nullptr) platform::socket_unsent(use.rec->sock.socket, &bytes);
  return bytes;
}

// ---- Hosts and services ----------------------------------------------------------------------

i32 NiIHostToAddr(const VEM_UC* host, u32* address) {
  const i32 rc = network::ensure_started();
  return rc != 0 ? rc : NiHsiGetHostAddr(host, address, NI_LOOKUP);
}

i32 NiIAddrToHostName(const u32* address, VEM_UC* buffer, i32 length, u8 fully_qualified) {
  const i32 rc = network::ensure_started();
  return rc != 0 ? rc
                 : NiHsiGetHostName(address, buffer, static_cast<u32>(length), fully_qualified != 0,
                                    NI_LOOKUP);
}

i32 NiIServToNo(const VEM_UC* service, u16* port) {
  const i32 rc = network::ensure_started();
  return rc != 0 ? rc : NiHsiGetServNo(service, port, NI_LOOKUP);
}

i32 NiINoToServName(u16 port, VEM_UC* buffer, i32 length) {
  const i32 rc = network::ensure_started();
  return rc != 0 ? rc : NiHsiGetServName(port, buffer, static_cast<u32>(length), NI_LOOKUP);
}

i32 NiMyHostName(VEM_UC* buffer, i32 length) {
  if (buffer == nullptr || length < 0) return NIEINVAL;
  i32 rc = network::ensure_started();
  if (rc == 0) rc = NILOCALHOST::getMyHostName(buffer, static_cast<u32>(length));
  if (rc == 0) TRACE(2, u"NiMyHostName: hostname = '%s'\n", buffer);
  return rc;
}

i32 NiMyHostAddr(u32* address) {
  const i32 rc = network::ensure_started();
  if (rc == 0) *address = NILOCALHOST::getMyAddress();
  return rc;
}

i32 NiHostToAddr(const VEM_UC* host, u32* address) {
  if (address == nullptr || (host != nullptr && !fits(host, kHostUnits))) return NIEINVAL;
  return NiIHostToAddr(host, address);
}

const VEM_UC* NiAddrToHost(const u32* address) { return NiIAddrToHost(address, 0, 0); }

i32 NiAddrToHostBuf(const u32* address, VEM_UC* buffer, i32 length) {
  if (buffer == nullptr || length < 0) return NIEINVAL;
  return NiIAddrToHostName(address, buffer, length, 0);
}

i32 NiAddrToFqHostBuf(const u32* address, VEM_UC* buffer, i32 length) {
  if (buffer == nullptr || length < 0) return NIEINVAL;
  return NiIAddrToHostName(address, buffer, length, 1);
}

i32 NiServToNo(const VEM_UC* service, u16* port) {
  if (service == nullptr || port == nullptr || !fits(service, kServiceUnits)) return NIEINVAL;
  *port = 0;
  u16 number = 0;
  const i32 rc = NiIServToNo(service, &number);
  if (rc == 0) *port = NiNtohs(number);
  return rc;
}

const VEM_UC* NiNoToServ(u16 port) { return NiINoToServ(NiHtons(port), 0); }

i32 NiNoToServBuf(u16 port, VEM_UC* buffer, i32 length) {
  if (buffer == nullptr || length < 0) return NIEINVAL;
  return NiINoToServName(NiHtons(port), buffer, length);
}

bool NiAddrIsLocal(const u32* address) {
  return address != nullptr && network::ensure_started() == 0 &&
         NILOCALHOST::localCheck(*address, false);
}

i32 NiHSBufInit(const u8* option, u32 index_size, u32 host_life, u32 host_address_retry,
                u32 host_name_retry, u32 service_life, u32 service_number_retry,
                u32 service_name_retry) {
  const u32 kind = option == nullptr ? 0 : *option == 1 ? 1 : 2;
  const i32 rc = NiHslInit(kind, index_size, host_life, host_address_retry, host_name_retry,
                           service_life, service_number_retry, service_name_retry);
  if (rc != 0) TRACE(2, u"NiHSBufInit: HS Buffer init failed (%d)\n", rc);
  return rc;
}

i32 NiHsBufDump(VEM_UC* buffer, i32 length, u8* complete) {
  if (buffer == nullptr || complete == nullptr || length < 0) return NIEINVAL;
  u32 units = static_cast<u32>(length);
  const i32 rc = NiHslDump(buffer, &units);
  *complete = rc != NIETOO_SMALL;
  return rc == NIETOO_SMALL ? 0 : rc;
}

// ---- Datagrams -------------------------------------------------------------------------------

i32 NiDgBind(const VEM_UC* service, u16* port) {
  u16 number = NiHtons(*port);
  if (service != nullptr) {
    if (!fits(service, kServiceUnits)) return NIEINVAL;
    if (const i32 rc = NiIServToNo(service, &number); rc != 0) return rc;
  }
  const i32 rc = NiIDgBind(&number);
  if (rc == 0) *port = NiNtohs(number);
  return rc;
}

i32 NiDgReceive(u8** data, i32* length, i32 timeout) {
  u32 received = 0;
  const i32 rc = NiIDgReceive(data, &received, timeout);
  *length = static_cast<i32>(received);
  return rc;
}

i32 NiDgSend(const void* data, i32 length, const VEM_UC* host, const VEM_UC* service, u16 port) {
  u32 address = 0;
  const i32 rc = NiHostToAddr(host, &address);
  return rc != 0 ? rc : NiDg2Send(data, length, &address, service, port);
}

i32 NiDg2Send(const void* data, i32 length, const u32* address, const VEM_UC* service, u16 port) {
  if (service != nullptr) {
    if (const i32 rc = NiServToNo(service, &port); rc != 0) return rc;
  }
  return NiIDgSend(data, length, address, NiHtons(port));
}

// ---- Small things ----------------------------------------------------------------------------

void NiGetRelease(VEM_UC* buffer, i32 length) { ErrGetRelease(buffer, length); }

void NiTrcByteOrder() {
  constexpr bool kLittle = std::endian::native == std::endian::little;
  TRACE(2, u"CPU byte order: %s\n",
        kLittle ? u"little endian, reverse network, low val .. high val"
                : u"big endian, network, high val..low val");
}

void NiIMakeSockAddr(platform::SocketAddress* first, platform::SocketAddress* second, u32 address,
                     u16 port) {
  if (first != nullptr) *first = {.port = port, .ipv4 = address};
  if (second != nullptr) *second = {.family = 0};
}
