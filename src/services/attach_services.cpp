// The services take their places in the rooms below when the library starts.
#include "api/service_hooks.h"
#include "call/call_hooks.h"
#include "core/hooks.h"
#include "core/receive_handlers.h"
#include "services/com/com_trace.h"
#include "services/front_end/front_end_process.h"
#include "services/logon/logon_entries.h"
#include "services/logon/single_logon.h"
#include "services/remote_objects/object_drivers.h"
#include "services/remote_objects/object_references.h"
#include "services/remote_objects/remote_instances.h"
#include "services/remote_objects/served_methods.h"
#include "services/statistics/statistics_records.h"
#include "zop/logon.h"

namespace {

void attach_remote_objects() {
  zop_hooks.release_objects = zop_release_objects;
  zop_receive_handlers.release_object = [](ZOP_HANDLE handle, const Uuid& id) {
    RemObjReleaseObjectU(handle, id.data());
  };
  zop_call_hooks.register_object = zop_oput;
  zop_call_hooks.find_object = zop_oget;
  zop_call_hooks.store_object = remObjDrvConvert;
  zop_service_hooks.create_object = remObjCreateInstance;
  zop_service_hooks.invoke_method = remObjInvoke;
}

void attach_logon() {
  zop_service_hooks.read_logon_entry = zop_logon_ini_to_options;
  zop_service_hooks.put_single_login = zop_trust_single_login;
  zop_service_hooks.domain_fingerprint = ZopGetDomainFingerprintHexU;
}

}  // namespace

void zop_attach_services() {
  zop_hooks.call_started = [](ZOP_HANDLE handle) { zop_sta_set_start_time(handle); };
  zop_hooks.message_written = zop_sta_write_call_record;
  zop_service_hooks.start_front_end = zop_gui_start_process;

  attach_remote_objects();
  attach_logon();
}

void zop_detach_services() { zop_ado_trace_close(); }
