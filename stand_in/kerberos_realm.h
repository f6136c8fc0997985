// kerberos_realm.h
// A real Kerberos realm, ZOP.TEST, for one test: a folder of its own and a key server on a free
// loopback port, which ends with this object or with the process. The environment points the
// Kerberos library to it, so make it before any thread that reads the environment.
//
// Its users are alice and bob. The process can accept as server, as other and as host/localhost.
#pragma once

#include <filesystem>
#include <string>

namespace stand_in {

constexpr char kKerberosLibrary[] = "libgssapi_krb5.so.2";

class KerberosRealm {
 public:
  // Throws std::runtime_error with what the realm's tools said.
  explicit KerberosRealm(int ticket_seconds = 36000);
  ~KerberosRealm() { stop(); }
  KerberosRealm(const KerberosRealm&) = delete;
  KerberosRealm& operator=(const KerberosRealm&) = delete;

  // Whose tickets the process uses from now on: alice's at first. An unknown user has none.
  void log_on(const std::string& user) const;

 private:
  void write_settings(int port, int ticket_seconds) const;
  void create_principals() const;
  bool start_key_server();
  [[noreturn]] void fail(const std::string& what) const;
  void stop();

  std::filesystem::path folder_;
  int key_server_ = -1;  // its process
};

}  // namespace stand_in
