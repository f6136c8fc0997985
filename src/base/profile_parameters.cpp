#include "base/profile_parameters.h"

#include <algorithm>
#include <string_view>

#include "text/system_names.h"

namespace {

constexpr std::size_t kLongestName = 99;

constinit u32 saved_first = 0;
constinit u64 saved_second = 0;

template <typename... Places>
void clear(Places*... places) {
  ((places != nullptr ? void(*places = {}) : void()), ...);
}

}  // namespace

const VEM_UC* ParamGet(const VEM_UC* name) {
  if (name == nullptr) return nullptr;
  VEM_UC variable[kLongestName + 1] = {};
  std::u16string_view(name).copy(variable, kLongestName);
  std::ranges::replace(variable, u'/', u'_');
  return environment_text(variable);
}

const VEM_UC* ParamGetDefault(const VEM_UC* /*name*/) { return nullptr; }

void ParamGetInfo(const VEM_UC* /*name*/, const VEM_UC** value, const VEM_UC** default_value,
                  u64* third, u64* fourth, u64* fifth, u8* sixth, u64* seventh, u64* eighth,
                  u64* ninth, u64* tenth, u8* eleventh, u64* twelfth) {
  clear(value, default_value, third, fourth, fifth, sixth, seventh, eighth, ninth, tenth, eleventh,
        twelfth);
}

void ParamGetSystemNo(VEM_UC* number) {
  const VEM_UC* const value = environment_text(u"VEMSYSTEM");
  std::copy_n(value != nullptr && *value != 0 ? value : u"00", 2, number);
}

u16 ParamGetZero() { return 0; }

void ParamSetPair(u32 first, u64 second) {
  saved_first = first;
  saved_second = second;
}

u64 ParamGetPair(u32* first, u64* second) {
  *first = saved_first;
  return *second = saved_second;
}
