#include "text/error_number_texts.h"

#include <algorithm>
#include <iterator>

#include "platform/error_numbers.h"

namespace {

struct ErrorText {
  u32 number;
  const VEM_UC* text;
};

#define SOCKET_ERROR(name, description) \
  { name, u"" #name ": " description }

// Sorted by number. The numbers up to 36 have two meanings: one for the C runtime, one for calls of
// the operating system.
constexpr ErrorText kErrorTexts[] = {
    {2, u"ENOENT*: No such file or directory OR: The system cannot find the file specified.  "},
    {7, u"E2BIG*: Arg list too long OR: The storage control blocks were destroyed.  "},
    {8,
     u"ENOEXEC*: Exec format error OR: Not enough storage is available to process this command.  "},
    {9, u"EBADF*: Bad file descriptor OR: The storage control block address is invalid.  "},
    {10, u"ECHILD*: No child processes OR: The environment is incorrect.  "},
    {11,
     u"EAGAIN*: Resource temporarily unavailable OR: An attempt was made to load a program with an "
     u"incorrect format.  "},
    {12, u"ENOMEM*: Not enough space OR: The access code is invalid.  "},
    {13, u"EACCES*: Permission denied OR: The data is invalid.  "},
    {17, u"EEXIST*: File exists OR: The system cannot move the file to a different disk drive.  "},
    {18, u"EXDEV*: Improper link OR: There are no more files.  "},
    {22, u"EINVAL*: Invalid argument OR: The device does not recognize the command.  "},
    {24,
     u"EMFILE*: Too many open files OR: The program issued a command but the command length is "
     u"incorrect.  "},
    {28, u"ENOSPC*: No space left on device OR: The printer is out of paper.  "},
    {33,
     u"EDOM*: Domain error OR: The process cannot access the file because another process has "
     u"locked a portion of the file.  "},
    {34, u"ERANGE*: Result too large"},
    {36, u"EDEADLOCK*: Resource deadlock avoided OR: Too many files opened for sharing.  "},
    SOCKET_ERROR(WSAEINTR, "Interrupted function call"),
    SOCKET_ERROR(WSAEBADF, ""),
    SOCKET_ERROR(WSAEACCES, "Permission denied"),
    SOCKET_ERROR(WSAEFAULT, "Bad address"),
    SOCKET_ERROR(WSAEINVAL, "Invalid argument"),
    SOCKET_ERROR(WSAEMFILE, "Too many open sockets"),
    SOCKET_ERROR(WSAEWOULDBLOCK, "Resource temporarily unavailable"),
    SOCKET_ERROR(WSAEINPROGRESS, "Operation now in progress"),
    SOCKET_ERROR(WSAEALREADY, "Operation already in progress"),
    SOCKET_ERROR(WSAENOTSOCK, "Socket operation on something that is no socket"),
    SOCKET_ERROR(WSAEDESTADDRREQ, "Destination address required"),
    SOCKET_ERROR(WSAEMSGSIZE, "Message too long"),
    SOCKET_ERROR(WSAEPROTOTYPE, "Wrong protocol type for this socket"),
    SOCKET_ERROR(WSAENOPROTOOPT, "Protocol option not available"),
    SOCKET_ERROR(WSAEPROTONOSUPPORT, "Protocol not supported"),
    SOCKET_ERROR(WSAESOCKTNOSUPPORT, "Socket type not supported"),
    SOCKET_ERROR(WSAEOPNOTSUPP, "Operation not supported"),
    SOCKET_ERROR(WSAEPFNOSUPPORT, "Protocol family not supported"),
    SOCKET_ERROR(WSAEAFNOSUPPORT, "Address family not supported by the protocol family"),
    SOCKET_ERROR(WSAEADDRINUSE, "Address already in use"),
    SOCKET_ERROR(WSAEADDRNOTAVAIL, "Can't assign requested address"),
    SOCKET_ERROR(WSAENETDOWN, "Network is down"),
    SOCKET_ERROR(WSAENETUNREACH, "Network is unreachable"),
    SOCKET_ERROR(WSAENETRESET, "Connection dropped by the network on reset"),
    SOCKET_ERROR(WSAECONNABORTED, "Connection aborted by the software"),
    SOCKET_ERROR(WSAECONNRESET, "Connection reset by peer"),
    SOCKET_ERROR(WSAENOBUFS, "No buffer space available"),
    SOCKET_ERROR(WSAEISCONN, "Socket is already connected"),
    SOCKET_ERROR(WSAENOTCONN, "Socket is not connected"),
    SOCKET_ERROR(WSAESHUTDOWN, "Cannot send after the socket was shut down"),
    SOCKET_ERROR(WSAETOOMANYREFS, "Too many references"),
    SOCKET_ERROR(WSAETIMEDOUT, "Connection timed out"),
    SOCKET_ERROR(WSAECONNREFUSED, "Connection refused"),
    SOCKET_ERROR(WSAELOOP, "Too many levels of links in the name"),
    SOCKET_ERROR(WSAENAMETOOLONG, "Name too long"),
    SOCKET_ERROR(WSAEHOSTDOWN, "Host is down"),
    SOCKET_ERROR(WSAEHOSTUNREACH, "No route to host"),
    SOCKET_ERROR(WSAENOTEMPTY, ""),
    SOCKET_ERROR(WSAEPROCLIM, "Too many processes"),
    SOCKET_ERROR(WSAEUSERS, ""),
    SOCKET_ERROR(WSAEDQUOT, ""),
    SOCKET_ERROR(WSAESTALE, ""),
    SOCKET_ERROR(WSAEREMOTE, ""),
    SOCKET_ERROR(WSASYSNOTREADY, "Network subsystem is not available"),
    SOCKET_ERROR(WSAVERNOTSUPPORTED, "WINSOCK.DLL version out of range"),
    SOCKET_ERROR(WSANOTINITIALISED, "Successful WSAStartup not yet performed"),
    SOCKET_ERROR(WSAEDISCON, "Shutdown in progress"),
    SOCKET_ERROR(WSAHOST_NOT_FOUND, "Host not found"),
    SOCKET_ERROR(WSATRY_AGAIN, "Host not found for now, try again"),
    SOCKET_ERROR(WSANO_RECOVERY, "Name lookup failed for good"),
    SOCKET_ERROR(WSANO_DATA, "Valid name, no data record of requested type"),
};

#undef SOCKET_ERROR

static_assert(std::ranges::is_sorted(kErrorTexts, {}, &ErrorText::number));

}  // namespace

const VEM_UC* NTErrorText(u32 number) {
  const auto* const row = std::ranges::lower_bound(kErrorTexts, number, {}, &ErrorText::number);
  return row != std::end(kErrorTexts) && row->number == number ? row->text : u"";
}
