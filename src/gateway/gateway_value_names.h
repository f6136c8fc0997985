// gateway_value_names.h
// The codes, states and flags of a gateway as text, for traces. Without a buffer each answers an
// empty text.
#pragma once

#include "platform/types.h"

// Each puts the name, or the number when there is none, into the buffer and answers that text.
constexpr u32 kGwNameRoom = 30;
const VEM_UC* GwClientInfoText(u8 value, VEM_UC* buffer);
const VEM_UC* GwReqTypeText(u8 value, VEM_UC* buffer);
const VEM_UC* GwY5StateText(i32 value, VEM_UC* buffer);
const VEM_UC* GwRegStateText(i32 value, VEM_UC* buffer);
const VEM_UC* GwFunctionText(u8 value, VEM_UC* buffer);
const VEM_UC* GwConnStateText(i32 value, VEM_UC* buffer);
const VEM_UC* GwClientTypeText(u8 value, VEM_UC* buffer);  // a number or a letter; else "?"
const VEM_UC* GwWpStateText(u32 value, VEM_UC* buffer);
const VEM_UC* GwAsGwStateText(u8 value, VEM_UC* buffer);
const VEM_UC* GwMonCmdText(u8 value, VEM_UC* buffer);
const VEM_UC* GwSysStateText(i32 value, VEM_UC* buffer);
const VEM_UC* GwAppcReqText(u8 value, VEM_UC* buffer);
const VEM_UC* GwCmRcText(i32 value, VEM_UC* buffer);
const VEM_UC* GwRcText(i32 value, VEM_UC* buffer);  // the gateway's own; VemRcName knows others
const VEM_UC* GwConnTypeText(u8 value, VEM_UC* buffer);
const VEM_UC* GwNetStateText(i32 value, VEM_UC* buffer);
const VEM_UC* GwSwpStateText(i32 value, VEM_UC* buffer);

// Each puts the names of the bits that are set, the lowest first, into the buffer and answers it.
constexpr u32 kGwFlagsRoom = 151;
const VEM_UC* GwAcceptInfoText(u8 flags, VEM_UC* buffer);
const VEM_UC* GwAppcInfoText(u8 flags, VEM_UC* buffer);
const VEM_UC* GwAppcInfo2Text(u8 flags, VEM_UC* buffer);
const VEM_UC* GwAppcInfo3Text(u8 flags, VEM_UC* buffer);
const VEM_UC* GwVectorText(u8 flags, VEM_UC* buffer);
