#include "core/container_writer.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

#include "base/big_endian.h"
#include "core/connection_buffer.h"
#include "core/connection_errors.h"
#include "core/conversion_errors.h"
#include "core/hooks.h"
#include "core/output_queue.h"
#include "core/text_conversion.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "core/value_dump.h"
#include "platform/randomness.h"
#include "tables/checksums_and_digest.h"

namespace {

// Where a write failed, as the last error tells it; those of texts stand with their writers.
enum Step : u32 {
  kStepScalarHandle = 43,
  kStepScalarScrambled = 56,
  kStepScalarPlain = 66,
  kStepHead = 124,
  kStepData = 130,
  kStepTrailer = 137,
  kStepScrambledHead = 203,
  kStepSeed = 211,
  kStepScrambledTooLong = 225,
  kStepScrambledData = 238,
  kStepScrambledTrailer = 246,
};

IoCode recorded(IoCode result, u16 id, u32 step) {
  if (result != ZOPIO_OK) [[unlikely]]
    zop_put_error(id, step);
  return result;
}

// ---- Frames ------------------------------------------------------------------------------------

u8* store_head(u8* place, u16 id, u32 length) {
  place = put16(place, id);
  if (length < kLongLengthMark) return put16(place, length);
  return put16(put16(put16(place, kLongLengthMark), length >> 16), length);
}

IoCode write_head(ZOP_HANDLE handle, u16 id, u32 length, Step step) {
  u8 head[kLongHeadSize];
  const auto size = static_cast<u32>(store_head(head, id, length) - head);
  return recorded(ox_zopwrite(handle, head, size), id, step);
}

IoCode write_trailer(ZOP_HANDLE handle, u16 id, Step step) {
  u8 trailer[kTrailerSize];
  put16(trailer, id);
  return recorded(ox_zopwrite(handle, trailer, sizeof trailer), id, step);
}

// For a container that is long, begins a message or does not fit into the buffer, and for all that
// can fail.
[[gnu::noinline]] IoCode put_in_pieces(ZOP_HANDLE handle, u16 id, const void* data, u32 length) {
  if (const IoCode failure = write_head(handle, id, length, kStepHead)) return failure;
  if (data != nullptr) {
    if (const IoCode failure = recorded(ox_zopwrite(handle, data, length), id, kStepData)) {
      return failure;
    }
  }
  return write_trailer(handle, id, kStepTrailer);
}

// ---- Texts -------------------------------------------------------------------------------------

struct TextWriter {
  const VEM_UC* name;
  IoCode (*put)(ZOP_HANDLE handle, u16 id, const void* data, u32 length);
  bool scrambles;
  u32 step_handle;
  u32 step_memory;
  u32 step_converted;
  u32 step_unconverted;
};
constexpr TextWriter kPlain = {u"ox_zopput_string", ox_zopput, false, 782, 805, 855, 867};
constexpr TextWriter kScrambled = {u"ox_zopscrput_string", ox_zopscrput, true, 888, 911, 958, 965};

bool needs_conversion(const ZopCntl& connection, u32 length) {
  return connection.format.char_size != sizeof(VEM_UC) && length != 0;
}

// A text in the partner's code page, in a buffer of the thread.
class PartnerText {
 public:
  PartnerText(const ZopCntl& connection, const VEM_UC* text, u32 length, bool secret)
      : connection_(connection),
        text_(text),
        length_(length),
        dump_allowed_(secret || zop_hides_values(&connection) ? kSecretText : kDumpAllowed),
        room_(kMostBytesForOne * length),
        buffer_(room_ <= INT32_MAX ? static_cast<u32>(room_) : 0) {}

  bool has_buffer() const { return buffer_ && room_ <= INT32_MAX; }
  u32 room() const { return static_cast<u32>(room_); }
  std::span<const u8> bytes() const { return {buffer_.data(), static_cast<u32>(produced_)}; }

  ConversionCode convert() {
    auto consumed = static_cast<i32>(length_);
    produced_ = static_cast<i32>(room_);
    return ox_cnvstrFull(text_, &consumed, connection_.own_code_page.data(), buffer_.data(),
                         &produced_, connection_.format.code_page.data(),
                         connection_.conversion.ignore_errors, connection_.conversion.replacement,
                         dump_allowed_, nullptr);
  }

