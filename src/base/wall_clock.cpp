#include "base/wall_clock.h"

#include <algorithm>
#include <atomic>
#include <string_view>

#include "base/guarded_memory.h"
#include "base/memory_block_registry.h"
#include "base/performance_counter.h"
#include "base/threads.h"
#include "platform/clocks.h"
#include "platform/lock.h"
#include "platform/process.h"
#include "text/formatted_text.h"

using platform::LockGuard;

namespace {

// ---- The base --------------------------------------------------------------------------------
// Processes that share a base rely on this layout.
struct Base {
  u32 owner;       // Owner, or the number of the process that is updating the base
  u32 generation;  // counts the updates
  TimeZoneOffset zone;
  RstrTimeVal system_time;
  i64 counter;
  i64 frequency;
  i64 time;        // system_time in microseconds
  i64 correction;  // microseconds that have passed since then at the least
  i32 interval;    // seconds between two updates
  u32 reserved;
  i64 next_sync;  // seconds since 1970
};
static_assert(sizeof(Base) == 72);

enum Owner : u32 { kNew = 0, kNobody = 1 };

constexpr i32 kFirstInterval = 3600;
constexpr i64 kMicroseconds = 1'000'000;

constinit platform::Lock clock_lock = {};  // for everything but reading a Reading
constinit std::atomic<bool> started = false;
Base* base;  // read-only between updates
NTVmBlock private_block GUARDED_BY(clock_lock);
NTShmBlock shared_block GUARDED_BY(clock_lock);
bool shared GUARDED_BY(clock_lock) = false;
using Name = VEM_UC[64];
Name shared_system GUARDED_BY(clock_lock) = u"XXX";
Name shared_instance GUARDED_BY(clock_lock) = u"00";

void set_name(Name& name, const VEM_UC* text) {
  if (text != nullptr) name[std::u16string_view(text).copy(name, std::size(name) - 1)] = 0;
}

void make_writable(bool writable) REQUIRES(clock_lock) {
  const u32 protection = writable ? MEM_READ_WRITE : MEM_READ_ONLY;
  if (shared_block.usable != nullptr) NTShmProtect(&shared_block, protection);
  if (private_block.usable != nullptr) NTVmProtect(&private_block, protection);
}

// The base is writable while this lives.
struct WritableBase {
  WritableBase() REQUIRES(clock_lock) { make_writable(true); }
  ~WritableBase() REQUIRES(clock_lock) { make_writable(false); }
};

std::atomic_ref<u32> owner() { return std::atomic_ref(base->owner); }
std::atomic_ref<u32> generation() { return std::atomic_ref(base->generation); }
std::atomic_ref<i64> next_sync() { return std::atomic_ref(base->next_sync); }

bool take_ownership() {
  const u32 self = platform::process_number();
  for (u32 expected : {kNobody, kNew}) {
    if (owner().compare_exchange_strong(expected, self) || expected == self) return true;
  }
  return false;
}

void give_up_ownership() {
  u32 self = platform::process_number();
  owner().compare_exchange_strong(self, kNobody);
}

i64 read_counter() {
  i64 counter;
  NTTimerRead(&counter);
  return counter;
}

i64 microseconds(i64 counts, i64 frequency) { return counts * 1000 / (frequency / 1000); }

// The time that a base gives for a counter's value.
template <typename Source>
i64 time_at(const Source& source, i64 counter) {
  const i64 elapsed = microseconds(counter - source.counter, source.frequency);
  return source.time + std::max(elapsed, source.correction);
}

// Missed updates are made up for one by one, and each sets the clock a millisecond ahead. Where the
// system's time has leapt over many, they are skipped.
void advance_next_sync() {
  constexpr i64 kMostMadeUp = 24;
  const i64 now = time_at(*base, base->counter) / kMicroseconds;
  const i64 missed = (now - next_sync()) / base->interval;
  next_sync() += base->interval * (missed > kMostMadeUp ? missed + 1 : 1);
}

// Takes the base anew unless another process has done so since the given generation. false: another
// process is at it.
bool synchronise(bool first, u32 known_generation) {
  LockGuard guard(clock_lock);
  WritableBase writable;
  if (!take_ownership()) return false;
  if (generation() == known_generation) {
    const i64 begin = read_counter();
    const Base old = *base;
    NTTimerFreq(&base->frequency);
    base->counter = read_counter();
    NTGetTimeOfDay(&base->system_time, &base->zone);
    base->time = base->system_time.seconds * kMicroseconds + base->system_time.microseconds;
    base->correction = 0;
    if (!first) {
      base->correction = time_at(old, base->counter) - base->time + 1;
      constexpr i64 kLargeDrift = 500'000;
      constexpr i32 kShortInterval = 1800;
      const bool drifts = base->correction < -kLargeDrift || base->correction > kLargeDrift;
      if (drifts && base->interval > kShortInterval) base->interval /= 2;
    }
    advance_next_sync();
    // Readers may already be as far as this update has taken, and a millisecond more.
    base->correction += microseconds(read_counter() - begin, base->frequency) + 1000;
    ++generation();
  }
  give_up_ownership();
  return true;
}

// ---- Start -----------------------------------------------------------------------------------

void set_up_base() REQUIRES(clock_lock) {
  *base = {.interval = kFirstInterval};
  NTTimerFreq(&base->frequency);
  const i64 now = platform::wall_clock_seconds();
  base->next_sync = now / kFirstInterval * kFirstInterval;
  synchronise(true, base->generation);
}

bool attach_shared_base() REQUIRES(clock_lock) {
  VEM_UC name[3 * std::size(shared_system)];
  snprintfTruncU16(name, std::size(name), u"VEM_HIGH_RES_TIME_%s_%s", shared_system,
                   shared_instance);
  const auto open = [&name](auto how) {
    return how(&shared_block, name, sizeof(Base), MEM_READ_WRITE, 0);
  };
  i32 result = open(NTShmAttach);
  const bool missing = result == SHM_NOT_FOUND;
  if (missing) result = open([](auto... arguments) { return NTShmCreate(arguments...); });
  const bool created = missing && result == SHM_OK;
  if (result == SHM_EXISTS) result = open(NTShmAttach);  // another process was faster
  if (result != SHM_OK) return false;
  base = reinterpret_cast<Base*>(shared_block.usable);
  if (created) set_up_base();
  // Its creator may still be at the first update, or never have come to its end.
  for (int pauses = 0; owner() != kNobody && pauses < 100; ++pauses) platform::sleep_ms(1);
  if (generation() == 0) {
    NTShmDetach(&shared_block);
    return false;
  }
  constexpr u32 kClockKey = 10000;
  NTMemBlockAdd(reinterpret_cast<u64>(shared_block.view_start), shared_block.total_size,
                MEM_BLOCK_SHARED, kClockKey);
  return true;
}

void start_clock() {
  LockGuard guard(clock_lock);
  if (started) return;
  if (!shared || !attach_shared_base()) {
    shared = false;
    static Base unprotected;  // when there are no pages for it
    void* const memory = NTVmAlloc(&private_block, sizeof(Base), MEM_READ_WRITE, 0);
    base = memory != nullptr ? static_cast<Base*>(memory) : &unprotected;
    set_up_base();
  }
  started = true;
}

// ---- Reading ---------------------------------------------------------------------------------

// What a thread remembers of the base, so that it needs no lock while the base stays the same.
struct Reading {
  u32 generation;
  TimeZoneOffset zone;
  i64 counter;
  i64 frequency;
  i64 time;
  i64 correction;
};
thread_local constinit Reading reading = {};

void refresh_reading() {
  LockGuard guard(clock_lock);
  // Another process may be updating a shared base right now.
  for (int pauses = 0; pauses < 100; ++pauses) {
    reading = {generation(),    base->zone, base->counter,
               base->frequency, base->time, base->correction};
    if (owner() == kNobody && generation() == reading.generation) return;
    platform::sleep_ms(1);
  }
}

// When the process that was updating the base is gone, another one has to take it over.
void release_stale_owner(i64 now) {
  LockGuard guard(clock_lock);
  if (now <= next_sync() + base->interval) return;
  WritableBase writable;
  owner() = kNobody;
}

}  // namespace

