#include "tables/platform_description.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <string_view>

#include "base/release.h"
#include "host/system_identification.h"
#include "platform/end_process.h"
#include "text/fields.h"
#include "text/formatted_text.h"
#include "text/system_names.h"

namespace {

VEM_UC codepage[5] = u"1100";

using Record = std::array<VEM_UC, kSystemInfoLength>;

void write_field(VEM_UC* record, SystemInfoField field, const VEM_UC* text) {
  strcpy_blankpadU16(record + field.offset, text, field.length);
}

Record new_record() {
  Record record;
  record.fill(u' ');
  write_field(record.data(), kInfoFormat, u"011");
  write_field(record.data(), kInfoRelease, kLibraryRelease);
  write_field(record.data(), kInfoPlatform, u"  562");
  write_field(record.data(), kInfoKernelRelease, kLibraryRelease);
  return record;
}

}  // namespace

VEM_UC* ox_GetSysFormat() {
  static Record record = new_record();
  return record.data();
}

void ox_cglobInit(u8 skip_environment) {
  ox_CheckFloatFormat();
  SystemIdentification system;
  NTUname(&system);

  VEM_UC* record = ox_GetSysFormat();
  // Callers rely on: the record keeps this code page, though the environment may name another.
  write_field(record, kInfoCodepage, codepage);
  write_field(record, kInfoByteOrder, kOwnByteOrder == 1 ? u"LIT" : u"BIG");
  write_field(record, kInfoFloatFormat, kOwnFloatFormat == 2 ? u"IBM" : u"IE3");
  write_field(record, kInfoHostShort, system.node_name);
  write_field(record, kInfoHost, system.node_name);
  write_field(record, kInfoSystemName, system.system_name);

  if (skip_environment == 0) ox_SetCodepage(environment_text(u"VEM_CODEPAGE"));
}

const VEM_UC* default_codepage() { return codepage; }

void ox_SetCodepage(const VEM_UC* text) {
  if (text == nullptr) return;
  std::fill_n(codepage, 4, u'\0');
  std::u16string_view(text).copy(codepage, 4);
}

void ox_CheckFloatFormat() {
  if (std::bit_cast<u64>(2.89875e-05) == 0x3EFE6545D4F666FA) return;
  fprintfU16(stderr, u" *\n * Wrong float format in vemtype\n *\n");
  platform::end_process("floating-point numbers have a foreign format", platform::Ending::kAbort);
}
