#include "tables/raise.h"

#include <algorithm>
#include <charconv>
#include <string_view>

namespace tables {
namespace {

// ASCII pieces joined to a 16-bit text, without the heap.
class Name {
 public:
  Name(std::initializer_list<std::string_view> pieces) {
    VEM_UC* end = text_;
    for (const std::string_view piece : pieces) {
      const std::size_t room = std::end(text_) - 1 - end;
      end = std::copy_n(piece.begin(), std::min(piece.size(), room), end);
    }
  }
  const VEM_UC* text() const { return text_; }

 private:
  VEM_UC text_[128] = {};
};

// Without the folder in which the library happened to be built.
std::string_view source_path(std::string_view file) {
  const std::size_t start = file.rfind("src/");
  return start == file.npos ? file : file.substr(start);
}

void store(std::u16string_view text, OxErrorParameters::Slot* slot) {
  if (text.empty()) return;
  slot->length = static_cast<u32>(text.copy(slot->text, std::size(slot->text) - 1));
  slot->text[slot->length] = 0;
}

// Without the formatter: it may not be loaded yet, and loading it takes memory.
void store(const ErrorParameter& parameter, OxErrorParameters::Slot* slot) {
  if (parameter.text != nullptr) return store(std::u16string_view(parameter.text), slot);
  char digits[20];
  char* const end =
      parameter.is_signed
          ? std::to_chars(digits, std::end(digits), static_cast<i64>(parameter.number)).ptr
          : std::to_chars(digits, std::end(digits), parameter.number).ptr;
  store(std::u16string_view(Name{std::string_view(digits, end)}.text()), slot);
}

}  // namespace

void raise(const VEM_UC* function, const VEM_UC* error_id, const char* file, u32 line,
           std::initializer_list<ErrorParameter> parameters) {
  if (OxErrorParameters* const stored = ox_zenukGetPar()) {
    const std::size_t count = std::min(parameters.size(), std::size(stored->slots));
    for (std::size_t i = 0; i < count; ++i) store(parameters.begin()[i], &stored->slots[i]);
  }
  ox_zenuk(function, error_id, line, Name{"$Id: ", source_path(file), "#1 $"}.text());
}

void raise(const char* function, const VEM_UC* error_id, const char* file, u32 line,
           std::initializer_list<ErrorParameter> parameters) {
  raise(Name{function}.text(), error_id, file, line, parameters);
}

}  // namespace tables
