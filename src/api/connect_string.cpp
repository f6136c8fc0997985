#include "api/connect_string.h"

#include "api/connect_log.h"
#include "api/protection_wish.h"
#include "base/protection_keywords.h"
#include "core/connection_memory.h"
#include "core/last_error.h"
#include "core/settings.h"
#include "text/character_classes.h"

namespace {

constexpr VEM_UC kNoDigit = u'?';

// ---- The keywords ------------------------------------------------------------------------------
// The type of a field says how it keeps a value.
OptionResult keep(VEM_UC& field, TextView value) {
  field = value[0];
  return kOptionRead;
}
template <std::size_t N>
OptionResult keep(VEM_UC (&field)[N], TextView value) {
  set_text(field, value);
  return kOptionRead;
}
OptionResult keep(OwnedText& field, TextView value) {
  return zop_assign(field, value) ? kOptionRead : kOptionNoMemory;
}

template <auto kField>
OptionResult into(ZopConnectParams& params, TextView value) {
  return keep(params.*kField, value);
}

// For names that would lead elsewhere if they were cut.
template <auto kField>
OptionResult whole(ZopConnectParams& params, TextView value) {
  const bool fits = without_trailing_blanks(value).size() < std::size(params.*kField);
  return fits ? keep(params.*kField, value) : kOptionTooLong;
}

// For protection: the first unit of "01" or "ON" would count as "off", that of "03" as none.
template <auto kField>
OptionResult into_digit(ZopConnectParams& params, TextView value) {
  value = without_leading_blanks(without_trailing_blanks(value));
  params.*kField = value.empty() ? u'\0' : value.size() == 1 ? value[0] : kNoDigit;
  return kOptionRead;
}

struct Keyword {
  TextView name;
  OptionResult (*store)(ZopConnectParams& params, TextView value);  // null: it is refused
  const VEM_UC* mask = nullptr;                                     // for a secret in the log
};

constexpr const VEM_UC* kPassword = u"*******";
constexpr const VEM_UC* kCredential = u"...";

using Params = ZopConnectParams;
constexpr Keyword kKeywords[] = {
    {u"VEMLOGON_ID", whole<&Params::vemlogon_id>},
    {u"TYPE", into<&Params::type>},
    {u"TRUSTED", into<&Params::trusted>},
    {u"CLIENT", whole<&Params::client>},
    {u"USER", into<&Params::user>},
    {u"PASSWD", into<&Params::passwd>, kPassword},
    {u"NEWPASS", into<&Params::newpass>, kPassword},
    {u"LANG", into<&Params::lang>},
    {u"LCHECK", into<&Params::lcheck>},
    {u"TRACE", into<&Params::trace>},
    {u"DEST", whole<&Params::dest>},
    {u"GWHOST", whole<&Params::gwhost>},
    {u"GWSERV", whole<&Params::gwserv>},
    {u"TPNAME", whole<&Params::tpname>},
    {u"TPHOST", whole<&Params::tphost>},
    {u"Y5NAME", whole<&Params::y5name>},
    {u"MSHOST", whole<&Params::mshost>},
    {u"GROUP", whole<&Params::group>},
    {u"ASHOST", whole<&Params::ashost>},
    {u"SYSNR", whole<&Params::sysnr>},
    {u"USE_DIRODI", into<&Params::use_dirodi>},
    {u"OXIL_DEBUG", into<&Params::oxil_debug>},
    {u"OXIL_DEBUG_EXT", into<&Params::oxil_debug_ext>},
    {u"QAP_MODE", into_digit<&Params::qap_mode>},
    {u"QAP_QOP", into_digit<&Params::qap_qop>},
    {u"QAP_LIB", whole<&Params::qap_lib>},
    {u"QAP_MYNAME", whole<&Params::qap_myname>},
    {u"QAP_PARTNERNAME", whole<&Params::qap_partnername>},
    {u"GRT_DATA", whole<&Params::grt_data>},
    {u"XML", into<&Params::xml>},
    {u"MYVEMSSO", nullptr, kCredential},
    {u"MYVEMSSO2", into<&Params::myvemsso2>, kCredential},
    {u"GETSSO1", into<&Params::getsso1>},
    {u"GETSSO2", into<&Params::getsso2>},
    {u"CODEPAGE", into<&Params::codepage>},
    {u"PCS", into<&Params::pcs>},
    {u"ICCE", into<&Params::icce>},
    {u"CFIT", into<&Params::cfit>},
    {u"X509CERT", into<&Params::x509cert>, kCredential},
    {u"EXTIDDATA", into<&Params::extiddata>, kCredential},
    {u"EXTIDTYPE", into<&Params::extidtype>},
    {u"COMM_CP", into<&Params::comm_cp>},
    {u"WAN_CONN", into<&Params::wan_conn>},
    {u"ALIAS_USER", into<&Params::alias_user>},
    {u"MSSERV", whole<&Params::msserv>},
    {u"PROFILE_NAME", whole<&Params::profile_name>},
    {u"IDLE_TIMEOUT", into<&Params::idle_timeout>},
    {u"TOUPPER", into<&Params::toupper>},
};

const Keyword* find_keyword(TextView key) {
  const Keyword* found = std::ranges::find(kKeywords, key, &Keyword::name);
  return found != std::end(kKeywords) ? found : nullptr;
}

// ---- The grammar -------------------------------------------------------------------------------
constexpr TextView kBlanks = u" \t\r\n";
constexpr TextView kSeparators = u" \t\r\n,;";
constexpr TextView kKeyEnds = u" \t\r\n,;=:";

bool is_one_of(VEM_UC unit, TextView units) { return units.find(unit) != units.npos; }

void skip(const VEM_UC*& at, TextView units) {
  while (is_one_of(*at, units)) ++at;
}

TextView take_until(const VEM_UC*& at, TextView ends) {
  const VEM_UC* const start = at;
  while (*at != 0 && !is_one_of(*at, ends)) ++at;
  return {start, at};
}

void put_key(TextView name, OptionKey& key) {
  *std::ranges::transform(name, key, toupperU16).out = 0;
}

// In "TRACE= QAP_MODE=1" the value has been left out, and the next pair would be lost in its place.
bool begins_pair(const VEM_UC* at) {
  const TextView name = take_until(at, kKeyEnds);
  OptionKey key;
  if (name.size() >= std::size(key)) return false;
  put_key(name, key);
  skip(at, kBlanks);
  return is_one_of(*at, u"=:") && find_keyword(key);
}

// ---- The whole string --------------------------------------------------------------------------
i32 refuse_grammar(OptionResult result, const VEM_UC* key, ZOP_ERROR_INFO_EX* error) {
  // What is no keyword may be the rest of a password that holds a blank.
  const bool is_rest = key[0] != 0 && !find_keyword(key);
  if (is_rest) key = kPassword;
  switch (result) {
    case kOptionNoMemory:
      zop_refuse_open(error, u"No memory for the value of ID '%s'", key);
      error->group = ZOP_ERROR_RESOURCE;
      set_text(error->key, zop_error_group_key(error->group));
      return 1;
    case kOptionQuoteMissing:
      return zop_refuse_open(error, u"Missing second \" in value for ID '%s='", key);
    case kOptionTooLong:
      return zop_refuse_open(error, u"Max. length for ID/Value exceeded '%s...'", key);
    default:
      return zop_refuse_open(error, u"Value for ID '%s' not found%s", key,
                             is_rest ? u"; a value with blanks needs double quotes" : u"");
  }
}

i32 read_pairs(const VEM_UC* cursor, ZopConnectParams& params, ZOP_ERROR_INFO_EX* error,
               VEMIsHandle* log) {
  OptionKey key = {};
  Wiped<OptionValue> value;
  OptionResult result;
  while ((result = zop_next_option(&cursor, key, *value)) == kOptionRead) {
    const Keyword* keyword = find_keyword(key);
    if (const VEM_UC* meant = keyword ? nullptr : protection_keyword(key)) {
      return zop_refuse_open(error, u"%s is misspelt in connect_param in ZopOpenEx", meant);
    }
    if (keyword && !keyword->store) return 1;  // Callers rely on: no message comes with it.
    if (keyword && (result = keyword->store(params, *value)) != kOptionRead) break;
    zop_log_pair(key, *value, log);
  }
  return result == kOptionsEnded ? 0 : refuse_grammar(result, key, error);
}

i32 check_values(const ZopConnectParams& params, ZOP_ERROR_INFO_EX* error) {
  if (params.pcs != 0 && !is_one_of(params.pcs, u"12")) {
    return zop_refuse_open(
        error, u"Wrong value for PCS parameter: %c, but allowed are only 1 and 2", params.pcs);
  }
  if (params.icce != 0 && !is_one_of(params.icce, u"01")) {
    return zop_refuse_open(
        error, u"Wrong value for ICCE parameter: %c, but allowed are only 0 and 1", params.icce);
  }
  if (params.qap_mode != 0 && !is_one_of(params.qap_mode, u"01")) {
    return zop_refuse_open(error, u"QAP_MODE value invalid. Valid are only 1 and 0");
  }
  const bool lacks_type = params.extiddata.data && params.extidtype[0] == 0;
  return lacks_type ? zop_refuse_missing(error, u"EXTIDTYPE") : 0;
}

i32 fall_back_from_fast_local(ZopConnectParams& params, ZOP_ERROR_INFO_EX* error,
                              VEMIsHandle* log) {
  const VEM_UC* host = zop_settings.fallback_host;
  const VEM_UC* number = zop_settings.fallback_sysnr;
  if (!host || !number) return 0;
  params.type = u'3';
  set_text(params.ashost, host);
  if (const OptionResult result = whole<&Params::sysnr>(params, number); result != kOptionRead) {
    return refuse_grammar(result, u"SYSNR", error);
  }
  set_text(params.profile_name, {});
  zop_log_write(u"\n\n", log, u"Initialize FZOP-Fallback> TYPE=3 ASHOST=");
  zop_log_write_route(params.ashost, log, u" SYSNR =");
  zop_log_write(params.sysnr, log, u"\n\n");
  return 0;
}

}  // namespace

