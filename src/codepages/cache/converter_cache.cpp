#include "codepages/cache/converter_cache.h"

#include <algorithm>
#include <cstring>

#include "codepages/cache/cache_layout.h"
#include "codepages/cache/cache_parameters.h"
#include "codepages/cache/cache_queries.h"
#include "codepages/code_page_settings.h"
#include "codepages/converter_errors.h"
#include "codepages/host_hooks.h"
#include "codepages/log_lines.h"
#include "codepages/private_use_characters.h"
#include "platform/lock.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpmc";

constinit RecordCounts counts{};
// Converter objects may outlive a finished cache; the next one must not take them for its own.
constinit u32 last_reorg_version GUARDED_BY(converter_cache_lock) = 0;

void read_private_use_characters() {
  PrivateUseCharacters& characters = private_use_characters;
  const VEM_UC intro_before = characters.icon2intro;
  rscprpp_read_pua_parameter(u"rscp/pua/icon2intro", &characters.icon2intro);
  rscprpp_read_pua_parameter(u"rscp/pua/printcontrol5intro", &characters.printcontrol5intro);
  rscprpp_read_pua_parameter(u"rscp/pua/DBC_replacement", &characters.DBC_replacement);
  rscprpp_read_pua_parameter(u"rscp/pua/frame1intro", &characters.frame1intro);
  const VEM_UC intro = characters.icon2intro;
  if (intro == intro_before) return;
  characters.icon2intro_utf8[0] = static_cast<u8>(0xE0 | intro >> 12);
  characters.icon2intro_utf8[1] = static_cast<u8>(0x80 | (intro >> 6 & 63));
  characters.icon2intro_utf8[2] = static_cast<u8>(0x80 | (intro & 63));
}

// Unlike sizes that cannot work, a want of memory may pass.
u32 put_start_off(u32 mask) {
  converter_cache_state = kCacheFresh;
  return report_no_memory_for_image(mask);
}

u32 make_first_image(u32 mask) REQUIRES(converter_cache_lock) {
  u32 size, cache07_size, max_vem_code;
  if (const u32 result = find_cachesizes(&size, &cache07_size)) return result;
  find_vemcode_max(&max_vem_code);
  FreshImage image(size);
  if (!image) return put_start_off(mask);
  if (const u32 result =
          rscpcla_cache_layout(size, cache07_size, static_cast<u16>(max_vem_code), mask)) {
    converter_cache_state = kCacheFailed;
    write_line(rscpgtw_get_text_writer(1), u"CCC-cache init failed.");
    return result;
  }
  image->reorg_version += last_reorg_version;
  image->attaches = 1;
  if (!image.publish()) return put_start_off(mask);
  log_image(u"E10", size);
  write_line(rscpgtw_get_text_writer(2), u"CCC cache initialized with %9ld bytes.", size);
  return 0;
}

}  // namespace

constinit std::atomic<CacheState> converter_cache_state = kCacheFresh;
constinit platform::Lock converter_cache_lock{};

u32 rscpi_init(u32 mask) {
  if (cache_state() == kCacheInitialised) [[likely]]
    return 0;
  const CacheLock lock;
  if (cache_state() == kCacheInitialised) return 0;
  if (cache_state() == kCacheFailed) return report_cache_damaged(43, mask);
  // Under the lock that is this thread's own start, or one that has failed.
  if (cache_state() == kCacheInitStarted)
    return report_fault(kModule, mask, {RSCPEINTERN, 80, u"F6P", u"char code converter init loop"});

  converter_cache_state = kCacheInitStarted;
  read_private_use_characters();
  if (const auto level = on_error_level_parameter()) rscpsoe_set_on_error(*level);
  rscpli__load_init(mask);
  if (const auto protect = number_parameter(u"rscp/ccc/protect"))
    cache_protection_flag = *protect == 1;
  if (const u32 result = make_first_image(mask)) return result;

  rscprcl__register_cp_list_provider(rscpGetDBCodePages);
  converter_cache_state = kCacheInitialised;
  rscpsoa__set_options_after_init();
  rscpssr__set_text_env_reinit();
  return 0;
}