void NTHrClockInit() {
  if (!started.load(std::memory_order_acquire)) start_clock();
}

i32 NTHrClockGetTime(RstrTimeVal* time, TimeZoneOffset* zone) {
  NTHrClockInit();
  i64 counter;
  do {  // again when the base was taken anew before the counter was read
    if (reading.generation != generation()) refresh_reading();
    counter = read_counter();
  } while (reading.generation != generation());
  const i64 now = time_at(reading, counter);
  const i64 seconds = now / kMicroseconds;
  *time = {static_cast<i32>(seconds), static_cast<i32>(now % kMicroseconds)};
  if (zone != nullptr) *zone = reading.zone;

  if (seconds > next_sync().load(std::memory_order_relaxed) &&
      !synchronise(false, reading.generation)) {
    release_stale_owner(seconds);
  }
  return 0;
}

// ---- Settings and report ---------------------------------------------------------------------

i32 NTHrClockSetSystem(const VEM_UC* system_id, const VEM_UC* instance) {
  {
    LockGuard guard(clock_lock);
    set_name(shared_system, system_id);
    set_name(shared_instance, instance);
    if (base == nullptr) shared = true;
  }
  NTHrClockInit();
  return 0;
}

i32 NTHrClockSetInterval(i32 seconds) {
  NTHrClockInit();
  LockGuard guard(clock_lock);
  if (seconds <= 0 || seconds == base->interval) return 0;
  const i64 now = platform::wall_clock_seconds();
  WritableBase writable;
  next_sync() = now + seconds - now % seconds;
  base->interval = seconds;
  return 0;
}

