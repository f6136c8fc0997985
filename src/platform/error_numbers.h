// error_numbers.h
// Error numbers as the library speaks them. They stand in messages and travel to partners, so they
// are the same on every system; src/platform/ translates the operating system's own numbers.
#pragma once

#include <cerrno>

#include "platform/types.h"

// Numbers of the C runtime, as errno holds them after a function of this library. Only those with
// a value of their own are listed: ENOENT, EBADF, ENOMEM, EACCES, EEXIST, EINVAL, EMFILE, ENOSPC,
// EDOM and ERANGE have the same value everywhere and keep their standard names.
enum RuntimeError : i32 {
  RT_EDEADLOCK = 36,
  RT_ENAMETOOLONG = 38,  // also: a 16-bit result does not fit the caller's buffer
  RT_ENOLCK = 39,
  RT_ENOSYS = 40,
  RT_ENOTEMPTY = 41,
  RT_EILSEQ = 42,  // text that is not valid UTF-8
  // An error of this system that has no counterpart is this plus its own number, beyond all numbers
  // of this file, so that it passes for no other.
  RT_FOREIGN = 20000,
};

// Whether only the process or the machine was short of something: the same may succeed later, and
// nothing is known of the file or name.
constexpr bool is_shortage(i32 error) {
  return error == ENOMEM || error == EMFILE || error == ENFILE;
}

// What it means that a file of settings cannot be opened.
enum class NoSettings {
  kNone,         // this program has no file of that name
  kOfAStranger,  // he has put it where everybody may write, and it does not count
  kUnreadable,   // nobody knows what it says, and it may ask for protection
};
constexpr NoSettings why_no_settings(i32 error) {
  if (error == EPERM) return NoSettings::kOfAStranger;
  const bool is_none =
      error == ENOENT || error == ENOTDIR || error == RT_ENAMETOOLONG || error == EISDIR;
  return is_none ? NoSettings::kNone : NoSettings::kUnreadable;
}

// Numbers of operating-system calls.
enum SystemError : i32 {
  SYS_FILE_NOT_FOUND = 2,
  SYS_PATH_NOT_FOUND = 3,
  SYS_ACCESS_DENIED = 5,
  SYS_INVALID_HANDLE = 6,
  SYS_NOT_ENOUGH_MEMORY = 8,
  SYS_NOT_SUPPORTED = 50,
  SYS_INVALID_PARAMETER = 87,
  SYS_MODULE_NOT_FOUND = 126,
  SYS_FUNCTION_NOT_FOUND = 127,
  SYS_ALREADY_EXISTS = 183,
};

// Numbers of socket calls and name lookups.
enum SocketError : i32 {
  WSAEINTR = 10004,
  WSAEBADF = 10009,
  WSAEACCES = 10013,
  WSAEFAULT = 10014,
  WSAEINVAL = 10022,
  WSAEMFILE = 10024,
  WSAEWOULDBLOCK = 10035,
  WSAEINPROGRESS = 10036,
  WSAEALREADY = 10037,
  WSAENOTSOCK = 10038,
  WSAEDESTADDRREQ = 10039,
  WSAEMSGSIZE = 10040,
  WSAEPROTOTYPE = 10041,
  WSAENOPROTOOPT = 10042,
  WSAEPROTONOSUPPORT = 10043,
  WSAESOCKTNOSUPPORT = 10044,
  WSAEOPNOTSUPP = 10045,
  WSAEPFNOSUPPORT = 10046,
  WSAEAFNOSUPPORT = 10047,
  WSAEADDRINUSE = 10048,
  WSAEADDRNOTAVAIL = 10049,
  WSAENETDOWN = 10050,
  WSAENETUNREACH = 10051,
  WSAENETRESET = 10052,
  WSAECONNABORTED = 10053,
  WSAECONNRESET = 10054,
  WSAENOBUFS = 10055,
  WSAEISCONN = 10056,
  WSAENOTCONN = 10057,
  WSAESHUTDOWN = 10058,
  WSAETOOMANYREFS = 10059,
  WSAETIMEDOUT = 10060,
  WSAECONNREFUSED = 10061,
  WSAELOOP = 10062,
  WSAENAMETOOLONG = 10063,
  WSAEHOSTDOWN = 10064,
  WSAEHOSTUNREACH = 10065,
  WSAENOTEMPTY = 10066,
  WSAEPROCLIM = 10067,
  WSAEUSERS = 10068,
  WSAEDQUOT = 10069,
  WSAESTALE = 10070,
  WSAEREMOTE = 10071,
  WSASYSNOTREADY = 10091,
  WSAVERNOTSUPPORTED = 10092,
  WSANOTINITIALISED = 10093,
  WSAEDISCON = 10101,
  WSAHOST_NOT_FOUND = 11001,
  WSATRY_AGAIN = 11002,
  WSANO_RECOVERY = 11003,
  WSANO_DATA = 11004,
};

// Results of the character converters.
enum ConverterResult : i32 {
  CONV_OK = 0,                   // everything converted
  CONV_TARGET_FULL = 32,         // no room for the next character
  CONV_SOURCE_INCOMPLETE = 512,  // the source ends inside a character
  CONV_NOT_CONVERTIBLE = 2048,   // a character without a counterpart
};
