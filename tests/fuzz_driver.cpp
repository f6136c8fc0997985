// fuzz_driver.cpp
// Runs a fuzzer without outside tools: every file of a seed corpus, then changed copies of them for
// a number of seconds. With clang, -fsanitize=fuzzer takes this file's place.
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

namespace {

using Bytes = std::vector<std::uint8_t>;

std::vector<Bytes> read_corpus(const char* folder) {
  std::vector<Bytes> seeds;
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    std::ifstream file(entry.path(), std::ios::binary);
    seeds.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
  }
  return seeds;
}

void change(Bytes& bytes, std::mt19937& random) {
  static const std::uint8_t kEdges[] = {0x00, 0x01, 0x7F, 0x80, 0xFF};
  std::size_t place = bytes.empty() ? 0 : random() % bytes.size();
  switch (random() % 5) {
    case 0:
      if (!bytes.empty()) bytes[place] ^= static_cast<std::uint8_t>(1u << random() % 8);
      break;
    case 1:
      if (!bytes.empty()) bytes[place] = kEdges[random() % std::size(kEdges)];
      break;
    case 2:
      bytes.resize(place);
      break;
    case 3:
      bytes.insert(bytes.begin() + static_cast<std::ptrdiff_t>(place), random() % 16,
                   static_cast<std::uint8_t>(random()));
      break;
    default:
      if (!bytes.empty()) bytes.erase(bytes.begin() + static_cast<std::ptrdiff_t>(place));
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) {
    std::fprintf(stderr, "usage: %s CORPUS_FOLDER [SECONDS]\n", argv[0]);
    return 2;
  }
  const std::vector<Bytes> seeds = read_corpus(argv[1]);
  if (seeds.empty()) {
    std::fprintf(stderr, "no seeds in %s\n", argv[1]);
    return 2;
  }
  for (const Bytes& seed : seeds) LLVMFuzzerTestOneInput(seed.data(), seed.size());

  const auto end =
      std::chrono::steady_clock::now() + std::chrono::seconds(argc > 2 ? std::atoi(argv[2]) : 3);
  std::mt19937 random(20240229);
  std::size_t runs = seeds.size();
  while (std::chrono::steady_clock::now() < end) {
    Bytes bytes = seeds[random() % seeds.size()];
    for (std::size_t changes = 1 + random() % 8; changes > 0; changes--) change(bytes, random);
    LLVMFuzzerTestOneInput(bytes.data(), bytes.size());
    runs++;
  }
  std::printf("%zu inputs\n", runs);
}