i32 NTHrClockGetBase(i64* time, i64* frequency, i64* counter, i64* next, i64* correction) {
  NTHrClockInit();
  LockGuard guard(clock_lock);
  *time = base->time;
  *frequency = base->frequency;
  *counter = base->counter;
  *next = base->next_sync;
  *correction = base->correction;
  return 0;
}

const std::time_t* NTThreadTimeT(i32 seconds) {
  thread_local std::time_t time;
  time = seconds;
  return &time;
}

namespace {

void print_time(std::FILE* stream, const VEM_UC* label, i32 seconds) {
  std::tm local = {};
  ThrLocaltime(NTThreadTimeT(seconds), &local);
  fprintfU16(stream, u"%s: %02d.%02d.%04d %02d:%02d:%02d", label, local.tm_mday, local.tm_mon + 1,
             local.tm_year + 1900, local.tm_hour, local.tm_min, local.tm_sec);
}

}  // namespace

void NTHrClockDump(std::FILE* stream) {
  i64 time, frequency, counter, next, correction;
  NTHrClockGetBase(&time, &frequency, &counter, &next, &correction);
  RstrTimeVal now;
  TimeZoneOffset zone;
  NTHrClockGetTime(&now, &zone);
  fprintfU16(stream, u"High Resolution Clock\n=====================\n");
  fprintfU16(stream, u"Timezone  : %02d / %02d\n", zone.daylight, zone.minutes_west);
  print_time(stream, u"Base Time ", static_cast<i32>(time / kMicroseconds));
  fprintfU16(stream, u",%06d\n", static_cast<i32>(time % kMicroseconds));
  fprintfU16(stream, u"Base Freq.: %I64d\nBase Clock: %I64d\n", frequency, counter);
  print_time(stream, u"Curr.Time ", now.seconds);
  fprintfU16(stream, u",%06d\n", now.microseconds);
  print_time(stream, u"Next Sync.", static_cast<i32>(next));
  fprintfU16(stream, u"\nDiff.Time : %I64d usec\n", correction);
}
