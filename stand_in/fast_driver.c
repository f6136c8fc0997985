/* Stands in for the library of the fast local driver, in tests of its loading. It knows nothing of
 * our headers, and the name of the profile says how its registration ends. */
#include <stdint.h>
#include <string.h>

#define EXPORTED __attribute__((visibility("default")))

enum { kSharedMemory = 16, kVersionMismatch = 12 };

struct Driver {
  int (*operations[16])(void);
  uint32_t buffer_size;
};

EXPORTED uint64_t seen_words[8];
EXPORTED char seen_profile[600];
EXPORTED int registrations, unregistrations;

static int succeed(void) { return 0; }

EXPORTED int ZopRegisterSharedMemory(const uint64_t* words) {
  ++registrations;
  memcpy(seen_words, words, sizeof seen_words);
  strcpy(seen_profile, (const char*)words[1]);
  if (strcmp(seen_profile, "old") == 0) return kVersionMismatch;
  if (strcmp(seen_profile, "silent") == 0) return 1;
  if (strcmp(seen_profile, "broken") == 0) {
    ((void (*)(const char*))words[3])("100%s k\xC3\xA4putt");
    return 1;
  }
  struct Driver driver = {.buffer_size = 4000};
  for (int i = 0; i < 16; ++i) driver.operations[i] = succeed;
  ((uint32_t(*)(uint32_t, const struct Driver*))words[2])(kSharedMemory, &driver);
  return 0;
}

EXPORTED void ZopUnregisterSharedMemory(void) { ++unregistrations; }