ZopConnectParams::~ZopConnectParams() {
  for (OwnedText* credential : {&myvemsso2, &x509cert, &extiddata}) zop_release(*credential);
  wipe_bytes(this, sizeof *this);  // a host may be a route with a router's password
}

OptionResult zop_next_option(const VEM_UC** cursor, OptionKey& key, OptionValue& value) {
  const VEM_UC* at = *cursor;
  skip(at, kSeparators);
  if (*at == 0) return kOptionsEnded;

  const TextView name = take_until(at, kKeyEnds);
  if (name.size() >= std::size(key)) return kOptionTooLong;
  if (is_one_of(*at, kBlanks)) {
    skip(at, kBlanks);
    if (*at == 0) return kOptionValueMissing;
  }
  if (is_one_of(*at, u"=:")) ++at;
  put_key(name, key);

  skip(at, kBlanks);
  const bool quoted = *at == u'"';
  if (!quoted && is_one_of(at[-1], kBlanks) && begins_pair(at)) return kOptionValueMissing;
  if (quoted) ++at;
  const TextView text = take_until(at, quoted ? u"\"" : kSeparators);
  if (text.size() >= std::size(value)) return kOptionTooLong;
  if (quoted && *at == 0) return kOptionQuoteMissing;
  if (text.empty() || (!quoted && hides_protection(text))) return kOptionValueMissing;
  *std::ranges::copy(text, value).out = 0;
  *cursor = *at != 0 ? at + 1 : at;
  return kOptionRead;
}

