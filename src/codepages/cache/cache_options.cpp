// The numbered options of the converter cache; declared in converter_cache.h.

#include "codepages/cache/cache_check.h"
#include "codepages/cache/cache_layout.h"
#include "codepages/cache/cache_parameters.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/host_hooks.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpmc";

u32 report_illegal_state(u32 mask) {
  return report_fault(kModule, mask, {RSCPEINTERN, 55, u"F44", u"CCC in illegal state"});
}

void warn(u32 code, i32 location, const VEM_UC* text, const VEM_UC* parameter) {
  report_fault(kModule, kTolerateAll, {code, location, u"CP6", text, parameter});
}

void set_database_flag(i32 value, i32 location, const VEM_UC* warning) {
  if (cache_database_flag && value == 0) warn(RSCPECALL, location, warning, warning);
  cache_database_flag = value != 0;
}

u32 set_before_start(u32 option, i32 value) {
  if (option == kOptionDatabase) cache_database_flag = value != 0;
  if (option == kOptionProtection) cache_protection_flag = value == 1;
  return 0;
}

u32 set_in_trouble(u32 option, i32 value, u32 mask) {
  switch (option) {
    case kOptionOnErrorLevel:
      rscpsoe_set_on_error(value);
      return 0;
    case kOptionDatabase:
      set_database_flag(value, 62, u"(Warning) rscpso: trying without database");
      return rscpict3_invalidate_convert_tables(nullptr, 0, u"Trying again without database", -1,
                                                mask);
    case kOptionProtection:
      cache_protection_flag = value == 1;
      return 0;
    default:
      return report_illegal_state(mask);
  }
}

u32 set_in_image(CacheImage& image, u32 option, i32 value, u32 mask) {
  const auto short_value = static_cast<i16>(value);
  switch (option) {
    case kOptionMbcInSbcs:
      image.mbc_in_sbcs = static_cast<u8>(value);
      return 0;
    case kOptionMbcCopy:
      image.mbc_copy = short_value;
      return 0;
    case kOptionCache07Size:
      image.cache07_size = value;
      return rscpict3_invalidate_convert_tables(nullptr, 0, u"Size 'cache07' changed", -1, mask);
    case kOptionIntu:
      if (static_cast<u32>(value) == image.intu) return 0;
      return report_fault(kModule, mask,
                          {RSCPEINTERN, 67, u"CP9", u"Only intu == 2 compiled into converter",
                           FaultText(u"intu&=&%ld&(cannot switch intu any longer)&&&", value)});
    case kOptionTraceLevel:
      image.verbose = short_value;
      rscpstl_set_trace_level(short_value);
      return 0;
    case kOptionOnErrorLevel:
      image.err_trace = short_value;
      rscpsoe_set_on_error(short_value);
      return 0;
    case kOptionDatabase:
      set_database_flag(value, 61, u"(Warning) rscpso: disconnecting from database");
      return 0;
    case kOptionTraceLanguages:
      image.trace_languages = value;
      return 0;
    case kOptionTraceConversions:
      image.trace_conversions = value;
      return 0;
    case kOptionProtection:
      cache_protection_flag = value == 1;
      image.protection = value == 1;
      return 0;
    default:
      return report_fault(kModule, mask,
                          {RSCPEINTERN, 60, u"F44", u"rscpso: illegal option",
                           FaultText(u"option[%d] = %ld", option, value)});
  }
}

std::optional<u32> item_of(const CacheImage& image, u32 item) {
  switch (item) {
    case kOptionMbcInSbcs:
      return image.mbc_in_sbcs;
    case kOptionMbcCopy:
      return image.mbc_copy;
    case kOptionCache07Size: {
      const CacheLock lock;
      return image.cache07_size;
    }
    case kOptionIntu:
      return image.intu;
    case kOptionTraceLevel:
      return image.verbose;
    case kOptionOnErrorLevel:
      return image.err_trace;
    case kOptionDatabase:
      return cache_database_flag;
    case kOptionTraceLanguages:
      return image.trace_languages;
    case kOptionTraceConversions:
      return image.trace_conversions;
    case kOptionTraceFlagA:
      return converter_trace_flag_a();
    case kOptionTraceFlagB:
      return converter_trace_flag_b();
    case kOptionProtection:
      return cache_protection_flag;
    default:
      return std::nullopt;
  }
}

