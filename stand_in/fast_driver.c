/* Stands in for the library of the fast local driver, in tests of its loading. It knows nothing of
 * our headers, and the name of the profile says how its registration ends. */
#include <stdint.h>
#include <string.h>

#define EXPORTED __attribute__((visibility("default")))

enum { kSharedMemory = 16, kVersionMismatch = 12, kTraceOn = 0 };

/* Lies at the start of the block that every operation is given. */
struct State {
  char bytes[1024];
};

EXPORTED uint64_t seen_words[8];
EXPORTED char seen_profile[600];
EXPORTED int registrations, unregistrations, unharmed_states;

typedef void Operation(void);
typedef uint32_t Register(uint32_t, Operation*, Operation*, Operation*, Operation*, Operation*,
                          Operation*, Operation*, Operation*, Operation*, Operation*, Operation*,
                          Operation*, Operation*, Operation*, Operation*, Operation*, uint32_t);

static int succeed(void) { return 0; }

static int open_connection(void* connection, void* info, struct State* state, void* options) {
  (void)connection, (void)info, (void)options;
  memset(state, 'S', sizeof *state);
  return ((int (*)(struct State*, int))seen_words[4])(state, kTraceOn);
}

static void close_connection(struct State* state) {
  struct State expected;
  memset(&expected, 'S', sizeof expected);
  unharmed_states += memcmp(state, &expected, sizeof expected) == 0;
}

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
  Operation* const open = (Operation*)open_connection;
  Operation* const close = (Operation*)close_connection;
  Operation* const other = (Operation*)succeed;
  ((Register*)words[2])(kSharedMemory, open, other, other, other, other, other, close, other, other,
                        other, other, other, other, other, other, other, 4000);
  return 0;
}

EXPORTED void ZopUnregisterSharedMemory(void) { ++unregistrations; }
