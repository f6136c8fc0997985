// text16_calls.h
// The layer's calls for 16-bit text. Each does what its 8-bit twin does; sizes are in units. On the
// way in, a unit beyond ASCII becomes '#'.
#pragma once

#include "security/security_errors.h"
#include "security/security_records.h"

// secure_layer_start.h. The library's name is good until the thread asks for it again.
i32 QapInitU(i32 prg, const VEM_UC* ini_fname, u8* sec_avail, const void* unused);
i32 QapSetParamU(i32 type, const void* value, u32 length);
i32 QapGetParamU(i32 type, const void** value, u32* length);  // a value only for the library

// sessions.h
i32 QapSessionInitiatorU(QAP_HDL* session, u32 auth_type, u32 size_hint, const VEM_UC* target);
i32 QapSessionAcceptFromU(QAP_HDL* session, u32 size_hint, const VEM_UC* partner);
i32 QapGetIdentityU(QAP_HDL* session, VEM_UC* buffer, u32 size, u32 role, u8 check, u32* lifetime);
i32 QapGetAdapterNameU(QAP_HDL* session, u32 slot, VEM_UC* buffer, u32 size);  // cut to fit
i32 QapGetPeerAdapterNameU(QAP_HDL* session, VEM_UC* buffer, u32 size);        // cut to fit

// names_and_keys.h
i32 QapSetMyNameU(QAP_HDL* session, const VEM_UC* name);
i32 QapGetMyNameU(QAP_HDL* session, const VEM_UC** name);
i32 QapGetMyNameU_r(QAP_HDL* session, VEM_UC* buffer, u32 size);
i32 QapGetPeerNameU(QAP_HDL* session, const VEM_UC** name);
i32 QapAclKeyToNameU(const u8* key, u32 length, const VEM_UC** name);
i32 QapAclKeyToNameU_r(const u8* key, u32 length, VEM_UC* buffer, u32 size);
i32 QapNameToAclKeyU(const VEM_UC* name, const u8** key, u32* length);
i32 QapNameToAclKeyU_r(const VEM_UC* name, u8* buffer, u32 size, u32* length);

// security_errors.h. Texts without a buffer are good until the thread's next call of the same
// function. The _r forms cut to fit and answer the buffer, or null when there is no text.
const VEM_UC* QapErrNameU(i32 code);
const VEM_UC* QapErrTextU(i32 code);
const VEM_UC* QapErrNameU_r(i32 code, VEM_UC* buffer, u32 size);
const VEM_UC* QapErrTextU_r(i32 code, VEM_UC* buffer, u32 size);
bool QapGetErrorTextU(QAP_HDL* session, i32 number, VEM_UC* buffer, u32 size);
using QAP_ERROR_INFO_U = QapErrorInfo<VEM_UC>;
i32 QapErrorInformationU(QAP_HDL* session, i32 code, QAP_ERROR_INFO_U* info);
