// error_record.h
// The thread's error record: what the last failing operation of this thread has to say. It holds
// 21 texts of at most 500 units in all and stays until the next error replaces it or it is cleared.
// error_record_exchange.h takes it to partners and back.
//
//   ErrSet(u"NI (network interface)", 37, u"nixxi.cpp", __LINE__, u"service '%s' unknown", -3,
//          nullptr, service);
//   if (ErrHasInfo()) ErrTrace(DpTrcHandle);
//
// Operations with an int result answer 0 or one of the codes below.
#pragma once

#include "platform/types.h"
#include "trace/trace.h"

enum ErrCode : i32 {
  ERR_OK = 0,
  ERR_TOO_LARGE = -1,        // over 500 units, or the caller's area is too small
  ERR_NO_INFO = -2,          // the thread holds no error record
  ERR_BAD_POSITION = -3,     // no such field, or one that cannot be replaced
  ERR_BAD_PARAMETER = -4,    // a length out of range
  ERR_NO_MEMORY = -5,        // also: no thread-local storage
  ERR_BAD_EYECATCHER = -6,   // does not begin and end with "*ERR*"
  ERR_INCOMPLETE = -7,       // fewer than 21 fields
  ERR_NOT_CONVERTIBLE = -8,  // the text could not be converted
};

// The fields by position.
enum ErrField : i32 {
  ERR_FLD_BEGIN = 0,           // "*ERR*"
  ERR_FLD_FORM = 1,            // "1"
  ERR_FLD_ERROR = 2,           // what went wrong
  ERR_FLD_RC = 3,              // return code in decimal, empty for 0
  ERR_FLD_COMPONENT = 4,       // who reports it
  ERR_FLD_RELEASE = 5,         // release of the library
  ERR_FLD_VERSION = 6,         // version of the component, empty for 0
  ERR_FLD_MODULE = 7,          // source module
  ERR_FLD_LINE = 8,            // source line, empty for 0
  ERR_FLD_DETAIL = 9,          // more about the error
  ERR_FLD_TIME = 10,           // local time: "Thu Feb 29 12:00:00 2024"
  ERR_FLD_SYSTEM_CALL = 11,    // the call that failed
  ERR_FLD_ERRNO = 12,          // its error number, empty for 0
  ERR_FLD_ERRNO_TEXT = 13,     // text of that number
  ERR_FLD_COUNTER = 14,        // how many records this thread has had
  ERR_FLD_LOCATION = 15,       // the thread's location text
  ERR_FLD_ERROR_MSG_NO = 16,   // message number of the error text
  ERR_FLD_ERROR_VARGS = 17,    // its arguments, joined by ";;;;"
  ERR_FLD_DETAIL_MSG_NO = 18,  // message number of the detail text
  ERR_FLD_DETAIL_VARGS = 19,   // its arguments
  ERR_FLD_END = 20,            // "*ERR*"
};
constexpr i32 ERR_FIELDS = 21;
constexpr u32 ERR_MAX_LENGTH = 500;  // units of a record, each field's terminator included

// ---- Setting ---------------------------------------------------------------------------------
// The bodies of the checked operations below (text/checked_format.h).
namespace unchecked {
int ErrSet(const VEM_UC* component, i32 version, const VEM_UC* module, i32 line,
           const VEM_UC* error, i32 rc, const VEM_UC* detail, ...);
int ErrSetSys(const VEM_UC* component, i32 version, const VEM_UC* module, i32 line, u8 log,
              const VEM_UC* error, i32 rc, const VEM_UC* detail, const VEM_UC* system_call,
              i32 error_number, ...);
int ErrReplace(i32 position, ...);
int ErrSetLocation(const VEM_UC* format, ...);
}  // namespace unchecked

// Replace the thread's record. Both formats share one argument list: first the arguments of the
// error text, then those of the detail. A format may begin with a message number, as in
// u"(12345)no such file %s". module, detail and system_call may be null.
// Callers rely on: a record that would be too long is not cut but traced; the thread then has none.
template <class... A>
int ErrSet(const VEM_UC* component, i32 version, const VEM_UC* module, i32 line,
           LeadingFormat<A...> error, i32 rc, TrailingFormat<A...> detail, A... arguments) {
  return unchecked::ErrSet(component, version, module, line, error, rc, detail, arguments...);
}

