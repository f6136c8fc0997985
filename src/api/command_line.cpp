// The options of an open from a client's command line (zop/open_options.h).

#include "api/connect_string.h"
#include "api/partner_names.h"
#include "zop/open_options.h"

namespace {

constexpr TextView kOptionsWithValue = u"bcdghlpsux";

class OptionReader {
 public:
  OptionReader(ZOP_OPTIONS& options, ZOP_CONNOPT_CPIC& cpic, ZOP_CONNOPT_Y5ONLY& y5only,
               ZOP_CONNOPT_VERSION_3& version3)
      : options_(options), cpic_(cpic), y5only_(y5only), version3_(version3) {
    options.destination = kUnknownDestination;
    options.mode = ZOP_MODE_Y5ONLY;
    options.trace = 0;
    version3.use_dirodi = 0;
  }

  // How many arguments from here on make one option: 0 when this one is the program's own.
  int take(VEM_UC* const* arguments) {
    const TextView word = arguments[0];
    if (word.size() < 2 || word[0] != u'-') return 0;
    if (take_switch(word)) return 1;
    if (kOptionsWithValue.find(word[1]) == TextView::npos) return 0;
    const bool is_apart = word.size() == 2 && arguments[1];
    if (is_apart || word.size() > 2) take_value(word[1], is_apart ? arguments[1] : &word[2]);
    return is_apart ? 2 : 1;
  }

  void finish() {
    if (balanced_) {
      options_.mode = ZOP_MODE_VERSION_3;
      version3_.use_load_balancing = 1;
      version3_.lb_host = host_;
      version3_.lb_system_name = system_;
      version3_.lb_group = group_;
    }
    options_.connopt = &y5only_;
    if (options_.mode == ZOP_MODE_CPIC) options_.connopt = &cpic_;
    if (options_.mode == ZOP_MODE_VERSION_3) options_.connopt = &version3_;
  }

 private:
  bool take_switch(TextView word) {
    if (word == u"-balanced") {
      balanced_ = true;
    } else if (word == u"-debug") {
      options_.trace = ZOP_TRACE_DEBUG;
    } else if (word == u"-gui") {
      version3_.use_dirodi = 1;
      options_.mode = ZOP_MODE_VERSION_3;
    } else if (word[1] == u'2' || word[1] == u'3') {
      options_.mode = word[1] == u'2' ? ZOP_MODE_CPIC : ZOP_MODE_Y5ONLY;
    } else if (word[1] == u't') {
      options_.trace = 1;
    } else {
      return false;
    }
    return true;
  }

  // Callers rely on: -b is dropped with its value.
  void take_value(VEM_UC letter, const VEM_UC* value) {
    // clang-format off
    switch (letter) {
      case u'c': options_.client = value; break;
      case u'd': options_.destination = value; break;
      case u'l': options_.language = value; break;
      case u'p': options_.password = value; break;
      case u'u': options_.user = value; break;
      case u'g': group_ = y5only_.gateway_host = cpic_.gateway_host = value; break;
      case u'x': y5only_.gateway_service = cpic_.gateway_service = value; break;
      case u'h': host_ = y5only_.hostname = version3_.hostname = value; break;
      case u's': y5only_.sysnr = version3_.sysnr = system_number_in(system_ = value); break;
    }
    // clang-format on
  }

  ZOP_OPTIONS& options_;
  ZOP_CONNOPT_CPIC& cpic_;
  ZOP_CONNOPT_Y5ONLY& y5only_;
  ZOP_CONNOPT_VERSION_3& version3_;

  // -balanced gives three options another meaning, wherever it stands.
  bool balanced_ = false;
  const VEM_UC* host_ = nullptr;
  const VEM_UC* system_ = nullptr;
  const VEM_UC* group_ = nullptr;
};

}  // namespace

ZOP_RC ZopConnArgv3U(VEM_UC** argv, ZOP_OPTIONS* options, ZOP_CONNOPT_CPIC* cpic,
                     ZOP_CONNOPT_Y5ONLY* y5only, ZOP_CONNOPT_VERSION_3* version3) {
  if (!argv || !options || !cpic || !y5only || !version3) return ZOP_INVALID_PARAMETER;
  OptionReader reader(*options, *cpic, *y5only, *version3);
  VEM_UC** kept = argv;
  for (VEM_UC** next = argv; *next;) {
    if (const int taken = reader.take(next)) {
      next += taken;
    } else {
      *kept++ = *next++;
    }
  }
  *kept = nullptr;
  reader.finish();
  return ZOP_OK;
}

ZOP_RC ZopConnArgvU(VEM_UC** argv, ZOP_OPTIONS* options, ZOP_CONNOPT_CPIC* cpic,
                    ZOP_CONNOPT_Y5ONLY* y5only) {
  ZopThreadGlobals* thread = zop_get_globals();
  if (!thread) return ZOP_MEMORY_INSUFFICIENT;
  thread->argv_options = {};
  return ZopConnArgv3U(argv, options, cpic, y5only, &thread->argv_options);
}