  ConversionVerdict report(const VEM_UC* caller, ConversionCode result) const {
    return ox_zopcon(connection_.handle, caller, result, text_, length_, room(),
                     connection_.own_code_page.data(), connection_.format.code_page.data(),
                     connection_.conversion.ignore_errors, connection_.conversion.replacement,
                     dump_allowed_, nullptr);
  }

 private:
  const ZopCntl& connection_;
  const VEM_UC* const text_;
  const u32 length_;
  const u32 dump_allowed_;
  const u64 room_;
  const LentBuffer buffer_;
  i32 produced_ = 0;
};

[[gnu::noinline]] IoCode put_converted(const TextWriter& writer, const ZopCntl& connection, u16 id,
                                       const VEM_UC* text, u32 length) {
  const ZOP_HANDLE handle = connection.handle;
  PartnerText converted(connection, text, length, writer.scrambles || is_secret_container(id));
  if (!converted.has_buffer()) {
    ZOP_TRACE(connection, u"%s> Could not alloc memory (%u bytes) for scratch buffer", writer.name,
              converted.room());
    return recorded(zop_report_io_error(ZOPIO_ERROR_NOMEM), id, writer.step_memory);
  }
  const ConversionCode result = converted.convert();
  if (is_converted(result)) {
    const std::span<const u8> bytes = converted.bytes();
    return recorded(writer.put(handle, id, bytes.data(), static_cast<u32>(bytes.size())), id,
                    writer.step_converted);
  }

  const ConversionVerdict verdict = converted.report(writer.name, result);
  static constexpr VEM_UC kNotSent[] = u"Could not send zop container 0x%x\n";
  if (writer.scrambles) {
    zop_error_printf(handle, kNotSent, id);
  } else {
    ZOP_TRACE(handle, kNotSent, id);
  }
  ZOP_TRACE(handle, u" ox_cnvstrFull failed (%d)\n", result);
  return recorded(ZopConvErrorHandlerIO(verdict), id, writer.step_converted);
}

IoCode put_text(const TextWriter& writer, ZOP_HANDLE handle, u16 id, const VEM_UC* text,
                u32 length) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return recorded(ZOPIO_ERROR_NOHANDLE, id, writer.step_handle);
  if (needs_conversion(*connection, length))
    return put_converted(writer, *connection, id, text, length);
  return recorded(writer.put(handle, id, text, length), id, writer.step_unconverted);
}

}  // namespace

IoCode ox_zopput(ZOP_HANDLE handle, u16 id, const void* data, u32 length) {
  ZopCntl* const connection = zop_admit_at_once(thread_block::current, handle);
  if (connection != nullptr && length < kLongLengthMark && data != nullptr) [[likely]] {
    if (u8* place = zop_claim_output(*connection, kShortHeadSize + length + kTrailerSize))
        [[likely]] {
      place = store_head(place, id, length);
      put16(place + length, id);
      zop_copy_value(place, data, length);
      return ZOPIO_OK;
    }
  }
  return put_in_pieces(handle, id, data, length);
}

IoCode ox_zopput_string(ZOP_HANDLE handle, u16 id, const VEM_UC* text, u32 length) {
  return put_text(kPlain, handle, id, text, length);
}

IoCode ox_zopscrput(ZOP_HANDLE handle, u16 id, const void* data, u32 length) {
  const u32 seed = platform::random_number();
  if (const IoCode failure =
          write_head(handle, id, length + u32{sizeof seed}, kStepScrambledHead)) {
    return failure;
  }
  if (const IoCode failure = recorded(ox_zopwrite(handle, &seed, sizeof seed), id, kStepSeed)) {
    return failure;
  }
  if (length > kMostScrambledBytes) return recorded(ZOPIO_ERROR_NOMEM, id, kStepScrambledTooLong);
  u8 scrambled[kMostScrambledBytes];
  std::copy_n(static_cast<const u8*>(data), length, scrambled);
  ox_scramble(scrambled, length, seed);
  if (const IoCode failure =
          recorded(ox_zopwrite(handle, scrambled, length), id, kStepScrambledData)) {
    return failure;
  }
  return write_trailer(handle, id, kStepScrambledTrailer);
}

IoCode ox_zopscrput_string(ZOP_HANDLE handle, u16 id, const VEM_UC* text, u32 length) {
  return put_text(kScrambled, handle, id, text, length);
}