u32 rscpf_finish(u32 mask) {
  const CacheLock lock;
  if (cache_state() == kCacheFresh) return 0;
  if (cache_state() == kCacheFailed) return report_cache_damaged(44, mask);
  const u32 result = rscpflf__finish_loader(mask);
  if (const CacheImage* image = rscpgcb_get_ccc_buffer()) last_reorg_version = image->reorg_version;
  converter_cache_state = kCacheFresh;
  publish_image(nullptr);
  return result;
}

u32 rscpmtl_mutex_lock(i32, u32) {
  platform::lock_enter(&converter_cache_lock);
  hold_log_lines();
  if (cache_state() != kCacheInitialised) return 0;
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  ConverterThreadRecord& thread = *rscptd_thread_data();
  image.bytes_in += thread.input_bytes;
  image.bytes_out += thread.output_bytes;
  thread.input_bytes = thread.output_bytes = 0;
  return 0;
}

u32 rscpmtu_mutex_unlock(i32, u32) {
  platform::lock_leave(&converter_cache_lock);
  release_log_lines();
  return 0;
}

u32 take_long_code_room(u32 length, u32 alignment, const VEM_UC* module, i32 location) {
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  const i64 position = (i64{image.first_t7} - length) & -i64{alignment};
  if (position >= image.end_t2) return image.first_t7 = static_cast<u32>(position);
  report_fault(module, kTolerateAll,
               {RSCPETOOLONG, location, u"F1A", u"VEMPARAM(rsts/ccc/cache07) small",
                FaultText(u"cache07&%ld&?&", image.cache07_size)});
  return 0;
}

u32 rscpa07__alloc_cache07(const void* bytes, u32 length, u32* offset, void** pointer) {
  *offset = take_long_code_room(length, 8, kModule, 92);
  *pointer = nullptr;
  if (*offset == 0) return RSCPETOOLONG;
  *pointer = rscpgcb_get_ccc_buffer()->at(*offset);
  if (bytes != nullptr) std::memcpy(*pointer, bytes, length);
  return 0;
}

u32 rscpess_enter_shift_sequence(u32 start_length, const u8* start, u32 back_length,
                                 const u8* back) {
  if (start_length > ShiftPair::kLongest || back_length > ShiftPair::kLongest) {
    return report_fault(kModule, kTolerateAll,
                        {RSCPEINTERN, 88, u"CPU", u"Shift-Out or Shift-In too long",
                         FaultText(u"TCPSRULE&CPATTR*&?&%d/%d", start_length, back_length)});
  }
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  const int count = image.noof_iso2022_pairs;
  if (count >= std::ssize(image.shift_pairs)) {
    return report_fault(
        kModule, kTolerateAll,
        {RSCPETOOLONG, 89, u"CP6", u"Too many distinct Shift-Out or Shift-In sequences",
         FaultText(u"More than %d distinct STRT/BACK sequences", count)});
  }
  ShiftPair& pair = image.shift_pairs[count];
  pair.start_length = static_cast<u16>(start_length);
  pair.back_length = static_cast<u16>(back_length);
  std::copy_n(start, start_length, pair.start);
  std::copy_n(back, back_length, pair.back);
  ++image.noof_iso2022_pairs;
  return 0;
}

u32 lock_and_enter_shift_sequence(u32 start_length, const u8* start, u32 back_length,
                                  const u8* back) {
  const CacheLock lock;
  return rscpess_enter_shift_sequence(start_length, start, back_length, back);
}

void rscpnca_note_cache_address() {
  CacheImage* const image = rscpgcb_get_ccc_buffer();
  if (image == nullptr) return;
  const auto address = reinterpret_cast<u64>(image);
  for (u64& slot : image->addresses) {
    if (slot == 0) slot = address;
    if (slot == address) return;
  }
}

RecordCounts& record_counts() { return counts; }

void count_records(CatalogueTable table, u32 records) {
  rscpgcb_get_ccc_buffer()->records_read[table] += records;
  counts.of_process[table] += records;
  counts.since_last_status[table] += records;
}
