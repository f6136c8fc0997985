#include "core/environment_cache.h"

#include <cstring>

#include "platform/lock.h"
#include "platform/process.h"
#include "text/digits.h"
#include "text/record_texts.h"
#include "text/system_names.h"
#include "text/utf8_strings_and_fields.h"
#include "text/utf8_units.h"

namespace {

constexpr u32 kMostNames = 50;
constexpr u32 kLongestName = 50;
constexpr u32 kUsualValue = 256;

struct Variable : ZopEnvCacheEntry {
  // Written once. Looking such a value up takes no memory, since that may be done to find where to
  // report the lack of it.
  VEM_UC usual_value[kUsualValue + 1];
};

constinit platform::Lock lock = {};
constinit Variable variables[kMostNames] GUARDED_BY(lock) = {};
constinit u32 variable_count GUARDED_BY(lock) = 0;

Variable* find_or_add(const VEM_UC* whole_name) REQUIRES(lock) {
  const TextView name = TextView(whole_name).substr(0, kLongestName);
  for (u32 i = 0; i < variable_count; ++i) {
    if (variables[i].name == name) return &variables[i];
  }
  if (variable_count == kMostNames) return nullptr;
  set_text(variables[variable_count].name, name);
  return &variables[variable_count++];
}

void remember(Variable& variable, const VEM_UC* value) {
  variable.value = value;
  variable.state = value != nullptr ? Variable::kSet : Variable::kNotSet;
}

void look_up(Variable& variable) {
  char name[kLongestName * 3 + 1] = {};
  U16ToUtf8Len(name, variable.name, sizeof name);
  const char* value = platform::environment(name);
  if (value == nullptr) return remember(variable, nullptr);
  if (std::strlen(value) <= kUsualValue) {
    u32 length;
    U16FromUtf8Str(variable.usual_value, kUsualValue + 1, &length, value);
    remember(variable, variable.usual_value);
  } else if (const VEM_UC* text = environment_text(variable.name)) {
    remember(variable, text);
  }
}

}  // namespace

const VEM_UC* zop_getenv(const VEM_UC* name) {
  const platform::LockGuard guard(lock);
  Variable* variable = find_or_add(name);
  if (variable == nullptr) return nullptr;
  if (variable->state == Variable::kNotLookedUp) look_up(*variable);
  return variable->value;
}

i32 zop_getenv_number(const VEM_UC* name, i32 otherwise) {
  return number_at_start(text_or_empty(zop_getenv(name))).value_or(otherwise);
}

void zop_setenv_cached(const VEM_UC* name, const VEM_UC* value) {
  // Another thread may be reading the old value, so the new one gets a place of its own.
  const VEM_UC* copy = nullptr;
  if (value != nullptr) {
    copy = lasting_text(value);
    if (copy == nullptr) return;
  }
  const platform::LockGuard guard(lock);
  if (Variable* variable = find_or_add(name)) remember(*variable, copy);
}

void zop_env_entry(const VEM_UC* name, const ZopEnvCacheEntry** entry) {
  const platform::LockGuard guard(lock);
  *entry = find_or_add(name);
}
