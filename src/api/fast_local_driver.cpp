#include "api/fast_local_driver.h"

#include "api/failure_message.h"
#include "api/library_start_stop.h"
#include "base/shared_libraries.h"
#include "core/transport_drivers.h"
#include "text/utf8_strings_and_fields.h"

namespace {

constexpr VEM_UC kLibraryName[] = u"zidadoz.dll";

constinit struct {
  int handle = -1;
  i32 (*register_driver)(const FastDriverRegistration* registration) = nullptr;
  void (*unregister_driver)() = nullptr;
  bool registered = false;
} library GUARDED_BY(zop_fast_driver_lock);

template <class Function>
bool bind(const VEM_UC* name, Function*& entry) REQUIRES(zop_fast_driver_lock) {
  void* address = nullptr;
  if (const int code = DlLoadFunc(library.handle, name, 0, &address)) {
    return fail_with(u"cannot load function %s, %d", name, code);
  }
  entry = reinterpret_cast<Function*>(address);
  return true;
}

bool load() REQUIRES(zop_fast_driver_lock) {
  if (const int code = library.handle < 0 ? DlLoadLib(kLibraryName, &library.handle) : DL_OK) {
    return fail_with(u"cannot load %s, %d", kLibraryName, code);
  }
  return bind(u"ZopRegisterSharedMemory", library.register_driver) &&
         bind(u"ZopUnregisterSharedMemory", library.unregister_driver) &&
         (library.register_driver || fail_with(u"Pointer mismatch for fast zop\n"));
}

void set_error_text(const char* text) {
  VEM_UC message[129];
  u32 length;
  U16FromUtf8Str(message, std::size(message), &length, text ? text : "");
  zop_set_message(u"%s", message);
}

template <class... Operations>
u32 take_driver(u32 driver_id, Operations... operations_and_size) {
  return zopio_register_driver(driver_id, {operations_and_size...});
}

bool register_driver(const VEM_UC* profile) REQUIRES(zop_fast_driver_lock) {
  char profile_utf8[513];
  u32 length;
  if (const i32 code = Utf8FromU16Str(profile_utf8, sizeof profile_utf8, &length, profile)) {
    return fail_with(u"Could not convert %s to utf8 (%d)\n", profile, code);
  }
  const FastDriverRegistration registration = {
      .size = sizeof registration,
      .profile = profile_utf8,
      .register_driver = take_driver,
      .set_error_text = set_error_text,
      .report_event = ox_drvstate,
      .put_into_buffer = zop_drv_buffer_put,
      .is_traced = zop_drv_trace_on,
      .wait_timeout = zop_drv_wait_timeout,
  };
  const i32 result = library.register_driver(&registration);
  if (result == ZOP_OK) return true;
  if (result == ZOP_VERSION_MISMATCH)
    return fail_with(u"The version of fast zop driver is invalid\n");
  if (zop_get_message()[0] != 0) return false;  // the library has said why
  return fail_with(u"Could not register driver for shared memory layer\n");
}

}  // namespace

i32 zop_load_fast_driver(const VEM_UC* profile) {
  const platform::LockGuard guard(zop_fast_driver_lock);
  if (library.registered) return 0;
  zop_clear_message();
  library.registered = load() && register_driver(text_or_empty(profile).data());
  return library.registered ? 0 : 1;
}

void zop_unload_fast_driver() {
  const platform::LockGuard guard(zop_fast_driver_lock);
  if (library.handle < 0) return;
  if (library.unregister_driver) library.unregister_driver();
  zopio_register_driver(kTypeSharedMemory, {});  // its operations go with the library
  DlUnloadLib(&library.handle);
  library = {};
}