// The same for a failed system call. log other than 0 also writes a LOG line and record.
template <class... A>
int ErrSetSys(const VEM_UC* component, i32 version, const VEM_UC* module, i32 line, u8 log,
              LeadingFormat<A...> error, i32 rc, TrailingFormat<A...> detail,
              const VEM_UC* system_call, i32 error_number, A... arguments) {
  return unchecked::ErrSetSys(component, version, module, line, log, error, rc, detail, system_call,
                              error_number, arguments...);
}

// What both rest on: takes finished texts.
int ErrISetSys(const VEM_UC* component, i32 version, const VEM_UC* module, i32 line, u8 log,
               const VEM_UC* error, i32 rc, const VEM_UC* detail, const VEM_UC* system_call,
               i32 error_number, const VEM_UC* error_msg_no, const VEM_UC* error_vargs,
               const VEM_UC* detail_msg_no, const VEM_UC* detail_vargs);

// Changes one field of the record. What follows the position depends on it:
//   ERROR, DETAIL, LOCATION, both message numbers   a format and its arguments
//   RC, COUNTER, ERRNO                              an i32
//   the others                                      a text, taken as it is
// BEGIN, FORM, TIME and END cannot be replaced.
template <class Value>
int ErrReplace(i32 position, Value value) {
  return unchecked::ErrReplace(position, value);
}
template <class First, class... A>
int ErrReplace(i32 position, Format<First, A...> format, First first, A... arguments) {
  return unchecked::ErrReplace(position, static_cast<const VEM_UC*>(format), first, arguments...);
}

// The location text that later records of this thread carry. It outlives them.
template <class... A>
int ErrSetLocation(Format<A...> format, A... arguments) {
  return unchecked::ErrSetLocation(format, arguments...);
}
const VEM_UC* ErrGetLocation();  // empty when none is set

int ErrClear();
bool ErrHasInfo();

// ---- Reading ---------------------------------------------------------------------------------
// Texts belong to the thread's record and stay good until it changes. What is not there is an
// empty text, never null. A language other than u' ' replaces ERROR and DETAIL by the texts of
// their message numbers in that language, when there are any.
const VEM_UC* ErrGetFld(i32 position);
const VEM_UC* ErrGetFldTxt(i32 position, VEM_UC language);  // positions ERROR to LOCATION

using ErrOut = const VEM_UC**;  // receives a text; null when it is not wanted
int ErrIGet(VEM_UC language, const ErrOut (&out)[ERR_FIELDS]);  // out is indexed by position
int ErrGet(ErrOut component, ErrOut version, ErrOut module, ErrOut line, ErrOut error, ErrOut rc,
           ErrOut detail, ErrOut system_call, ErrOut error_number, ErrOut location, ErrOut time,
           ErrOut release, ErrOut errno_text, ErrOut counter);
int ErrGetLang(VEM_UC language, ErrOut component, ErrOut version, ErrOut module, ErrOut line,
               ErrOut error, ErrOut rc, ErrOut detail, ErrOut system_call, ErrOut error_number,
               ErrOut location, ErrOut time, ErrOut release, ErrOut errno_text, ErrOut counter);
int ErrGetAll(ErrOut component, ErrOut version, ErrOut module, ErrOut line, ErrOut error, ErrOut rc,
              ErrOut detail, ErrOut system_call, ErrOut error_number, ErrOut location, ErrOut time,
              ErrOut release, ErrOut errno_text, ErrOut counter, ErrOut error_msg_no,
              ErrOut error_vargs, ErrOut detail_msg_no, ErrOut detail_vargs);

// The whole record as a text of labelled lines, for people. It stays good until the next call.
const VEM_UC* ErrGetInfoTxt();
const VEM_UC* ErrGetInfoTxtLang(VEM_UC language);
const VEM_UC* ErrIGetInfoTxt(VEM_UC language);

// The same between two lines of stars, into a trace. Writes nothing to a trace that is off.
int ErrTrace(DpHandle hdl);

// Text of an error number, cut to the buffer's length units; null when length is below 1.
VEM_UC* ErrGetErrnoTxt(i32 error_number, VEM_UC* buffer, i32 length);
void ErrGetRelease(VEM_UC* buffer, i32 length);
i32 DpGetLibVersion();
void ErrPutU32BE(u8* target, u32 value);  // four bytes, most significant first

// ---- Thread end ------------------------------------------------------------------------------
struct ErrThrBlk;                        // all that the module keeps for a thread
ErrThrBlk* ErrIGetThrBlk();              // made at the first call; null when it cannot be had
void ErrThrFree(void* block = nullptr);  // null frees that of the calling thread
void ErrKeyDelete();                     // only when no other thread can call
