// secure_layer_start.h
// Starts and stops the secure network layer, once for the whole process: reads its settings, loads
// the GSS-API library, and tests the own credentials where the program type needs them.
//
//   QAP_LIB            the library, unless QapSetParam or the parameter qap/gssapi_lib names one
//   QAP_QOP            the protection to use, 1 to 3 (3)
//   QAP_REF_WATERMARK  seconds before a context's end from which it is renewed, 600 to 21600 (600)
//   QAP_CTX_LIFETIME   seconds to ask for a context; 0 leaves it to the mechanism (indefinite)
#pragma once

#include "security/security_records.h"

// Program types are 0 to 8 (QapProgramType). Parameters come from the ini file's section [qap], or
// without a file from the profile. *sec_avail tells whether sessions can be protected: the layer
// may also start inactive. A failed start leaves nothing behind; after one that succeeded, further
// calls change nothing.
i32 QapInit(i32 prg, const char* ini_fname, u8* sec_avail, const void* unused);

// Sessions that are left can only be ended, after the next start.
i32 QapDone();

enum QapParam : i32 {
  QAP_PARAM_LIBRARY = 1,  // the name of the GSS-API library; null or empty: as configured
  QAP_PARAM_ADAPTER = 2,  // the adapter's short name, with its id as length; cannot be set
};
i32 QapSetParam(i32 type, const void* value, u32 length);  // only before the start
i32 QapGetParam(i32 type, const void** value, u32* length);
