#include "api/system_functions.h"

#include "api/front_end_start.h"
#include "api/installed_functions.h"
#include "api/library_calls.h"
#include "api/program_start.h"
#include "api/service_hooks.h"
#include "api/transaction_control.h"
#include "api/transaction_ids.h"
#include "core/connection_ending.h"
#include "core/connection_errors.h"
#include "core/error_file.h"
#include "core/uuids.h"

namespace {

constexpr VEM_UC kConfirmText[] =
    u"calls function noted by ZopGetTransID() \n"
    u"INTERNAL USE: CONFIRMATION OF EXECUTED LUW\n\n"
    u"IMPORTING\n"
    u"  CALLID(64)\n";

constexpr LibraryFunction kStartGui = {kStartGuiFunction, ZopStartGui,
                                       u"starts DIRODI on FrontEnd system for working \n"
                                       u"with Function Module needed Input/Output on DIRODI \n\n"
                                       u"IMPORTING\n"
                                       u"  STGUICMD(255)\n"};

constexpr LibraryFunction kSystemFunctions[] = {
    {u"SYSTEM_CREATE_INSTANCE", zop_create_instance_handler,
     u"create remote object.\n"
     u"(only where some object adapter is available)\n\n"
     u"IMPORTING\n"
     u"    ROTID         LIKE VEM_UUID\n"
     u"      to be used to register object\n"
     u"    CLASS         TYPE W\n"
     u"      object name in URL format\n"
     u"      a typical format would be:\n"
     u"         y5com://hostname.domain/application.object.vers\n"
     u"      or\n"
     u"         y5com:/{12345678-1234-1234-1234-123456}\n"
     u"    INTERFACE     TYPE W\n"
     u"      interface id. format: {1234567-1234-...}\n"
     u"EXPORTING\n"
     u"   OBJECT         ZOPTYPE_IUNKNONW OR ANY OBJECT TYPE\n"
     u"      object cUeated\n"
     u"   SUBRC          TYPE I\n"
     u"      0 o.k., not 0 error\n"
     u"   MESSAGE        STRING\n"
     u"      error message if cUeation failed.\n"},
    {u"SYSTEM_INVOKE", zop_invoke_handler, u"test.\n\n"},
    {u"AZOP_DEST_CONFIRM", zop_dest_confirm_handler, kConfirmText},
    {u"API_CLEAR_TID", zop_dest_confirm_handler, kConfirmText},
    kStartGui,
    {u"API_CREATE_TID", zop_create_tid_handler,
     u"creates a transaction-ID for transactional ZOP \n"
     u"ONLY FOR tZOP BETWEEN EXTERNAL PROGRAMS \n\n"
     u"EXPORTING\n"
     u"  TID(24)\n"},
    {u"ZOP_SET_REG_SERVER_PROPERTY", set_reg_server_property_function,
     u"Set different properties for an registered server\n\n"
     u"IMPORTING\n"
     u"  EXCLUSIV(1): 'Y': Start exclusiv use of this reg. server\n"
     u"               'N': Stop  exclusiv use of this reg. server\n"
     u"               'E': Disconnect\n\n"},
    {u"ZOP_START_PROGRAM", zop_start_program_handler,
     u"allows to start programs without waiting for the program to end\n"
     u"Only available via explizit call of ZopAllowStartProgram\n\n"
     u"IMPORTING\n"
     u"  COMMAND        C(512)\n"
     u"    program name.\n\n"
     u"EXPORTING\n"
     u"  ERROR          C(255)\n"
     u"    Error text.\n\n"},
    {u"ZOP_TRUSTED_SYSTEM_SECURITY", zop_system_id_handler,
     u"For internal use only.\n"
     u"Get the fingerprint of a NT domain and its name.\n\n"
     u"IMPORTING\n"
     u"  ZOPSYSTEM_ID          C(256)\n"
     u"    Domain name\n"
     u"EXPORTING\n"
     u"  ZOPSECURITY_KEY       C(256)\n"
     u"    Fingerprint of the trusted NT domain\n"
     u"  ZOPSYSTEM_ID          C(256)\n"
     u"    Domain name\n"},
};

}  // namespace

std::span<const LibraryFunction> zop_system_functions() { return kSystemFunctions; }

ZOP_RC zop_install_start_gui() {
  return ZopInstallFunctionU(kStartGui.name, kStartGui.handler, kStartGui.documentation);
}

ZOP_RC zop_create_instance_handler(ZOP_HANDLE handle) {
  VEM_UC class_name[2048] = {};
  VEM_UC interface_name[256] = {};
  Uuid id = {};
  const ZOP_PARAMETER importing[] = {text_place(u"CLASS", class_name, ZOPTYPE_WSTRING),
                                     text_place(u"INTERFACE", interface_name, ZOPTYPE_WSTRING),
                                     ZOP_PARAM(u"ROTID", ZOPTYPE_BYTE, id),
                                     {}};
  if (const ZOP_RC rc = ZopGetDataU(handle, importing, nullptr)) return rc;

  VEM_UC message[513] = {};
  void* object = nullptr;
  u32 type = ZOPTYPE_IUNKNOWN;
  const bool created = zop_service_hooks.create_object(
                           handle, class_name, interface_name[0] != 0 ? interface_name : nullptr,
                           zop_uuid_is_null(&id) ? nullptr : &id, message, &object, &type) <= 0;
  i32 result = created ? 0 : 4;
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUBRC", ZOPTYPE_INT, result),
                                     created ? ZOP_PARAMETER ZOP_PARAM(u"OBJECT", type, object)
                                             : text_parameter(u"MESSAGE", text_of(message)),
                                     {}};
  return ZopSendDataU(handle, exporting, nullptr);
}

ZOP_RC zop_invoke_handler(ZOP_HANDLE handle) { return zop_service_hooks.invoke_method(handle); }

ZOP_RC set_reg_server_property_function(ZOP_HANDLE handle) {
  const HeldTurn turn(handle);
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) {
    zop_error_printf(handle, u"Handle %u for function %s is not referenced", handle,
                     u"set_reg_server_property_function");
    return ZOP_INVALID_HANDLE;
  }
  VEM_UC wish = u'N';
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"EXCLUSIV", ZOPTYPE_CHAR, wish), {}};
  if (const ZOP_RC rc = ZopGetDataU(handle, importing, nullptr)) return rc;
  if (wish == u'Y' || wish == u'N' || wish == u'E') connection->exclusive = wish == u'Y';
  if (wish == u'E') {
    connection->state.broken = true;
    SetErrorState(handle, ZOPIO_ERROR_CANCELLED, __LINE__);
  }
  return ZopSendDataU(handle, nullptr, nullptr);
}

ZOP_RC zop_system_id_handler(ZOP_HANDLE handle) {
  constexpr u32 kUnits = 256;
  VEM_UC domain[kUnits + 1] = {};
  const ZOP_PARAMETER importing[] = {text_place(u"ZOPSYSTEM_ID", domain), {}};
  if (const ZOP_RC rc = ZopGetDataU(handle, importing, nullptr)) return rc;
  set_text(domain, without_trailing_blanks(domain));

  VEM_UC key[kUnits + 1] = {};
  if (zop_service_hooks.domain_fingerprint(domain, kUnits, key, kUnits) != 0) {
    return ZopRaiseU(handle, u"DOMAIN_NOT_FOUND");
  }
  const ZOP_PARAMETER exporting[] = {
      text_parameter(u"ZOPSECURITY_KEY", key), text_parameter(u"ZOPSYSTEM_ID", domain), {}};
  return ZopSendDataU(handle, exporting, nullptr);
}
