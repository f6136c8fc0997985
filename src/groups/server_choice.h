// server_choice.h
// To which application server the next logon of a group goes. The members of a group and their
// qualities are read from the message server and kept for as many seconds and logons as it says.
// Each choice takes the member of the highest quality and lowers it; in a round robin all start
// equal, in a random order. A group without such figures, or without a fit member, gets its
// favourite. For the group "_A_N_Y_" the message server chooses.
//
// Results are LgCodes. The buffers have the sizes of group_rows.h, and the port is in host byte
// order. Release, whether load balancing has chosen, and the server's name may be null.
#pragma once

#include "groups/group_layer.h"

i32 LgGroup(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, VEM_UC* address,
            u16* port, VEM_UC* release, bool* is_balanced, VEM_UC* name);
// Among the servers that have a Qap name.
i32 LgGroupQap(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, VEM_UC* address,
               u16* port, VEM_UC* release, VEM_UC* qap_name, bool* is_balanced, VEM_UC* name);

// Whether the group's last reading still holds, also that of its servers' Qap names if these are
// wanted, so that a choice asks nobody.
bool LgIsStored(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, bool wants_qap);

// A version from 0 on goes to the filter hooks with its argument, and has an entry of its own.
i32 LgGroupV(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, i32 version,
             u32 argument, VEM_UC* address, u16* port, VEM_UC* release, bool* is_balanced,
             VEM_UC* name);
i32 LgGroupQapV(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, i32 version,
                u32 argument, VEM_UC* address, u16* port, VEM_UC* release, VEM_UC* qap_name,
                bool* is_balanced, VEM_UC* name);

// Here every result may be null. An entry that is asked for stays in the table after a balanced
// choice, and its members need no Qap name.
i32 LgGroupNoChk(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, VEM_UC* address,
                 u16* port, VEM_UC* release, VEM_UC* qap_name, bool* is_balanced, VEM_UC* name,
                 LgGroupEntry** entry);
i32 LgIGroup(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, VEM_UC* address,
             u16* port, VEM_UC* release, VEM_UC* qap_name, bool* is_balanced, VEM_UC* name,
             LgGroupEntry** entry, i32 version, u32 argument);
