// Error records as partners may send them: whatever arrives, reading, changing and passing it on
// stays inside the record.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>

#include "trace/error_record_exchange.h"

namespace {

void require(bool holds) {
  if (!holds) std::abort();
}

void use_record() {
  VEM_UC* record;
  u32 length;
  if (ErrGetAttr(&record, &length) != ERR_OK) return;
  require(length <= ERR_MAX_LENGTH);
  for (i32 position = 0; position < ERR_FIELDS; position++) {
    const std::u16string_view text = ErrGetFld(position);
    require(text.empty() || (text.data() >= record && text.data() + text.size() < record + length));
  }

  ErrGetInfoTxt();
  const bool is_sound = ErrIGet(u' ', {}) == ERR_OK;
  const int rc = ErrReplace(ERR_FLD_LOCATION, u"%s", u"behind the gateway");
  if (is_sound) require(rc == ERR_OK || rc == ERR_TOO_LARGE);
  if (rc == ERR_OK)
    require(ErrGetFld(ERR_FLD_LOCATION) == std::u16string_view(u"behind the gateway"));

  u8 area[3 * ERR_MAX_LENGTH];
  u32 written = 0;
  ErrCpIntToNet(area, &written, sizeof(area));
  require(written <= sizeof(area));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  DpTraceLevel = 0;
  const std::unique_ptr<u8[]> bytes(new u8[size]);  // of just this size, so that a sanitizer sees
  std::copy_n(data, size, bytes.get());             // every step too far
  ErrCpNetToInt(bytes.get(), static_cast<u32>(size));
  use_record();

  const std::size_t units = size / sizeof(VEM_UC);
  const std::unique_ptr<VEM_UC[]> record(new VEM_UC[units]);
  std::memcpy(record.get(), data, units * sizeof(VEM_UC));
  ErrCpTo(record.get(), static_cast<u32>(units));
  use_record();
  ErrClear();
  return 0;
}
