// statistics_library.h
// The statistics library, stalib.dll, is no part of this one and need not be there. It is loaded at
// its first use and stays. Each of its functions has a stub of the same name, which hands on
// whatever arguments it gets:
//
//   staGetTime(&first, &second);
#pragma once

#include <array>

#include "platform/types.h"
#include "text/checked_format.h"

// 0 when the library is loaded, else 1; the next call tries again.
i32 zop_sta_load();
bool zop_sta_is_loaded();
// Forgets the library's functions, so that the next use looks for them anew. No other thread may be
// in a stub meanwhile.
void RstrStaUnbind();

namespace statistics_library {

// What a stub answers when it has nothing to call.
struct Family {
  i32 without_library;
  i32 without_function;
  bool has_result = true;
};
constexpr Family kLongCodes = {4748, 4849};
constexpr Family kShortCodes = {7, 8};
constexpr Family kLoaderResult = {1, 0};
constexpr Family kZero = {0, 0};
constexpr Family kNoResult = {0, 0, false};

// clang-format off
#define ZOP_STA_FUNCTIONS(F) \
  F(staGetNetPassportLen, kZero)                   F(staSetNetPassport, kLongCodes) \
  F(staGetNetPassport, kLongCodes)                 F(staTrcRead, kShortCodes) \
  F(staTrcReadV2, kShortCodes)                     F(staGetApplicationStaticData, kLongCodes) \
  F(staGetCurrentActiveApplications, kLongCodes)   F(staGetAvailableApplications, kLongCodes) \
  F(staRemoveAllStatFiles, kLoaderResult)          F(staRemoveStatFileWithDate, kLoaderResult) \
  F(staAgentDirectRead, kShortCodes)               F(staAgentCollectorRead, kShortCodes) \
  F(staAgentDirectReadAggregated, kShortCodes)     F(staAgentCollectorReadAggregated, kShortCodes) \
  F(staFlush, kLoaderResult)                       F(staInit, kShortCodes) \
  F(staSetTraceLevel, kLoaderResult)               F(staGetTraceLevel, kZero) \
  F(staWriteTrace, kLongCodes)                     F(staLogUser, kLoaderResult) \
  F(staStatOn, kLoaderResult)                      F(staExit, kLoaderResult) \
  F(staGetGuid, kLongCodes)                        F(staGetTime, kLongCodes) \
  F(staInitCallRec, kNoResult)                     F(staInitCertRec, kNoResult) \
  F(staInitMainRec, kNoResult)                     F(staWrite, kNoResult) \
  F(staGetLibVersion, kLoaderResult)               F(staGetLastChangeTime, kLongCodes) \
  F(stacitGetContextHandle, kLongCodes)            F(stacitSetRankingInfo, kLongCodes) \
  F(stacitDelRankingInfo, kLongCodes)              F(stacitFreeContextHandle, kLongCodes) \
  F(stacitClearContext, kLongCodes)                F(stacitCommit, kLongCodes) \
  F(stacitMainSetStartTime, kLongCodes)            F(stacitMainSetNewGuid, kLongCodes) \
  F(stacitMainSetGuidUTF8, kLongCodes)             F(stacitMainSetGuid, kLongCodes) \
  F(stacitMainSetService, kLongCodes)              F(stacitMainSetAction, kLongCodes) \
  F(stacitMainSetActionType, kLongCodes)           F(stacitMainSetUserId, kLongCodes) \
  F(stacitMainSetProcessId, kLongCodes)            F(stacitMainSetProcessIdByValue, kLongCodes) \
  F(stacitMainSetThreadIdByValue, kLongCodes)      F(stacitMainSetCpuTime, kLongCodes) \
  F(stacitMainSetQueueTime, kLongCodes)            F(stacitMainSetLoadTime, kLongCodes) \
  F(stacitMainSetGenTime, kLongCodes)              F(stacitMainSetNetTime, kLongCodes) \
  F(stacitMainSetWaitTime, kLongCodes)             F(stacitMainSetRespTime, kLongCodes) \
  F(stacitMainSetMaxMem, kLongCodes)               F(stacitMainSetLuwInfStart, kLongCodes) \
  F(stacitMainSetLuwInfEnd, kLongCodes)            F(stacitMainSetLuwInf1stStpHour, kLongCodes) \
  F(stacitMainSetLuwInf1stLuwSess, kLongCodes)     F(stacitMainSetLuwInf1stStpRemSess, kLongCodes) \
  F(stacitMainSetAddInfo, kLongCodes)              F(stacitCertSetTraceFlag, kLongCodes) \
  F(stacitCertSetCompName, kLongCodes)             F(stacitCertSetPrevCompName, kLongCodes) \
  F(stacitCertSetService, kLongCodes)              F(stacitCertSetAction, kLongCodes) \
  F(stacitCertSetActionType, kLongCodes)           F(stacitCertSetUserId, kLongCodes) \
  F(stacitCall1SetCompType, kLongCodes)            F(stacitCall1SetCompTypeRank, kLongCodes) \
  F(stacitCall1SetCompName, kLongCodes)            F(stacitCall1SetCompNameRank, kLongCodes) \
  F(stacitCall1SetDest, kLongCodes)                F(stacitCall1SetDestRank, kLongCodes) \
  F(stacitCall1SetCallTime, kLongCodes)            F(stacitCall1SetCallTimeRank, kLongCodes) \
  F(stacitCall1SetRecvTime, kLongCodes)            F(stacitCall1SetRecvTimeRank, kLongCodes) \
  F(stacitCall1SetSentBytes, kLongCodes)           F(stacitCall1SetSentBytesRank, kLongCodes) \
  F(stacitCall1SetRecvBytes, kLongCodes)           F(stacitCall1SetRecvBytesRank, kLongCodes) \
  F(stacitCall1SetNumOfCalls, kLongCodes)          F(stacitCall1SetNumOfCallsRank, kLongCodes) \
  F(stacitCall1SetAddInfo, kLongCodes)             F(stacitCall1SetAddInfoRank, kLongCodes) \
  F(stacitCall1CommitRank, kLongCodes)             F(stacitCall2SetModName, kLongCodes) \
  F(stacitCall2SetModNameRank, kLongCodes)         F(stacitCall2SetFuncName, kLongCodes) \
  F(stacitCall2SetFuncNameRank, kLongCodes)        F(stacitCall2SetCallTime, kLongCodes) \
  F(stacitCall2SetCallTimeRank, kLongCodes)        F(stacitCall2SetRecvTime, kLongCodes) \
  F(stacitCall2SetRecvTimeRank, kLongCodes)        F(stacitCall2SetSentBytes, kLongCodes) \
  F(stacitCall2SetSentBytesRank, kLongCodes)       F(stacitCall2SetRecvBytes, kLongCodes) \
  F(stacitCall2SetRecvBytesRank, kLongCodes)       F(stacitCall2SetAddInfo, kLongCodes) \
  F(stacitCall2SetAddInfoRank, kLongCodes)         F(stacitCall2CommitRank, kLongCodes) \
  F(staGetCharSize, kZero)                         F(staActive, kZero)
// clang-format on

#define ZOP_STA_SLOT(name, family) name,
enum class Slot { ZOP_STA_FUNCTIONS(ZOP_STA_SLOT) kCount };
#undef ZOP_STA_SLOT

// Of a loaded library; null when it lacks the function.
void* function_in(Slot slot);

template <Family family>
struct Stub {
  Slot slot;

