#include "call/partner_fault.h"

#include "core/error_file.h"
#include "core/thread_block.h"

GetCode partner_fault(ZOP_HANDLE handle, const VEM_UC* error_id,
                      std::initializer_list<tables::ErrorParameter> parameters, GetCode code) {
  zop_set_message_quiet(u"%s", error_id);
  for (const tables::ErrorParameter& parameter : parameters) {
    if (parameter.text != nullptr) {
      zop_append_message(u" %s", parameter.text);
    } else if (parameter.is_signed) {
      zop_append_message(u" %I64d", static_cast<i64>(parameter.number));
    } else {
      zop_append_message(u" %I64u", parameter.number);
    }
  }
  zop_error_printf(handle, u"ZOP ERROR> [%u] cannot take the partner's data: %s\n", handle,
                   zop_get_message());
  return code;
}
