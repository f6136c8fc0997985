#include "network/own_address_check.h"

#include <iterator>

#include "network/network_calls.h"
#include "trace/error_record.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";
constexpr i32 kTimeout = 5000;  // ms to connect to this host itself

using network::HeldHandle;

i32 verify_failure(const VEM_UC* host) {
  NI_FAILURE(NIEMYHOST_VERIFY, u"NiIMyAdrVerify");
  ErrReplace(ERR_FLD_ERROR, NiTxt(NIEMYHOST_VERIFY), host);
  return NIEMYHOST_VERIFY;
}

// Connects to a listening handle of this process and accepts the connection.
i32 verify_connection(NiHdlRec* listener, const u32* address, u16 port, const VEM_UC* host) {
  HeldHandle client;
  i32 rc = NiIConnect(address, port, kTimeout, 1, &client.rec);
  if (rc != 0) {
    TRACE_ERROR(u"NiIMyAdrVerify: NiIConnect failed (rc=%d)", rc);
    return rc == NIECONN_REFUSED ? verify_failure(host) : rc;
  }
  rc = NiIAccept(listener, kTimeout);
  if (rc != 0) TRACE_ERROR(u"NiIMyAdrVerify: NiIAccept failed (rc=%d)", rc);
  return rc == NIETIMEOUT ? verify_failure(host) : rc;
}

}  // namespace

i32 NiIMyAdrVerify(const VEM_UC* host, u32* address, u8 connect) {
  VEM_UC own_name[64] = {};
  i32 rc = 0;
  if (host == nullptr) {
    rc = NiMyHostName(own_name, std::size(own_name));
    if (rc != 0) {
      TRACE_ERROR(u"NiIMyAdrVerify: NiIMyHostName failed (rc=%d)", rc);
      return rc;
    }
    host = own_name;
  }
  TRACE(2, u"--- verify own hostname '%s' -->\n", host);
  u32 found = 0;
  rc = NiHostToAddr(host, &found);
  if (rc != 0) {
    TRACE_ERROR(u"NiIMyAdrVerify: NiIHostToAddr failed (rc=%d)", rc);
    return rc;
  }
  if (connect == 1 && found == kLoopbackAddress) return verify_failure(host);

  u16 port = 0;
  NiHandle hdl = kNoHandle;
  rc = NiIListen(&port, &found, &hdl, nullptr);
  if (rc == NIEMYHOST_VERIFY) return verify_failure(host);
  if (rc != 0) return rc;
  const HeldHandle listener(NiHdlToRec(hdl));
  if (connect == 1) rc = verify_connection(listener.rec, &found, port, host);
  if (rc != 0) return rc;
  TRACE(2, u"<-- verify own hostname o.k. ---\n");
  if (address != nullptr) *address = found;
  return 0;
}

i32 NiMyAdrVerify(const VEM_UC* host, u32* address) { return NiIMyAdrVerify(host, address, 1); }
i32 NiMyAdrCheck(const VEM_UC* host, u32* address) { return NiIMyAdrVerify(host, address, 0); }
