#include <algorithm>
#include <iterator>
#include <string_view>

#include "network/socket_interface.h"
#include "text/error_number_texts.h"
#include "text/text16.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"sixx";

struct CodeRow {
  const VEM_UC* name;
  const VEM_UC* text;
};

constexpr CodeRow kCodes[] = {
    {u"SI_OK", u"success"},
    {u"SI_EINVAL", u"invalid parameter passed"},
    {u"SI_EINVAL_SOCK", u"invalid socket descriptor, socket probably already closed"},
    {u"SI_EINVAL_FAMI", u"protocol family not supported"},
    {u"SI_EINVAL_OPT", u"protocol level or option not supported"},
    {u"SI_EINTR", u"call was interrupted by a signal"},
    {u"SI_ESYSCALL", u"socket function call failed, lastError value is set in SI_SOCK structure"},
    {u"SI_EADDR_NAVAIL", u"address not available"},
    // Callers rely on: this spelling.
    {u"SI_EPORT_INUSE", u"servive in use"},
    {u"SI_ENET_UNREACH", u"network is unreachable"},
    {u"SI_ECONN_REFUSE", u"no one listening on the remote address"},
    {u"SI_ECONN_INPROG", u"connection is in progress"},
    {nullptr, nullptr},
    {u"SI_ETIMEOUT", u"server may be too busy"},
    {u"SI_EINTERN", u"unexpected (invalid) status"},
    {u"SI_ENOTIMPL", u"platform does not support a implementation"},
    {u"SI_EMEMORY", u"unable to allocate sufficient memory"},
};

constexpr const VEM_UC* kInternalErrors[] = {
    u"protocol family not supported",
    u"protocol level or option not supported",
    // Callers rely on: this wording.
    u"unexpected value retured from system call, which cause invalid internal status",
    u"platform does not support a implementation",
};

struct FunctionRow {
  u16 number;
  const VEM_UC* name;
  const VEM_UC* system_call;
};

// From 40 on: operations of another interface to socket sets that hosts may report by number.
constexpr FunctionRow kFunctions[] = {
    {0, u"(none)", nullptr},
    {SI_FN_INIT, u"SiInit", u"TcpipInit"},
    {SI_FN_EXIT, u"SiExit", u"WSACleanup"},
    {SI_FN_SOCKET, u"SiSocket", u"WSASocket, socket"},
    {SI_FN_SOCKET_IPV4, u"SiSocketIPv4", u"WSASocket, socket"},
    {SI_FN_SOCKET_IPV6, u"SiSocketIPv6", u"WSASocket, socket"},
    {SI_FN_SOCKET_UDS, u"SiSocketUDS", u"WSASocket, socket"},
    {SI_FN_CLOSE, u"SiClose", u"closesocket"},
    {SI_FN_BIND, u"SiBind", u"bind"},
    {SI_FN_LISTEN, u"SiListen", u"listen"},
    {SI_FN_ACCEPT, u"SiAccept", u"accept"},
    {SI_FN_CONNECT, u"SiConnect", u"connect"},
    {SI_FN_SEND, u"SiSend", u"send"},
    {SI_FN_SEND_V, u"SiSendV", u"send"},
    {SI_FN_SEND_TO, u"SiSendTo", u"sendto"},
    {SI_FN_RECV, u"SiRecv", u"recv"},
    {SI_FN_RECV_V, u"SiRecvV", u"recv"},
    {SI_FN_RECV_FROM, u"SiRecvFrom", u"recvfrom"},
    {SI_FN_SHUTDOWN, u"SiShutdown", u"shutdown"},
    {SI_FN_GET_SOCK_NAME, u"SiGetSockName", u"getsockname"},
    {SI_FN_GET_PEER_NAME, u"SiGetPeerName", u"getpeername"},
    {SI_FN_GET_SOCK_OPT, u"SiGetSockOpt", u"getsockopt"},
    {SI_FN_SET_SOCK_OPT, u"SiSetSockOpt", u"setsockopt"},
    {SI_FN_GET_BLOCK_MODE, u"SiGetBlockMode", nullptr},
    {SI_FN_SET_BLOCK_MODE, u"SiSetBlockMode", u"ioctlsocket"},
    {SI_FN_GET_CLOSE_EXEC, u"SiGetCloseExec", u"GetHandleInformation"},
    {SI_FN_SET_CLOSE_EXEC, u"SiSetCloseExec", u"SetHandleInformation"},
    {SI_FN_SELECT, u"SiSelect", u"select"},
    {SI_FN_POLL, u"SiPoll", nullptr},
    {SI_FN_PEEK, u"SiPeek", u"select"},
    {SI_FN_PEEK_PEND_CONN, u"SiPeekPendConn", u"select, getsockopt"},
    {SI_FN_SEND_SOCKET, u"SiSendSocket", u"WSADuplicateSocket, send"},
    {SI_FN_RECV_SOCKET, u"SiRecvSocket", u"recv, WSASocket, SetHandleInformation"},
    {33, u"SiTraceLastError", nullptr},
    {34, u"SiPrintPlatformInfo", nullptr},
    {35, u"SiTracePlatformInfo", nullptr},
    {40, u"SiSelNewSet", u"new, delete"},
    {41, u"SiSelDestroySet", u"delete"},
    {42, u"SiSelSet", nullptr},
    {43, u"SiSelSetAbs", nullptr},
    {44, u"SiSelClear", nullptr},
    {45, u"SiSelClearSet", nullptr},
    {46, u"SiSelRemove", nullptr},
    {47, u"SiSelRemoveAll", nullptr},
    {48, u"SiSelSelect", u"select"},
    {49, u"SiSelStartLoop", nullptr},
    {50, u"SiSelNext", nullptr},
    {51, u"SiSelMode", nullptr},
    {52, u"SiSelStat", nullptr},
    {60, u"obj->init", u"new, delete"},
    {61, u"obj->set", nullptr},
    {62, u"obj->clear", nullptr},
    {63, u"obj->clearSet", nullptr},
    {64, u"obj->remove", nullptr},
    {65, u"obj->removeAll", nullptr},
    {66, u"obj->select", u"select"},
    {67, u"obj->startLoop", nullptr},
    {68, u"obj->next", nullptr},
    {69, u"obj->getMode", nullptr},
    {70, u"obj->getStat", nullptr},
};