IoCode ox_zopput_scalar(ZOP_HANDLE handle, u16 id, const VEM_UC* text, u32 length) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return recorded(ZOPIO_ERROR_NOHANDLE, id, kStepScalarHandle);
  if (connection->scramble_values && id == kIdValue) {
    return recorded(ox_zopscrput_string(handle, kIdScrambledValue, text, length), kIdScrambledValue,
                    kStepScalarScrambled);
  }
  return recorded(put_text(kPlain, handle, id, text, length), id, kStepScalarPlain);
}

IoCode ox_zopput_error_message(ZOP_HANDLE handle, const VEM_UC* message_class, u32 class_length,
                               const VEM_UC* type, u32 type_length, const VEM_UC* number,
                               u32 number_length, const VEM_UC* variable1, u32 length1,
                               const VEM_UC* variable2, u32 length2, const VEM_UC* variable3,
                               u32 length3, const VEM_UC* variable4, u32 length4) {
  const struct {
    u16 id;
    const VEM_UC* units;
    u32 length;
  } parts[] = {
      {kIdMessageClass, message_class, class_length}, {kIdMessageType, type, type_length},
      {kIdMessageNumber, number, number_length},      {kIdMessageVariable1, variable1, length1},
      {kIdMessageVariable2, variable2, length2},      {kIdMessageVariable3, variable3, length3},
      {kIdMessageVariable4, variable4, length4},
  };
  for (const auto& [id, units, length] : parts) {
    const TextView text = without_trailing_blanks({units, units != nullptr ? length : 0});
    if (text.empty()) continue;
    const auto bytes = static_cast<u32>(text.size() * sizeof(VEM_UC));
    if (const IoCode failure = ox_zopput_string(handle, id, units, bytes)) return failure;
  }
  return ZOPIO_OK;
}

IoCode ox_zopput_end(ZOP_HANDLE handle) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return ZOPIO_ERROR_NOHANDLE;
  if (connection->client_id.due_at_the_end && zop_hooks.put_message_end != nullptr) {
    if (const IoCode failure = zop_hooks.put_message_end(handle)) return failure;
  }
  if (const IoCode failure = ox_zopput(handle, kIdEnd, "", 0)) return failure;
  return ox_zopflush(handle);
}

void ox_zopput_set_errhook(void (*hook)()) {
  if (ZopThreadGlobals* thread = zop_get_globals()) thread->put_error_hook = hook;
}

IoCode zop_put_error(u16 id, u32 step) {
  ZopThreadGlobals* const thread = zop_get_globals();
  if (thread == nullptr) return ZOPIO_ERROR_NOMEM;
  thread->last.put_error_id = id;
  thread->last.put_error_line = step;
  if (thread->put_error_hook != nullptr) thread->put_error_hook();
  return ZOPIO_OK;
}

// ---- Rarer forms -------------------------------------------------------------------------------

u32 ox_zopput_to_memory(ZOP_HANDLE handle, u16 id, const VEM_UC* text, u32 length, u8* area,
                        u32 room) {
  const auto build = [=](std::span<const u8> data) -> u32 {
    const u32 head_size = length < kLongLengthMark ? kShortHeadSize : kLongHeadSize;
    if (head_size + data.size() + kTrailerSize > room) return 0;
    u8* const behind_data = std::ranges::copy(data, store_head(area, id, length)).out;
    return static_cast<u32>(put16(behind_data, id) - area);
  };
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection != nullptr && needs_conversion(*connection, length)) {
    PartnerText converted(*connection, text, length, is_secret_container(id));
    if (converted.has_buffer() && is_converted(converted.convert()))
      return build(converted.bytes());
  }
  return build({reinterpret_cast<const u8*>(text), length});
}

IoCode ox_zopput_object_id(ZOP_HANDLE handle, const Uuid& object, bool queued) {
  if (queued) ox_zopqueue(handle, kQueueStart);
  return ox_zopput(handle, kIdReleaseObject, object.data(), sizeof object);
}

IoCode ox_zopput_long_head(ZOP_HANDLE handle, u16 id) {
  u8 head[kShortHeadSize];
  put16(put16(head, id), kLongLengthMark);
  return recorded(ox_zopwrite(handle, head, sizeof head), id, kStepHead);
}

IoCode ox_zopput_raw_head(ZOP_HANDLE handle, u32 length) {
  return write_head(handle, kIdRawData, length, kStepHead);
}
