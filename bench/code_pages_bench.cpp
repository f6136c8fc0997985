// Four code pages to the library's UTF-16 and back, beside ICU and iconv: texts of 64 KB, and
// fields as short as those of a call.
#include <benchmark/benchmark.h>
#include <iconv.h>
#include <unicode/ucnv.h>

#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "codepages/converting/conversion.h"
#include "codepages/converting/converter_activation.h"
#include "compare.h"

namespace {

struct Page {
  const char* name;
  const VEM_UC* number;
  const char* icu_name;
  const char* iconv_name;
  std::vector<std::u16string> words;
};

const Page kPages[] = {
    {"1100",
     u"1100",
     "ISO-8859-1",
     "ISO-8859-1",
     {u"für ", u"Straße ", u"die ", u"Grüße, ", u"Käufer ", u"geändert ", u"am ", u"nächsten ",
      u"Tag. ", u"déjà ", u"livré ", u"à ", u"Müller ", u"und ", u"Größe "}},
    {"1500",
     u"1500",
     "ISO-8859-5",
     "ISO-8859-5",
     {u"заказ ", u"был ", u"доставлен, ", u"клиент ", u"в ", u"городе ", u"Москва ", u"и ",
      u"получил ", u"письмо. ", u"цена ", u"на ", u"товар ", u"4711 ", u"изменена "}},
    {"8000",
     u"8000",
     "Shift_JIS",
     "SHIFT_JIS",
     {u"お客様", u"の", u"注文", u"は", u"発送", u"されました。", u"東京", u"工場", u"で", u"価格",
      u"を", u"変更、", u"データ", u"4711", u"数量 "}},
    {"8400",
     u"8400",
     "GB2312",
     "EUC-CN",
     {u"客户", u"订单", u"已经", u"发货，", u"价格", u"我们", u"在", u"上海", u"工厂", u"的",
      u"产品。", u"收到", u"通知", u"4711", u"数量 "}},
};

void check(bool ok, const char* what) {
  if (ok) return;
  std::fprintf(stderr, "%s failed\n", what);
  std::exit(1);
}

// The three converters of one direction. Each answers the bytes that it wrote.
class Direction {
 public:
  Direction(const Page& page, bool to_utf16) : to_utf16_(to_utf16) {
    // The policies of the protocol core.
    rscpCInit(&ours_, to_utf16 ? page.number : u"4103", to_utf16 ? u"4103" : page.number,
              MISS_SUBSTITUTE, BROKEN_LIKE_MISS, FILL_NEVER);
    rscpCSetCtrlCode(&ours_, CONTROLS_TRY);
    rscpCSetVEMOwnChCv(&ours_, OWN_CHARACTERS_IGNORE);
    check(rscpCActivate(&ours_) == 0, "activation");
    UErrorCode error = U_ZERO_ERROR;
    icu_ = ucnv_open(page.icu_name, &error);
    check(U_SUCCESS(error), "ucnv_open");
    iconv_ = to_utf16 ? iconv_open("UTF-16LE", page.iconv_name)
                      : iconv_open(page.iconv_name, "UTF-16LE");
  }
  ~Direction() {
    ucnv_close(icu_);
    iconv_close(iconv_);
  }
  Direction(const Direction&) = delete;
  Direction& operator=(const Direction&) = delete;

  std::size_t ours(const std::string& text, std::string& room) {
    const auto* in = reinterpret_cast<const u8*>(text.data());
    auto* const start = reinterpret_cast<u8*>(room.data());
    u8* out = start;
    check(rscpCConvert(&ours_, &out, out + room.size(), &in, in + text.size()) == 0, "ours");
    return out - start;
  }

  std::size_t icu(const std::string& text, std::string& room) {
    UErrorCode error = U_ZERO_ERROR;
    char* out = room.data();
    if (to_utf16_) {
      const char* in = text.data();
      auto* units = reinterpret_cast<UChar*>(out);
      ucnv_toUnicode(icu_, &units, units + room.size() / 2, &in, in + text.size(), nullptr, true,
                     &error);
      out = reinterpret_cast<char*>(units);
    } else {
      const auto* in = reinterpret_cast<const UChar*>(text.data());
      ucnv_fromUnicode(icu_, &out, out + room.size(), &in, in + text.size() / 2, nullptr, true,
                       &error);
    }
    check(U_SUCCESS(error), "ICU");
    return out - room.data();
  }

  std::size_t c_library(const std::string& text, std::string& room) {
    char* in = const_cast<char*>(text.data());
    char* out = room.data();
    std::size_t rest = text.size();
    std::size_t free = room.size();
    check(iconv(iconv_, &in, &rest, &out, &free) == 0, "iconv");
    return out - room.data();
  }

 private:
  bool to_utf16_;
  rscpCObj_t ours_;
  UConverter* icu_;
  iconv_t iconv_;
};

struct Texts {
  std::vector<std::string> in_page;
  std::vector<std::string> in_utf16;
};

// Words in random order, padded with blanks to the size in the page. One text repeated would be
// learnt by the processor.
Texts texts_of(const Page& page, std::size_t count, std::size_t size) {
  Direction encoder(page, false);
  std::mt19937 random(7);
  std::string room(64, '\0');
  Texts texts;
  while (texts.in_page.size() < count) {
    std::string& encoded = texts.in_page.emplace_back();
    std::string& units = texts.in_utf16.emplace_back();
    for (;;) {
      const std::u16string& word = page.words[random() % page.words.size()];
      const std::string bytes(reinterpret_cast<const char*>(word.data()), 2 * word.size());
      const std::size_t length = encoder.icu(bytes, room);
      if (encoded.size() + length > size) break;
      encoded.append(room, 0, length);
      units += bytes;
    }
    for (; encoded.size() < size; encoded += ' ') units.append(" ", 2);
  }
  return texts;
}

void measure(const Page& page, bool to_utf16, const Texts& texts, const char* shape) {
  Direction direction(page, to_utf16);
  const auto& sources = to_utf16 ? texts.in_page : texts.in_utf16;
  const auto& expected = to_utf16 ? texts.in_utf16 : texts.in_page;
  std::string room(2 * texts.in_page[0].size(), '\0');
  for (std::size_t i = 0; i < sources.size(); i++) {
    const std::size_t length = direction.ours(sources[i], room);
    check(room.substr(0, length) == expected[i], "our result");
  }

  const auto by = [&](auto convert) {
    return [&, convert, next = std::size_t{0}]() mutable {
      benchmark::DoNotOptimize((direction.*convert)(sources[next], room));
      if (++next == sources.size()) next = 0;
    };
  };
  const std::string name = page.name;
  const std::string what = (to_utf16 ? name + " to UTF-16, " : "UTF-16 to " + name + ", ") + shape;
  bench::compare(what.c_str(), by(&Direction::ours), "ICU", by(&Direction::icu));
  bench::compare(what.c_str(), by(&Direction::ours), "iconv", by(&Direction::c_library));
}

}  // namespace

int main() {
  for (const Page& page : kPages) {
    const Texts fields = texts_of(page, 1024, 20);
    const Texts long_text = texts_of(page, 1, 64 * 1024);
    for (const bool to_utf16 : {true, false}) {
      measure(page, to_utf16, fields, "20 bytes");
      measure(page, to_utf16, long_text, "64 KB");
    }
  }
}