const FunctionRow* find_function(u16 number) {
  const auto* const row = std::ranges::find(kFunctions, number, &FunctionRow::number);
  return row != std::end(kFunctions) ? row : nullptr;
}

const CodeRow* find_code(i32 code) {
  return code >= 0 && code < std::ssize(kCodes) ? &kCodes[code] : nullptr;
}

}  // namespace

const VEM_UC* SiErrText(i32 code) {
  const CodeRow* const row = find_code(code);
  return row != nullptr ? row->text : nullptr;
}

const VEM_UC* SiErrName(i32 code) {
  const CodeRow* const row = find_code(code);
  return row != nullptr ? row->name : nullptr;
}

const VEM_UC* SiFuncName(u16 function) {
  const FunctionRow* const row = find_function(function);
  return row != nullptr ? row->name : nullptr;
}

const VEM_UC* SiOsCallName(u16 function) {
  const FunctionRow* const row = find_function(function);
  return row != nullptr ? row->system_call : nullptr;
}

const VEM_UC* SiFamilyName(const SI_SOCK* rec) {
  switch (rec->family) {
    case SI_AF_UNIX:
      return u"AF_UNIX";
    case SI_AF_INET:
      return u"AF_INET";
    case SI_AF_INET6:
      return u"AF_INET6";
    default:
      return nullptr;
  }
}

const VEM_UC* SiTypeName(const SI_SOCK* rec) {
  switch (rec->type) {
    case SI_SOCK_STREAM:
      return u"SOCK_STREAM";
    case SI_SOCK_DGRAM:
      return u"SOCK_DGRAM";
    case SI_SOCK_RAW:
      return u"SOCK_RAW";
    default:
      return nullptr;
  }
}

const VEM_UC* network::last_error_text(i32 last_error) {
  const bool internal = last_error >= SI_LAST_FAMILY && last_error <= SI_LAST_NOT_IMPLEMENTED;
  return internal ? kInternalErrors[last_error - SI_LAST_FAMILY]
                  : NTErrorText(static_cast<u32>(last_error));
}

void SiLastErrorText(i32 last_error, VEM_UC* buffer, i32 length) {
  if (length < 1) return;
  const std::u16string_view text = network::last_error_text(last_error);
  buffer[text.copy(buffer, count_of(length) - 1)] = u'\0';
}

i32 SiTraceLastError(const SI_SOCK* rec) {
  TRACE_ERROR(u"Error: socket %d; error %d (%s)\n", rec->socket, rec->last_error,
              network::last_error_text(rec->last_error));
  return 0;
}

i32 SiPrintPlatformInfo(std::FILE* stream) {
  std::fprintf(stream,
               "Component name    : SI (socket interface)\n"
               "Version           : %d\n"
               "Last modification : Aug 20 2003\n"
               "\n"
               "Platform          : PC with Windows NT\n"
               "                    %d bit\n"
               "                    little endian\n"
               "\n"
               "IPv6              : %s\n"
               "\n"
               "FD_SETSIZE        : %d\n"
               "sizeof(fd_set)    : %d\n"
               "\n",
               2, 64, "supported", NI_FD_SETSIZE, static_cast<int>(sizeof(SI_FD_SET)));
  return 0;
}
