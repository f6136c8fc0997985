// group_layer.h
// What all operations on logon groups share: codes and error information, parameters, the
// attachment to a message server, and the hooks of a process that is the message server itself.
// Read server_choice.h for what the layer is for.
//
// The state belongs to the process and has no lock: one thread at a time. A public operation
// attaches to the host and service that it is given and detaches at its end; with null for both it
// works on the attachment that is there, and leaves it.
#pragma once

#include <source_location>
#include <string_view>

#include "groups/client_list.h"
#include "groups/group_rows.h"
#include "groups/message_names.h"

// ---- Codes -----------------------------------------------------------------------------------
enum LgCode : i32 {
  LGEINTERN = -1,  // also: a malformed answer
  LGENOMEM = -2,
  LGEINVAL = -3,
  LGETIMEOUT = -4,
  LGENOQAPACTIVE = -5,
  LGEGRPNOTFOUND = -6,
  LGESRVNOTFOUND = -7,
  LGENOSERVER = -8,
  LGENOGROUPS = -9,
  LGENOQAPACTIVEG = -10,
  LGENOENT = -11,
  LGEMSLAYER = -101,  // LgSetErrInfo tells the code of that layer
  LGENILAYER = -102,
};

const VEM_UC* LgRcText(i32 code, VEM_UC* buffer);  // its name, or its number in 12 units
const VEM_UC* LgErrorText(i32 code);               // may hold a placeholder
// For the caller of a failed operation. What the operation has said itself stays.
void LgSetErrInfo(i32 code);
// The thread's error information, cut to length units with the terminator; -1 when there is none.
i32 LgIErrText(VEM_UC* buffer, i32 length);

// ---- Parameters ------------------------------------------------------------------------------
enum LgParam : u8 {
  LG_TIMEOUT = 1,     // milliseconds of each wait for the message server
  LG_LB_TIMEOUT = 2,  // these two are only kept: each group brings its own
  LG_LB_REQUESTS = 3,
};
i32 LgSetParam(u8 number, u32 value);
i32 LgGetParam(u8 number, u32* value);

// Whether reading a plain server list also asks for J2EE engines. LgDetach switches it off.
void LgGetJ2eeInfo(bool wanted);

// ---- The attachment --------------------------------------------------------------------------
i32 LgIAttach(const VEM_UC* host, const VEM_UC* service);  // with a host, always a fresh one
i32 LgIDetach(const VEM_UC* host);                         // without a host it stays; answers 0
i32 LgAttach(const VEM_UC* host, const VEM_UC* service);
i32 LgDetach();
i32 LgIAllocAdm(const VEM_UC* host, const VEM_UC* service);  // keeps copies of the two

// ---- Inside a message server -----------------------------------------------------------------
// The library installs none of these. The name is for traces.
using LgListHook = i32 (*)(const vem_msxxlist** list, i32* count);
using LgServerFilter = bool (*)(const LgServerLbRec* server, i32 version, u32 argument);
using LgFavouriteFilter = bool (*)(const VEM_UC* address, const VEM_UC* port, i32 version,
                                   u32 argument);
using LgNameHook = i32 (*)(const VEM_UC* address, const VEM_UC* port, const VEM_UC** name);

// No program's call leads here yet.
// With this one there is no attachment, and named values come from this process's executor.
void LgMsGetList(LgListHook function, const VEM_UC* name);
void LgMsSetMsChkVhost(LgServerFilter function, const VEM_UC* name);
void LgMsSetMsChkVhost2(LgFavouriteFilter function, const VEM_UC* name);
void LgMsGetQap(LgNameHook function, const VEM_UC* name);
void LgMsGetNameByIpadr(LgNameHook function, const VEM_UC* name);

// ---- For the layer's own files ---------------------------------------------------------------
namespace logon_groups {

template <typename Function>
struct Hook {
  Function function;
  VEM_UC name[257];
};
struct Hooks {
  Hook<LgListHook> client_list;
  Hook<LgServerFilter> accepts_server;
  Hook<LgFavouriteFilter> accepts_favourite;
  Hook<LgNameHook> qap_name;
  Hook<LgNameHook> server_name;
  bool any;
};
inline constinit Hooks hooks = {};

i32 timeout();
bool probes_j2ee();

// For the time of one public operation. A failure is traced in its name.
class [[nodiscard]] Attachment {
 public:
  Attachment(const VEM_UC* operation, const VEM_UC* host, const VEM_UC* service);
  ~Attachment();
  Attachment(const Attachment&) = delete;
  Attachment& operator=(const Attachment&) = delete;

  const i32 rc;

 private:
  const VEM_UC* const host_;
};

// Each sets the thread's error information, or leaves that to LgSetErrInfo, and answers the LgCode.
using Place = std::source_location;
i32 fail(const VEM_UC* operation, i32 code, const VEM_UC* detail = u"",
         Place place = Place::current());
i32 fail_for_memory(const VEM_UC* operation, const VEM_UC* allocator, std::size_t bytes);
i32 fail_in_network(i32 ni_code);
i32 fail_in_client(i32 ms_code);
// The same after a question: a missing answer is LGETIMEOUT.
i32 fail_to_ask(const VEM_UC* operation, const VEM_UC* call, i32 ms_code);

// LGEINVAL with the text of the last argument that is missing, else 0.
struct Argument {
  const void* value;
  const VEM_UC* complaint;
};
i32 require(const VEM_UC* operation, std::initializer_list<Argument> arguments);

// These give null when memory is short, after fail_for_memory.
std::unique_ptr<VEM_UC[]> copy_of(const VEM_UC* operation, const VEM_UC* text);
template <typename Row>
std::unique_ptr<Row[]> zeroed_rows(const VEM_UC* operation, i32 count) {
  std::unique_ptr<Row[]> rows(new (std::nothrow) Row[count]());
  if (!rows) fail_for_memory(operation, u"mallocR", count * sizeof(Row));
  return rows;
}

// Whether a message server's text names one host. With a slash it would change the route that it
// is put into: add a hop, choose a port, or carry a router's password elsewhere.
bool is_plain_host(std::u16string_view text);

// For the arguments of a trace line.
const VEM_UC* shown_host(const VEM_UC* host);  // without the passwords of routers
using CodeName = message_server::Name;

}  // namespace logon_groups
