// group_lists.h
// A message server's logon groups ("classes") and application servers as lists, and its single
// named values. Rows belong to the layer, until the next reading of their kind or LgIFreeLists; an
// empty list has null for them. Results are LgCodes, and the LgI operations need an attachment.
#pragma once

#include "groups/group_layer.h"
#include "groups/named_values.h"

// Both lists; one whose rows are not asked for is not read.
i32 LgApplSrvInfo(const VEM_UC* host, const VEM_UC* service, LgServerRec** servers,
                  i32* server_count, LgClassRec** groups, i32* group_count);
i32 LgApplSrvInfoWithQap(const VEM_UC* host, const VEM_UC* service, LgServerQapRec** servers,
                         i32* server_count, LgClassQapRec** groups, i32* group_count);
i32 LgIFreeLists();  // all but the two of load balancing; answers 0
namespace logon_groups {
void free_all_lists();
}

// ---- Named values ----------------------------------------------------------------------------
// The first 20 units of a key count. LGENOENT when nothing is kept under it.
i32 LgGetInteger(const VEM_UC* host, const VEM_UC* service, const VEM_UC* key, i32 values[10]);
i32 LgGetShortText(const VEM_UC* host, const VEM_UC* service, const VEM_UC* key, VEM_UC text[41]);

// Asks for the integers or the text of a key, or without one for all. Other messages are passed
// over; a missing answer ends the connection, lest it count for the next question. The block is
// good until the next message.
i32 LgIGetAdm(const u8** block, i32* length, const VEM_UC* key, named_value::Type mode);

// ---- Groups ----------------------------------------------------------------------------------
// The one that the key names, or all.
i32 LgIClList(LgClassRec** rows, i32* count, const VEM_UC* key);
i32 LgIClListLb(LgGroupEntry** rows, i32* count, const VEM_UC* key);
i32 LgIClListQap(LgClassQapRec** rows, i32* count, const VEM_UC* key);
i32 LgClListBuf(LgClassRec** rows, i32* count, const u8* block, i32 length);

// From a name and the value behind it, as AdtlStrgRspGetText gives them. 1: of an unknown version.
i32 LgIFillLgList(LgClassRec* row, const VEM_UC* name, i32 name_length, i32 value_max);
i32 LgIFillLgListLb(LgGroupEntry* row, const VEM_UC* name, i32 name_length, i32 value_max);

// ---- Servers ---------------------------------------------------------------------------------
i32 LgIAsList(LgServerRec** rows, i32* count);
i32 LgIAsListLb(LgServerLbRec** rows, i32* count);  // two more questions for each server
i32 LgIAsListQap(LgServerQapRec** rows, i32* count);

void LgIDumpServer(LgServerRec* row, const vem_msxxlist* client);
// Adds "J2EE " to the types of a server that has such an engine. False: the question is not known.
bool LgIGetJ2eeInfo(LgServerRec* row);

// Writes '1' for each bit that is set, the top one first, into 32 units.
void LgIBitString(u32 mask, VEM_UC* text);

namespace logon_groups {

struct MaskText {  // for the arguments of a trace line
  explicit MaskText(u32 mask) { LgIBitString(mask, text); }
  VEM_UC text[33] = u"00000000000000000000000000000000";
};

}  // namespace logon_groups
