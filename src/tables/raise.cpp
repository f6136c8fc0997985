#include "tables/raise.h"

#include <algorithm>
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

}  // namespace

void raise(const VEM_UC* function, const VEM_UC* error_id, const char* file, u32 line,
           std::initializer_list<ErrorParameter> parameters) {
  u32 n = 0;
  for (const ErrorParameter& parameter : parameters) {
    ++n;
    if (parameter.text != nullptr) {
      ox_zenukPar(n, u"%.200s", parameter.text);
    } else if (parameter.is_signed) {
      ox_zenukPar(n, u"%I64d", static_cast<i64>(parameter.number));
    } else {
      ox_zenukPar(n, u"%I64u", parameter.number);
    }
  }
  ox_zenuk(function, error_id, line, Name{"$Id: ", source_path(file), "#1 $"}.text());
}

void raise(const char* function, const VEM_UC* error_id, const char* file, u32 line,
           std::initializer_list<ErrorParameter> parameters) {
  raise(Name{function}.text(), error_id, file, line, parameters);
}

}  // namespace tables
