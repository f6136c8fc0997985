// secure_names.h
// Asks a message server under which name an application server protects its connections (its Qap
// name), and which server has an address. A name is good until the next such question. Results are
// LgCodes unless said otherwise; the third argument of the first three is not read.
#pragma once

#include "groups/group_layer.h"

// Of a group's favourite; address and port point into the class list.
i32 LgGroupToAdrQap(const VEM_UC* host, const VEM_UC* service, const void*, const VEM_UC* group,
                    const VEM_UC** address, const VEM_UC** port, const VEM_UC** qap_name);
i32 LgAdrToQapName(const VEM_UC* host, const VEM_UC* service, const void*, const VEM_UC* address,
                   const VEM_UC* port, const VEM_UC** qap_name);
i32 LgApplSrvQapname(const VEM_UC* host, const VEM_UC* service, const void*, const VEM_UC* server,
                     const VEM_UC** qap_name);

// What the three rest on, with and without an attachment of its own. It asks by whatever is not
// null, and the last answer counts.
i32 LgIQapAdr(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, const VEM_UC* address,
              const VEM_UC* port, const VEM_UC* server, const VEM_UC** group_address,
              const VEM_UC** group_port, const VEM_UC** qap_name);
i32 LgIQapAdr2(const VEM_UC* group, const VEM_UC* address, const VEM_UC* port, const VEM_UC* server,
               const VEM_UC** group_address, const VEM_UC** group_port, const VEM_UC** qap_name);

// When the question itself fails, these two answer the code of the message-server client.
i32 LgIGetQapname(const VEM_UC** qap_name, const VEM_UC* address, const VEM_UC* port);
i32 LgAdrPortToName(const VEM_UC* host, const VEM_UC* service, const VEM_UC* address,
                    const VEM_UC* port, const VEM_UC** name);