void zop_log_pair(const VEM_UC* key, const VEM_UC* value, VEMIsHandle* log, bool is_known) {
  const Keyword* keyword = find_keyword(key);
  if (!keyword && !is_known) key = value = kPassword;
  const VEM_UC* const mask = keyword ? keyword->mask : nullptr;
  if (zop_log_write_route(key, log, u"=") != 0) return;
  zop_log_write_route(mask ? mask : value, log, u" ");
}

i32 zop_refuse_missing(ZOP_ERROR_INFO_EX* error, const VEM_UC* keyword) {
  return zop_refuse_open(error, u"Missing %s=... in connect_param in ZopOpenEx", keyword);
}

i32 zop_openex_parse(const VEM_UC* connect_string, ZopConnectParams* params,
                     ZOP_ERROR_INFO_EX* error, VEMIsHandle* log) {
  zop_log_write(u" Got following connect_param string: ", log, u"\n   ");
  if (*connect_string == u'\uFEFF') ++connect_string;  // as some editors begin a text
  if (read_pairs(connect_string, *params, error, log) != 0) return 1;
  zop_log_write(u"\n", log, nullptr);
  if (check_values(*params, error) != 0) return 1;
  if (params->type == u'F' && fall_back_from_fast_local(*params, error, log) != 0) return 1;
  const bool lacks_profile = params->type == u'F' && params->profile_name[0] == 0;
  return lacks_profile ? zop_refuse_missing(error, u"PROFILE_NAME") : 0;
}
