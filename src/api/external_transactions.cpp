// Drives a system's own transaction through four of its functions (ZopTxStartU and the rest).

#include "api/library_calls.h"
#include "core/call_trace.h"
#include "core/connection_lifecycle.h"
#include "text/formatted_text.h"
#include "zop/transactions.h"

namespace {

constexpr u32 kLongestExternalId = 32;

struct Step {
  const VEM_UC* api_name;
  const VEM_UC* function;
  bool starts;  // it receives the system's id, which the others send
  bool ends;
};
constexpr Step kStart = {u"ZopTxStart", u"TH_TX_TRANS_ID", true, false};
constexpr Step kPrepare = {u"ZopTxPrepareToCommit", u"TH_TX_PREPARE", false, false};
constexpr Step kCommit = {u"ZopTxCommit", u"TH_TX_COMMIT", false, true};
constexpr Step kAbort = {u"ZopTxAbort", u"TH_TX_ABORT", false, true};

struct Ids {
  const VEM_UC* external;
  u32 external_units;
  const VEM_UC* systems;
};

ZOP_RC check_partner(ZOP_HANDLE handle, ZOP_ERROR_INFO_EX* error) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (!connection) return zop_fail_with(ZOP_FAILURE, error, ZOP_ERROR_PROGRAM, kNoSuchConnection);
  if (zop_partner_can_reset(*connection)) return ZOP_OK;
  return zop_fail_with(ZOP_FAILURE, error, ZOP_ERROR_SYSTEM_FAILURE,
                       u"Your ZOP Partner must be Y/5 and from 4.0A onwards");
}

ZOP_RC check_ids(const Ids& ids, ZOP_ERROR_INFO_EX* error) {
  if (ids.external_units > kLongestExternalId) {
    return zop_fail_with(ZOP_FAILURE, error, ZOP_ERROR_PROGRAM,
                         u"Length of External Transaction ID too long, Max. 32 CHAR");
  }
  if (ids.systems != nullptr && (ids.external != nullptr || ids.external_units == 0)) return ZOP_OK;
  return zop_fail_with(ZOP_INVALID_PARAMETER, error, ZOP_ERROR_PROGRAM, u"Transaction ID is NULL");
}

ZOP_RC call(const Step& step, ZOP_HANDLE handle, const Ids& ids) {
  VEM_UC length[5];  // the parameter is one of characters, and only digits survive a conversion
  sprintfU16(length, u"%04u", ids.external_units);
  const ZOP_PARAMETER systems_id[] = {text_parameter(u"TRANS_ID", {ids.systems, ZOP_TX_ID_UNITS}),
                                      {}};
  ZOP_PARAMETER both[4] = {systems_id[0]};
  if (ids.external_units != 0) {
    both[1] = text_parameter(u"EXT_TRANS_ID", {ids.external, ids.external_units});
    both[2] = text_parameter(u"EXT_TRANS_ID_LEN", length);
  }
  return step.starts ? zop_call_partner(handle, step.function, both + 1, systems_id)
                     : zop_call_partner(handle, step.function, both);
}

ZOP_RC check_and_call(const Step& step, ZOP_HANDLE handle, const Ids& ids,
                      ZOP_ERROR_INFO_EX* error) {
  if (const ZOP_RC rc = check_partner(handle, error)) {
    ZOP_TRACE(handle, u" %s: [%u] partner check failed\n", step.api_name, handle);
    return rc;
  }
  if (const ZOP_RC rc = check_ids(ids, error)) {
    ZOP_TRACE(handle, u" %s: [%u] TID check failed\n", step.api_name, handle);
    return rc;
  }
  if (error != nullptr) *error = {};
  zop_clear_message();  // that of an earlier refusal would be told in place of an exception
  if (const ZOP_RC rc = call(step, handle, ids)) return zop_fail_with_last_error(rc, error);
  if (const ZOP_RC rc = step.ends ? ox_zopreset_send_h(handle) : ZOP_OK) {
    ZOP_TRACE(handle, u" %s: [%u] ZopCleanUp failed\n", step.api_name, handle);
    return zop_fail_with_last_error(rc, error);
  }
  return ZOP_OK;
}

ZOP_RC take(const Step& step, ZOP_HANDLE handle, const Ids& ids, ZOP_ERROR_INFO_EX* error) {
  const CurrentConnection current(handle);
  const bool traced = zop_is_trace_on(handle);
  if (traced) zop_trace_printf(u"\n>>> %s [%u]...\n", step.api_name, handle);
  const ZOP_RC rc = check_and_call(step, handle, ids, error);
  return zop_trace_return(handle, step.api_name, rc, nullptr, traced);
}

}  // namespace

ZOP_RC ZopTxStartU(ZOP_HANDLE connection, const VEM_UC* external_id, uint32_t external_id_units,
                   VEM_UC transaction_id[ZOP_TX_ID_UNITS], ZOP_ERROR_INFO_EX* error) {
  return take(kStart, connection, {external_id, external_id_units, transaction_id}, error);
}

ZOP_RC ZopTxPrepareToCommitU(ZOP_HANDLE connection, const VEM_UC* external_id,
                             uint32_t external_id_units,
                             const VEM_UC transaction_id[ZOP_TX_ID_UNITS],
                             ZOP_ERROR_INFO_EX* error) {
  return take(kPrepare, connection, {external_id, external_id_units, transaction_id}, error);
}

ZOP_RC ZopTxCommitU(ZOP_HANDLE connection, const VEM_UC* external_id, uint32_t external_id_units,
                    const VEM_UC transaction_id[ZOP_TX_ID_UNITS], ZOP_ERROR_INFO_EX* error) {
  return take(kCommit, connection, {external_id, external_id_units, transaction_id}, error);
}

ZOP_RC ZopTxAbortU(ZOP_HANDLE connection, const VEM_UC* external_id, uint32_t external_id_units,
                   const VEM_UC transaction_id[ZOP_TX_ID_UNITS], ZOP_ERROR_INFO_EX* error) {
  return take(kAbort, connection, {external_id, external_id_units, transaction_id}, error);
}