bool is_one(std::u16string_view value) { return value == u"1" || value.starts_with(u"1 "); }

void check_text_environment_parameters() {
  const VEM_UC* const new_mode = rscpHooks.profile_parameter(u"oxil/set_text_env_at_new_mode");
  const VEM_UC* const collate = rscpHooks.profile_parameter(u"install/collate/active");
  if (new_mode != nullptr && !is_one(new_mode)) {
    warn(RSCPEINTERN, 81, u"VEMPARAM(oxil/set_text_env_at_new_mode) != '1'",
         u"oxil/set_text_env_at_new_mode != 1");
  }
  if (collate != nullptr && !is_one(collate)) {
    warn(RSCPEINTERN, 82, u"VEMPARAM(install/collate/active) != '1'",
         u"install/collate/active != 1");
  }
  if (new_mode != nullptr && collate != nullptr && std::u16string_view(new_mode) != collate) {
    warn(RSCPEINTERN, 83, u"VEMPARAM: oxil/set_text_env_at_new_mode vs. install/collate/active",
         u"oxil/set_text_env_at_new_mode != install/collate/active");
  }
}

template <i32 kWriter>
void write_finding(const VEM_UC* text, i32 length, void*) {
  rscpgtw_get_text_writer(kWriter)(text, length);
}

}  // namespace

u32 rscpgi_get_info(u32 item, u32* value) {
  if (cache_state() == kCacheFresh) {
    if (item == kOptionTraceLanguages || item == kOptionTraceConversions) *value = 0;
    return 0;
  }
  const ImageGuard image;
  if (cache_state() != kCacheInitialised || !image) return 1;
  const std::optional<u32> found = item_of(*image, item);
  if (!found) return 1;
  *value = *found;
  return 0;
}

u32 rscpso_set_option(u32 option, i32 value, u32 mask) {
  const CacheLock lock;
  if (cache_state() == kCacheFresh) return set_before_start(option, value);
  if (cache_state() != kCacheInitialised) return set_in_trouble(option, value, mask);
  return set_in_image(*rscpgcb_get_ccc_buffer(), option, value, mask);
}

void rscpsoa__set_options_after_init() {
  const VEM_UC* value = nullptr;
  const VEM_UC* default_value = nullptr;
  rscpHooks.parameter_info(u"rsts/ccc/max_vemcode", &value, &default_value);
  if (value != nullptr && default_value != nullptr && std::u16string_view(value) != default_value) {
    warn(RSCPEINTERN, 52, u"VEMPARAM(rsts/ccc/max_vemcode) ignored",
         u"rsts/ccc/max_vemcode not used");
  }
  if (const auto level = on_error_level_parameter())
    rscpso_set_option(kOptionOnErrorLevel, *level, kTolerateAll);
  if (const auto level = trace_level_parameter())
    rscpso_set_option(kOptionTraceLevel, *level, kTolerateAll);
}

void rscpssr__set_text_env_reinit() {
  check_text_environment_parameters();
  u32 errors = 0, warnings = 0;
  rscpqc_quality_check(write_finding<1>, nullptr, write_finding<2>, nullptr, 3, &errors, &warnings);
  if (errors != 0) {
    write_line(rscpgtw_get_text_writer(1), u"rscpmc:reinit: %9ld errors and %9ld warnings", errors,
               warnings);
  } else if (warnings != 0) {
    write_line(rscpgtw_get_text_writer(2), u"rscpmc:reinit: %9ld warnings", warnings);
  }
}
