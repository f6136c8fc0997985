// connect_string.h
// Reads the keyword=value pairs of ZopOpenExU into a record. connect_options.h gives them meaning.
#pragma once

#include "core/control_block.h"
#include "core/last_error.h"
#include "text/formatted_text.h"
#include "zop/errors.h"
#include "zop/stream_files.h"

constexpr u32 kLongestConnectString = 13'830;

// What stands in where an open names none.
constexpr VEM_UC kUnknownDestination[] = u"<unknown>";
constexpr VEM_UC kPublicGroup[] = u"PUBLIC";
constexpr VEM_UC kNoClient[] = u"XXX";

// A field for each keyword, named as it. An array is a string, a single unit the first one of the
// value; both are 0 when the keyword is not given. Strings that say where the connection leads are
// whole, others are cut to their fields.
struct ZopConnectParams {
  ZopConnectParams() = default;
  ZopConnectParams(const ZopConnectParams&) = delete;
  ZopConnectParams& operator=(const ZopConnectParams&) = delete;
  ~ZopConnectParams();  // wipes all of it, and frees the secrets that no connection has taken

  VEM_UC vemlogon_id[256] = {};  // an entry of the logon file, for the fields left empty
  VEM_UC type = 0;               // '3' or '2' a system, 'E' a program, 'F' fast local
  VEM_UC trusted = 0;
  VEM_UC client[4] = {};
  VEM_UC user[13] = {};
  VEM_UC passwd[9] = {};
  VEM_UC newpass[9] = {};
  VEM_UC lang[3] = {};
  VEM_UC lcheck = 0;
  VEM_UC trace = 0;
  VEM_UC dest[33] = {};
  VEM_UC gwhost[2049] = {};
  VEM_UC gwserv[33] = {};
  VEM_UC tphost[33] = {};
  VEM_UC tpname[65] = {};
  VEM_UC y5name[101] = {};
  VEM_UC mshost[2049] = {};
  VEM_UC msserv[14] = {};
  VEM_UC group[65] = {};
  VEM_UC ashost[2049] = {};
  VEM_UC sysnr[3] = {};
  VEM_UC use_dirodi = 0;
  VEM_UC oxil_debug = 0;
  VEM_UC oxil_debug_ext = 0;
  VEM_UC qap_mode = 0;  // '0' or '1'
  VEM_UC qap_qop = 0;
  VEM_UC qap_lib[257] = {};
  VEM_UC qap_myname[257] = {};
  VEM_UC qap_partnername[257] = {};
  VEM_UC grt_data[101] = {};  // the route of a front end
  VEM_UC xml[3] = {};
  OwnedText myvemsso2 = {};  // a logon ticket
  VEM_UC getsso1 = 0;        // means nothing any more
  VEM_UC getsso2 = 0;
  VEM_UC codepage = 0;  // means nothing: the program's texts have 16 bits
  VEM_UC pcs = 0;       // the partner's bytes a character
  VEM_UC icce = 0;      // ignore errors of conversion, and write cfit
  VEM_UC cfit[8] = {};
  OwnedText x509cert = {};
  OwnedText extiddata = {};
  VEM_UC extidtype[3] = {};
  VEM_UC comm_cp[5] = {};
  VEM_UC wan_conn = 0;
  VEM_UC alias_user[41] = {};
  VEM_UC profile_name[512] = {};
  VEM_UC idle_timeout[11] = {};
  VEM_UC toupper = 0;
};

// Fills a fresh record, and writes the pairs without their secrets into the log, which may be null.
// 0, or 1 with the reason as the error's message and the thread's.
i32 zop_openex_parse(const VEM_UC* connect_string, ZopConnectParams* params,
                     ZOP_ERROR_INFO_EX* error, VEMIsHandle* log);

// One pair as it stands in the log. The key is in upper case. A pair that neither connect strings
// nor the caller know is hidden: both sides may be parts of a password.
void zop_log_pair(const VEM_UC* key, const VEM_UC* value, VEMIsHandle* log, bool is_known = false);

// How each step of ZopOpenExU fails: the text becomes the error's message and the thread's. 1.
template <class... A>
i32 zop_refuse_open(ZOP_ERROR_INFO_EX* error, Format<A...> format, A... arguments) {
  snprintfTruncU16(error->message, std::size(error->message), format, arguments...);
  zop_set_message(u"%s", error->message);
  zop_set_error_group(error->group);
  return 1;
}
i32 zop_refuse_missing(ZOP_ERROR_INFO_EX* error, const VEM_UC* keyword);

// ---- The grammar -------------------------------------------------------------------------------
using OptionKey = VEM_UC[22];
using OptionValue = VEM_UC[8699];

enum OptionResult : i32 {
  kOptionRead = 0,
  kOptionsEnded = 1,
  kOptionValueMissing = 2,
  kOptionTooLong = 3,
  kOptionQuoteMissing = 4,
  kOptionNoMemory = 5,  // for a value that zop_openex_parse keeps
};

// Reads one pair, its key in upper case, and moves the cursor behind it.
// Callers rely on: a key that is too long, or that only blanks follow, leaves the old one there.
OptionResult zop_next_option(const VEM_UC** cursor, OptionKey& key, OptionValue& value);
