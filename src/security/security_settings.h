// security_settings.h
// What the layer's start reads from the environment and from parameters. Under the layer's lock;
// all that reads may throw std::bad_alloc.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/ini_files.h"
#include "security/security_records.h"

struct QapParameter {
  std::string text;
  i32 value;   // the number that the text begins with; without one, that of the default
  bool found;  // else it is the default
};

// The parameters of the section "qap": those of an ini file, or without one those of the profile.
class QapParameters {
 public:
  explicit QapParameters(const char* ini_file);
  QapParameter QapIProfileParam(const char* key, const char* default_text) const;

 private:
  std::optional<IniFile> file_;
};

// Into the state of the process: the refresh watermark, the lifetime of contexts, and the QOP
// limits as they are when no parameter changes them.
void read_security_environment() REQUIRES(qap_lock);
// Changes these limits. Missing parameters are traced only when asked for.
void read_protection_limits(const QapParameters& parameters, bool trace_defaults)
    REQUIRES(qap_lock);

// Those of the process, or before the layer has started those that a client's or a server's start
// would set. Servers heed no parameters.
QapQopLimits expected_limits(bool serves);

// ---- The name of the GSS-API library -----------------------------------------------------------
// Later ones win.
enum class LibrarySource { kNone, kBuiltIn, kEnvironment, kParameter, kCaller };

struct LibraryName {
  char text[1024];
  LibrarySource source;
};

// Chosen at the first call, and kept for the process.
const LibraryName& QapIGssapiLibName(const QapParameters& parameters) REQUIRES(qap_lock);
// Null or empty: it is to be chosen anew. QAPERR_NO_RESOURCE for one that is too long.
i32 QapISetGssapiLibName(const char* name) REQUIRES(qap_lock);
const char* source_name(LibrarySource source);

// A terminated copy of at most so many bytes, or below 1 of the whole text. Null without memory.
std::unique_ptr<char[]> QapStrDup(const char* text, i32 count);
