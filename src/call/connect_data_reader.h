// connect_data_reader.h
// What a partner tells of itself: who it is, which conversation this is, and what it wishes. All of
// it goes into the connection. How it writes its data is read by partner_format_reader.h.
#pragma once

#include "call/receive_descriptor.h"

enum ConnectMode : u32 {
  kConnectIgnored = 0,
  kConnectFunctionName = 1,
  kConnectSignOn = 2,
  kConnectIgnoredMark = 3,
  kConnectSignOnMode = 4,
  kConnectData = 5,
};

// Both set *skip when they have left the container's data unread. The second is kConnectData.
GetCode zop_read_connect(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 length,
                         ConnectMode mode, bool* skip);
GetCode zop_read_connect_data(ZOP_HANDLE handle, u32 id, u32 length, bool* skip);

// The first UUID is taken over; another one is ZOPGET_INVALID, unless ZOP_NO_UUID_CHECK is set.
GetCode ox_zopcheck_uuid(ZOP_HANDLE handle, u32 length);

GetCode ox_zopsetguicp(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length);
GetCode ox_zopset_mdmpcplist(ZOP_HANDLE handle, u32 length);
GetCode zop_read_partner_flag(ZOP_HANDLE handle, u32 length);
GetCode ox_zopidle_timeout(ZOP_HANDLE handle, u32 length);
GetCode ox_zopReceiveSso2String(ZOP_HANDLE handle, u32 length);  // a ticket that it has issued