  template <class... A>
  auto operator()(A... arguments) const {
    using Result = std::conditional_t<family.has_result, i32, void>;
    if (zop_sta_load() != 0) return static_cast<Result>(family.without_library);
    const auto function = reinterpret_cast<Result (*)(A...)>(function_in(slot));
    if (function == nullptr) return static_cast<Result>(family.without_function);
    return function(arguments...);
  }
};

using TraceValues = std::array<std::uintptr_t, 10>;
i32 write_trace(i32 level, const TraceValues* values, const VEM_UC* format, ...);

}  // namespace statistics_library

#define ZOP_STA_STUB(name, family)                                               \
  inline constexpr statistics_library::Stub<statistics_library::family> name = { \
      statistics_library::Slot::name};
ZOP_STA_FUNCTIONS(ZOP_STA_STUB)
#undef ZOP_STA_STUB

// No program's call leads here yet.
// staWriteTrace with a formatted text, if the library's trace level is at least 1, 15 or 255.
template <class... A>
i32 staWriteTraceF(const statistics_library::TraceValues& values, Format<A...> format,
                   A... arguments) {
  return statistics_library::write_trace(1, &values, format, arguments...);
}
template <class... A>
i32 staWriteTraceF2(const statistics_library::TraceValues& values, Format<A...> format,
                    A... arguments) {
  return statistics_library::write_trace(15, &values, format, arguments...);
}
template <class... A>
i32 staWriteTraceF3(const statistics_library::TraceValues& values, Format<A...> format,
                    A... arguments) {
  return statistics_library::write_trace(255, &values, format, arguments...);
}
