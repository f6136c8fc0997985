#include "gateway/cpic_extras.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "base/release.h"
#include "gateway/cpic_failures.h"
#include "gateway/network_text_fields.h"
#include "text/ascii_and_ebcdic.h"
#include "text/fields.h"
#include "text/text_case.h"

using cpic::answer;

namespace {

constexpr u8 kEbcdicBlank = 0x40;

constinit thread_local u8 own_logon_record[kLogonRecordLength] = {};

template <CpicError kError, class... A>
u32 refuse(const VEM_UC* call, u32* rc, A... arguments) {
  constexpr cpic::ErrorRow row = cpic::error_row(kError);
  static_assert(cpic::serve_texts<A...>(row));
  unchecked::ErrSetSys(u"CPIC with Unicode", CpicGetVersion(), u"cpicts", __LINE__, 0, row.text,
                       kError, row.detail, call, 0, arguments...);
  ErrTrace(DpTrcHandle);
  return answer(rc, CM_PRODUCT_SPECIFIC_ERROR);
}

struct LogonField {
  u32 offset;
  u32 width;
  const VEM_UC* text;
};

void put_field(const LogonField& field, u8* record) {
  if (field.text == nullptr) return;
  VEM_UC text[kLogonRecordLength];
  const std::size_t length = std::u16string_view(field.text).copy(text, field.width);
  rscpc4_u16_to_bytes(record + field.offset, strnuprU16(text, length), static_cast<i32>(length));
}

}  // namespace

u32 VEM_ICMGERR(VEM_UC language, ErrOut component, ErrOut version, ErrOut module, ErrOut line,
                ErrOut error, u32* rc, ErrOut detail, ErrOut system_call, ErrOut error_number,
                ErrOut location, ErrOut time, ErrOut release, ErrOut errno_text, ErrOut counter) {
  if (VEM_ICMGERR_RC(rc) != CM_OK) return CM_PRODUCT_SPECIFIC_ERROR;
  ErrGetLang(language, component, version, module, line, error, nullptr, detail, system_call,
             error_number, location, time, release, errno_text, counter);
  return CM_OK;
}

u32 CpicErrGet(ErrOut component, ErrOut version, ErrOut module, ErrOut line, ErrOut error, u32* rc,
               ErrOut detail, ErrOut system_call, ErrOut error_number, ErrOut location, ErrOut time,
               ErrOut release, ErrOut errno_text, ErrOut counter) {
  return VEM_ICMGERR(u' ', component, version, module, line, error, rc, detail, system_call,
                     error_number, location, time, release, errno_text, counter);
}

u8* VEM_CMLOGON(u8* buffer, u32* length, const VEM_UC* request, const VEM_UC* type, VEM_UC version,
                const VEM_UC* client, const VEM_UC* user, const VEM_UC* password,
                const VEM_UC* language, const VEM_UC* program, const VEM_UC* options, u32* rc) {
  if (buffer != nullptr && (length == nullptr || *length < kLogonRecordLength)) {
    refuse<C_NO_MEM>(u"VEM_CMLOGON", rc, kLogonRecordLength);
    return nullptr;
  }
  u8* const record = buffer != nullptr ? buffer : own_logon_record;
  const VEM_UC version_text[] = {version, 0};
  const LogonField fields[] = {{0, 4, request},   {4, 4, type},     {8, 1, version_text},
                               {12, 3, client},   {15, 12, user},   {27, 8, password},
                               {35, 1, language}, {37, 8, program}, {45, 30, options}};
  std::memset(record, kEbcdicBlank, kLogonRecordLength);
  for (const LogonField& field : fields) put_field(field, record);
  if (length != nullptr) *length = kLogonRecordLength;
  answer(rc, CM_OK);
  return record;
}

void CpicLogonBufFree(void*) { std::ranges::fill(own_logon_record, 0); }

const VEM_UC* CpicFreeText(const void* message, u32* length) {
  constexpr u8 kFree[] = {0xC6, 0xD9, 0xC5, 0xC5};
  constexpr u32 kHead = 12;
  static constinit thread_local VEM_UC text[512] = {};
  if (*length <= kHead || std::memcmp(message, kFree, sizeof kFree) != 0) return nullptr;
  const u8* const end = static_cast<const u8*>(message) + *length;
  const u8* const start = std::find_if(static_cast<const u8*>(message) + kHead, end,
                                       [](u8 byte) { return byte != kEbcdicBlank; });
  *length = std::min<u32>(static_cast<u32>(end - start), std::size(text) - 1);
  rscpc4_bytes_to_u16(text, start, static_cast<i32>(*length));
  text[*length] = 0;
  return text;
}

u32 CpicU16ToEbcdic(void* target, const VEM_UC* source, i32 length, u32* rc) {
  rscpc4_u16_to_bytes(target, source, length);
  return answer(rc, CM_OK);
}

u32 CpicEbcdicToU16(VEM_UC* target, const void* source, i32 length, u32* rc) {
  rscpc4_bytes_to_u16(target, source, length);
  return answer(rc, CM_OK);
}

u32 CpicU16ToField(void* target, u32* length, u32 room, const VEM_UC* source, u32 source_length,
                   bool terminate, bool stop_at_blank) {
  return GwCpU16ToNet(target, length, room, source, source_length, terminate, stop_at_blank);
}

const VEM_UC* CpicTmpU16(const void* source, u32 length, bool terminate, bool stop_at_blank) {
  return GwNetToU16Static(source, length, terminate, stop_at_blank);
}

void CpicFieldCopy(VEM_UC* target, const VEM_UC* source, i32 n) { wordcpyU16(target, source, n); }

u32 CpicGetRelease(VEM_UC* buffer, i32 room) {
  if (buffer == nullptr || room < 1) return CM_PROGRAM_PARAMETER_CHECK;
  buffer[std::u16string_view(kLibraryRelease).copy(buffer, static_cast<u32>(room - 1))] = 0;
  return CM_OK;
}

u32 CMSetTimeout(i32 seconds) {
  TRACE(2, u"%s: set timeout to %d sec\n", u"CMSetTimeout", seconds);
  return CM_OK;
}

u32 VEM_CMREPCHAR_UC(VEM_UC character, u32* rc) {
  TRACE(2, u"%s: set default replace character to %c\n", u"VEM_CMREPCHAR_UC", character);
  return answer(rc, CM_OK);
}

u32 STCNVO(void*, const u32*, u32* rc) { return refuse<C_FUNCTION_NOT_SUPPORTED>(u"STCNVO", rc); }
u32 STCNVI(void*, const u32*, u32* rc) { return refuse<C_FUNCTION_NOT_SUPPORTED>(u"STCNVI", rc); }
u32 VEM_CMLOADCONVTAB(const VEM_UC*, u32* rc) {
  return refuse<C_FUNCTION_NOT_SUPPORTED>(u"VEM_CMLOADCONVTAB", rc);
}
u32 VEM_CMMODCONVTAB(const VEM_UC*, u32* rc) {
  return refuse<C_FUNCTION_NOT_SUPPORTED>(u"VEM_CMMODCONVTAB", rc);
}
