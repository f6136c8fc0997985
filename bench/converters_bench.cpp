// UTF-8 to UTF-16 and back beside ICU and iconv: text of five kinds, long and as short as the
// fields of a call.
#include <benchmark/benchmark.h>
#include <iconv.h>
#include <unicode/ustring.h>

#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "compare.h"
#include "text/utf_converters.h"

namespace {

struct Language {
  const char* name;
  std::vector<std::string> words;
};

const Language kLanguages[] = {
    {"ASCII",
     {"the ", "order ", "of ", "items ", "was ", "delivered, ", "customer ", "4711 ", "has ",
      "been ", "informed. ", "Please ", "check ", "a ", "price "}},
    {"Western",
     {"für ", "Straße ", "die ", "Grüße, ", "Käufer ", "geändert ", "am ", "nächsten ", "Tag. ",
      "déjà ", "livré ", "à ", "Müller ", "und ", "Größe "}},
    {"Cyrillic",
     {"заказ ", "был ", "доставлен, ", "клиент ", "в ", "городе ", "Москва ", "и ", "получил ",
      "письмо. ", "цена ", "на ", "товар ", "4711 ", "изменена "}},
    {"Chinese",
     {"客户", "订单", "已经", "发货，", "价格", "我们", "在", "上海", "工厂", "的", "产品。",
      "收到", "通知", "4711", "数量"}},
    {"Emoji",
     {"😀", "🚚", "📦", "👍 ", "🎉🎉", "❤️", "ok ", "🌍", "😂😂😂", "🔥 ", "✅", "👩‍💻", "🍕", "yes ",
      "🙏"}},
};

// Words in random order: a repeated text would be learnt by the processor.
std::string text_in(const Language& language, std::size_t size) {
  std::mt19937 random(7);
  std::string text;
  while (text.size() < size) text += language.words[random() % language.words.size()];
  return text;
}

void check(bool ok, const char* what) {
  if (ok) return;
  std::fprintf(stderr, "%s failed\n", what);
  std::exit(1);
}

class Iconv {
 public:
  Iconv(const char* to, const char* from) : converter_(iconv_open(to, from)) {}
  ~Iconv() { iconv_close(converter_); }
  Iconv(const Iconv&) = delete;
  Iconv& operator=(const Iconv&) = delete;
  bool convert(const void* source, std::size_t size, void* target, std::size_t room) {
    char* in = static_cast<char*>(const_cast<void*>(source));
    char* out = static_cast<char*>(target);
    return iconv(converter_, &in, &size, &out, &room) == 0;
  }

 private:
  iconv_t converter_;
};

void compare_decoders(const std::string& name, const std::string& utf8,
                      const std::u16string& utf16) {
  std::u16string target(utf8.size(), u'\0');
  const auto ours = [&] {
    const u8* in = reinterpret_cast<const u8*>(utf8.data());
    VEM_UC* out = target.data();
    check(rscpUtf8ToUtf16(&in, in + utf8.size(), &out, out + target.size(), nullptr, nullptr) == 0,
          "our decoder");
    benchmark::DoNotOptimize(out);
  };
  const auto icu = [&] {
    i32 length = 0;
    UErrorCode error = U_ZERO_ERROR;
    u_strFromUTF8(target.data(), static_cast<i32>(target.size()), &length, utf8.data(),
                  static_cast<i32>(utf8.size()), &error);
    check(U_SUCCESS(error), "u_strFromUTF8");
    benchmark::DoNotOptimize(length);
  };
  Iconv converter("UTF-16LE", "UTF-8");
  const auto iconv = [&] {
    check(converter.convert(utf8.data(), utf8.size(), target.data(), 2 * target.size()), "iconv");
    benchmark::DoNotOptimize(target.data());
  };
  ours();
  check(target.compare(0, utf16.size(), utf16) == 0, "the comparison with ICU's text");
  const std::string what = name + ", UTF-8 to UTF-16";
  bench::compare(what.c_str(), ours, "ICU", icu);
  bench::compare(what.c_str(), ours, "iconv", iconv);
}

void compare_encoders(const std::string& name, const std::u16string& utf16,
                      const std::string& utf8) {
  std::string target(3 * utf16.size(), '\0');
  const auto ours = [&] {
    const VEM_UC* in = utf16.data();
    u8* out = reinterpret_cast<u8*>(target.data());
    check(rscpUtf16ToUtf8(&in, in + utf16.size(), &out, out + target.size()) == 0, "our encoder");
    benchmark::DoNotOptimize(out);
  };
  const auto icu = [&] {
    i32 length = 0;
    UErrorCode error = U_ZERO_ERROR;
    u_strToUTF8(target.data(), static_cast<i32>(target.size()), &length, utf16.data(),
                static_cast<i32>(utf16.size()), &error);
    check(U_SUCCESS(error), "u_strToUTF8");
    benchmark::DoNotOptimize(length);
  };
  Iconv converter("UTF-8", "UTF-16LE");
  const auto iconv = [&] {
    check(converter.convert(utf16.data(), 2 * utf16.size(), target.data(), target.size()), "iconv");
    benchmark::DoNotOptimize(target.data());
  };
  ours();
  check(target.compare(0, utf8.size(), utf8) == 0, "the comparison with the source");
  const std::string what = name + ", UTF-16 to UTF-8";
  bench::compare(what.c_str(), ours, "ICU", icu);
  bench::compare(what.c_str(), ours, "iconv", iconv);
}

void compare_texts(const std::string& name, const std::string& utf8) {
  std::u16string utf16(utf8.size(), u'\0');
  i32 length = 0;
  UErrorCode error = U_ZERO_ERROR;
  u_strFromUTF8(utf16.data(), static_cast<i32>(utf16.size()), &length, utf8.data(),
                static_cast<i32>(utf8.size()), &error);
  check(U_SUCCESS(error), "u_strFromUTF8");
  utf16.resize(static_cast<std::size_t>(length));
  compare_decoders(name, utf8, utf16);
  compare_encoders(name, utf16, utf8);
}

}  // namespace

int main() {
  for (const Language& language : kLanguages) {
    const std::string name = language.name;
    compare_texts(name, text_in(language, 32'000));
    compare_texts(name + " field", text_in(language, 20));
  }
}
