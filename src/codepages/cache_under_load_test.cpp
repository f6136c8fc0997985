// Many threads convert while others activate further pages and the cache is laid out anew.

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "codepages/converting/conversion.h"
#include "codepages/converting/converter_activation.h"
#include "codepages/test_host.h"

namespace cache_under_load_test {

struct Sample {
  const VEM_UC* page;
  std::string_view bytes;
  std::u16string_view text;
};

// Tables, shortcuts, shift states and ranges.
constexpr Sample kSamples[] = {
    {u"1100", "Gr\xFC\xDF\n", u"Grüß\n"},
    {u"1500", "\xBC\xD8\xE0 1", u"Мир 1"},
    {u"0120", "\xC1\x40\xF1", u"A 1"},
    {u"8000", "\x93\xFA\x96\x7B!", u"日本!"},
    {u"8200", "a\x1B$BF|K\\\x1B(Jz", u"a日本z"},
    {u"8300", "\xA4\xA4\xA4\xE5", u"中文"},
    {u"8400", "\xD6\xD0\xCE\xC4", u"中文"},
    {u"8401", "\x90\x30\x81\x30\xD6\xD0", u"\U00010000中"},
    {u"8500", "\xC7\xD1\xB1\xDB", u"한글"},
};

std::string_view bytes_of(std::u16string_view text) {
  return {reinterpret_cast<const char*>(text.data()), 2 * text.size()};
}

std::string repeated(std::string_view piece, int times) {
  std::string text;
  while (times-- > 0) text += piece;
  return text;
}

// One direction of a sample.
class Converter {
 public:
  Converter(const Sample& sample, bool reads, bool own_characters, int times)
      : input_(repeated(reads ? sample.bytes : bytes_of(sample.text), times)),
        expected_(repeated(reads ? bytes_of(sample.text) : sample.bytes, times)) {
    rscpCInit(&object_, reads ? sample.page : u"4103", reads ? u"4103" : sample.page, MISS_STOP,
              BROKEN_STOP, FILL_NEVER);
    rscpCSetCtrlCode(&object_, CONTROLS_TRY);
    rscpCSetVEMOwnChCv(&object_, own_characters);
    EXPECT_EQ(rscpCActivate(&object_), 0u) << TestHost::last_error();
  }

  void check() {
    std::string output(expected_.size(), '?');
    auto* out = reinterpret_cast<u8*>(output.data());
    auto* in = reinterpret_cast<const u8*>(input_.data());
    EXPECT_EQ(rscpCConvert(&object_, &out, out + output.size(), &in, in + input_.size()), 0u)
        << TestHost::last_error();
    EXPECT_TRUE(output == expected_);
  }

 private:
  const std::string input_, expected_;
  rscpCObj_t object_;
};

TEST(CacheUnderLoad, EveryResultIsRightWhileImagesFillAndAreReplaced) {
  const TestHost host;
  TestHost::profile[u"rsts/ccc/cachesize"] = u"1500000";  // too small for all the samples
  TestHost::profile[u"rsts/ccc/cache07"] = u"40000";

  std::atomic<bool> done = false;
  std::vector<std::jthread> converters, activators;
  for (int i = 0; i < 6; ++i) {
    converters.emplace_back([&, i] {
      // The long texts outlast a layout.
      Converter converter(kSamples[i], i % 2 == 0, false, i < 3 ? 5 : 100'000);
      do {
        converter.check();
      } while (!done && !testing::Test::HasFailure());
    });
  }
  for (int i = 0; i < 2; ++i) {
    activators.emplace_back([i] {
      for (int round = 0; round < 2; ++round) {
        for (const Sample& sample : kSamples) Converter(sample, i == 0, round == 1, 1).check();
        if (i == 0) TestHost::reorganise();
      }
    });
  }
  activators.clear();
  done = true;
  converters.clear();

  EXPECT_TRUE(TestHost::wrote("Overflow. Loading"));
}

TEST(CacheUnderLoad, AConversionDoesNotWaitForTheLock) {
  const TestHost host;
  Converter converter(kSamples[3], true, false, 1);
  const CacheLock lock;
  std::jthread([&] { converter.check(); }).join();
}

}  // namespace cache_under_load_test
