#include "gateway/network_text_fields.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <span>

#include "gateway/appc_header.h"
#include "text/text16.h"
#include "text/utf8_strings_and_fields.h"

namespace {

i32 signed_count(u32 count) {
  return static_cast<i32>(std::min<u32>(count, std::numeric_limits<i32>::max()));
}

template <class Unit>
i32 length_to_convert(const Unit* source, u32 length, bool terminate, bool stop_at_blank) {
  if (!terminate && !stop_at_blank) return signed_count(length);
  u32 count = 0;
  while (count < length && source[count] != 0 && !(stop_at_blank && source[count] == ' ')) ++count;
  return signed_count(count);
}

template <class Unit>
class RotatingBuffers {
 public:
  // The next one, of at least that size; empty without memory.
  std::span<Unit> next(std::size_t needed) {
    std::span<Unit>& slot = slots_[turn_];
    turn_ = (turn_ + 1) % std::size(slots_);
    if (slot.size() < needed || slot.size() - needed > kMostSpare) {
      std::free(slot.data());
      auto* const fresh = static_cast<Unit*>(std::malloc(needed * sizeof(Unit)));
      slot = {fresh, fresh != nullptr ? needed : 0};
    }
    return slot;
  }

  void release() {
    for (std::span<Unit>& slot : slots_) {
      std::free(slot.data());
      slot = {};
    }
  }

 private:
  static constexpr std::size_t kMostSpare = 1000;
  std::span<Unit> slots_[10];
  std::size_t turn_ = 0;
};

constinit RotatingBuffers<VEM_UC> text_buffers;
constinit RotatingBuffers<char> byte_buffers;

}  // namespace

u32 GwCpU16ToNet(void* target, u32* length, u32 room, const VEM_UC* source, u32 source_length,
                 bool terminate, bool stop_at_blank) {
  terminate = terminate && room != 0;
  u32 written = 0;
  const auto result = static_cast<u32>(
      Utf8FromU16N(target, signed_count(room - terminate), &written, source,
                   length_to_convert(source, source_length, terminate, stop_at_blank)));
  if (!gateway::is_converted(result)) return result;

  auto* const bytes = static_cast<u8*>(target);
  if (terminate) {
    bytes[written++] = 0;
  } else if (!stop_at_blank) {
    std::fill(bytes + written, bytes + room, ' ');
    written = room;
  }
  if (length != nullptr) *length = written;
  return result;
}

u32 GwCpNetToU16(VEM_UC* target, u32* length, u32 room, const void* source, u32 source_length,
                 bool terminate, bool stop_at_blank) {
  terminate = terminate && room != 0;
  const auto* const bytes = static_cast<const u8*>(source);
  u32 written = 0;
  const auto result = static_cast<u32>(
      U16FromUtf8N(target, signed_count(room - terminate), &written, bytes,
                   length_to_convert(bytes, source_length, terminate, stop_at_blank)));
  if (terminate) target[written] = 0;
  if (!gateway::is_converted(result)) return result;

  if (written != 0 && target[written - 1] == 0) --written;
  if (length != nullptr) *length = written;
  return result;
}

const VEM_UC* GwNetToU16Static(const void* source, u32 source_length, bool terminate,
                               bool stop_at_blank) {
  const std::span<VEM_UC> slot = text_buffers.next(std::size_t{source_length} + 1);
  if (slot.empty()) return u"";
  // Fewer units than bytes must not leave an earlier text behind them.
  std::ranges::fill(slot, 0);
  const u32 result = GwCpNetToU16(slot.data(), nullptr, source_length + 1, source, source_length,
                                  terminate, stop_at_blank);
  return gateway::is_converted(result) ? slot.data() : u"";
}

const char* GwU16ToNetStatic(const VEM_UC* source, u32 source_length, bool terminate,
                             bool stop_at_blank) {
  const std::span<char> slot = byte_buffers.next(std::size_t{source_length} + 1);
  if (slot.empty()) return "";
  std::ranges::fill(slot, 0);
  const u32 result = GwCpU16ToNet(slot.data(), nullptr, static_cast<u32>(slot.size()), source,
                                  source_length, terminate, stop_at_blank);
  return gateway::is_converted(result) ? slot.data() : "";
}

const VEM_UC* GwFieldToU16(const void* field, VEM_UC* target) {
  if (target == nullptr) return GwNetToU16Static(field, appc::kIdLength, false, false);
  memsetU16(target, u' ', appc::kIdLength);  // for bytes that give fewer units, or none
  GwCpNetToU16(target, nullptr, appc::kIdLength, field, appc::kIdLength, false, false);
  return target;
}

namespace gateway {

VEM_UC* copy_text(VEM_UC* target, std::u16string_view text) {
  VEM_UC* const end = std::ranges::copy(text, target).out;
  *end = 0;
  return end;
}

void put_padded(u8* field, u32 width, const VEM_UC* text) {
  std::memset(field, ' ', width);
  if (text == nullptr) return;
  Utf8FromU16N(field, signed_count(width), nullptr, text,
               length_to_convert(text, width, true, false));
}

void free_text_buffers() {
  text_buffers.release();
  byte_buffers.release();
}

}  // namespace gateway
