#include "call/logon_ticket_check.h"

#include <algorithm>

#include "core/connection_memory.h"
#include "core/connection_table.h"
#include "core/text_conversion.h"
#include "tables/checksums_and_digest.h"
#include "text/utf8_strings_and_fields.h"
#include "trace/trace.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"oxzopsgn";
constexpr u32 kLongestField = 511;

class DigestInput {
 public:
  DigestInput() = default;
  ~DigestInput() { wipe_bytes(bytes_, sizeof bytes_); }  // the key has been here
  DigestInput(const DigestInput&) = delete;
  DigestInput& operator=(const DigestInput&) = delete;

  u8* end() { return bytes_ + size_; }
  i32 room() const { return static_cast<i32>(sizeof bytes_ - size_); }
  void grow(u32 bytes) { size_ += bytes; }

  bool append(const void* data, std::size_t size) {
    if (size > sizeof bytes_ - size_) return false;
    std::copy_n(static_cast<const u8*>(data), size, end());
    grow(static_cast<u32>(size));
    return true;
  }

  bool finish(const void* key, u32 key_length, u8* check) {
    constexpr u8 kZeros[4] = {};
    if (!append(key, key != nullptr ? key_length : 0) || !append(kZeros, sizeof kZeros)) {
      return false;
    }
    u32 digest[5];
    ox_Sha1(bytes_, size_, digest, kTicketExtraRounds);
    for (const u32 word : digest) {
      for (const u32 shift : {24, 16, 8, 0}) *check++ = static_cast<u8>(word >> shift);
    }
    std::ranges::copy(kZeros, check);
    return true;
  }

 private:
  u8 bytes_[1024];
  u32 size_ = 0;
};

bool append_utf8(DigestInput& input, TextView field) {
  if (field.size() > kLongestField) return false;
  VEM_UC string[kLongestField + 1];
  set_text(string, field);
  u32 written = 0;
  const i32 code =
      Utf8FromU16Str(reinterpret_cast<char*>(input.end()), input.room(), &written, string);
  if (code != 0) {
    TRACE_ERROR(u"ZOP Signon> UcsToUtf8s failed (rc: %d, value: %s)\n", code, string);
    return false;
  }
  input.grow(written);
  return true;
}

bool append_for_partner(DigestInput& input, const ZopCntl& connection, TextView field) {
  const std::size_t size = field.size() * sizeof(VEM_UC);
  if (connection.format.char_size == 2 || connection.own_code_page == connection.format.code_page) {
    return input.append(field.data(), size);
  }
  if (size > INT32_MAX) return false;
  auto consumed = static_cast<i32>(size);
  i32 produced = input.room();
  const ConversionCode code = ox_cnvstrFull(
      field.data(), &consumed, connection.own_code_page.data(), input.end(), &produced,
      connection.format.code_page.data(), connection.conversion.ignore_errors,
      connection.conversion.replacement, kSecretText, nullptr);
  if (code != CNVSTR_OK) {
    TRACE_ERROR(u"ZOP Signon> [%d] ox_MakeTicketSnd (ox_cnvstrFull failed) (rc: %d)\n",
                connection.handle, code);
    return false;
  }
  input.grow(produced);
  return true;
}

}  // namespace

bool zop_make_ticket(const TicketFields& fields, const void* key, u32 key_length, u8* check) {
  const TicketTrace trace = {};
  return ox_MakeTicketSnd_core(fields, key, key_length, check, &trace);
}

bool ox_MakeTicketSnd_core(const TicketFields& fields, const void* key, u32 key_length, u8* check,
                           const TicketTrace*) {
  DigestInput input;
  for (const TextView field : fields) {
    if (!append_utf8(input, field)) return false;
  }
  return input.finish(key, key_length, check);
}

bool ox_MakeTicketSnd(ZOP_HANDLE handle, const TicketFields& fields, const void* key,
                      u32 key_length, u8* check) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) {
    TRACE_ERROR(u"ZOP Signon> [%d] ox_MakeTicketSnd (invalid ZOP handle: %d \n", handle, handle);
    return false;
  }
  DigestInput input;
  for (const TextView field : fields) {
    if (!append_for_partner(input, *connection, field)) return false;
  }
  return input.finish(key, key_length, check);
}

bool ox_MakeTicketRcv(const TicketBytes& fields, const void* key, u32 key_length, u8* check) {
  DigestInput input;
  for (const std::span<const u8> field : fields) {
    if (!input.append(field.data(), field.size())) return false;
  }
  return input.finish(key, key_length, check);
}
