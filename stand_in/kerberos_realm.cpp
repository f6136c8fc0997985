#include "stand_in/kerberos_realm.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "stand_in/link.h"

namespace stand_in {
namespace {

int free_port() {
  std::uint16_t port = 0;
  close(listen_on_loopback(&port));
  return port;
}

std::string log_in(const std::filesystem::path& folder) {
  std::ostringstream text;
  text << std::ifstream(folder / "log").rdbuf();
  return text.str();
}

// Starts a program in the folder, where it reads "commands" and writes to "log". It does not
// outlive the calling thread. Its words are read, so they must be English.
int start(const std::filesystem::path& folder, std::vector<const char*> arguments) {
  arguments.insert(arguments.begin(), {"/usr/bin/env", "LC_ALL=C"});
  arguments.push_back(nullptr);
  const int parent = getpid();
  const int child = fork();
  if (child < 0) throw std::runtime_error("no process for the Kerberos realm");
  if (child > 0) return child;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (getppid() == parent && chdir(folder.c_str()) == 0) {
    const int log = open("log", O_WRONLY | O_CREAT | O_APPEND, 0600);
    dup2(open("commands", O_RDONLY), STDIN_FILENO);
    dup2(log, STDOUT_FILENO);
    dup2(log, STDERR_FILENO);
    execv(arguments[0], const_cast<char* const*>(arguments.data()));
  }
  _exit(127);
}

bool succeeds(int process) {
  int status = -1;
  while (waitpid(process, &status, 0) < 0 && errno == EINTR) {
  }
  return status == 0;
}

void set_variable(const char* name, const std::string& value) { setenv(name, value.c_str(), 1); }

}  // namespace

KerberosRealm::KerberosRealm(int ticket_seconds) {
  // It stays for good: unloaded, it loses what it remembers of a thread's errors, and a leak
  // checker would blame the test.
  dlopen(kKerberosLibrary, RTLD_NOW | RTLD_NODELETE);
  std::string name = std::filesystem::temp_directory_path() / "zop_realm_XXXXXX";
  if (mkdtemp(name.data()) == nullptr) throw std::runtime_error("no folder for the Kerberos realm");
  folder_ = name;
  set_variable("KRB5_CONFIG", folder_ / "krb5.conf");
  set_variable("KRB5_KDC_PROFILE", folder_ / "kdc.conf");
  set_variable("KRB5_KTNAME", folder_ / "server.keytab");
  set_variable("KRB5RCACHENAME", "none:");
  log_on("alice");
  try {
    write_settings(free_port(), ticket_seconds);
    create_principals();
    for (int attempt = 0; attempt < 5; ++attempt) {  // somebody else may take the port first
      write_settings(free_port(), ticket_seconds);
      if (start_key_server()) return;
    }
    fail("krb5kdc");
  } catch (...) {
    stop();
    throw;
  }
}

void KerberosRealm::log_on(const std::string& user) const {
  set_variable("KRB5_CLIENT_KTNAME", folder_ / (user + ".keytab"));
  set_variable("KRB5CCNAME", folder_ / (user + ".tickets"));
}

void KerberosRealm::write_settings(int port, int ticket_seconds) const {
  const std::string address = "127.0.0.1:" + std::to_string(port);
  std::ofstream(folder_ / "krb5.conf") << "[libdefaults]\n"
                                       << "default_realm = ZOP.TEST\n"
                                       << "dns_lookup_kdc = false\n"
                                       << "dns_canonicalize_hostname = false\n"
                                       << "qualify_shortname = \"\"\n"
                                       << "rdns = false\n"
                                       << "udp_preference_limit = 1\n"
                                       << "ticket_lifetime = " << ticket_seconds << "s\n"
                                       << "[realms]\n"
                                       << "ZOP.TEST = {\n"
                                       << "kdc = " << address << "\n"
                                       << "}\n"
                                       << "[domain_realm]\n"
                                       << "localhost = ZOP.TEST\n";
  std::ofstream(folder_ / "kdc.conf") << "[kdcdefaults]\n"
                                      << "kdc_listen = " << address << "\n"
                                      << "kdc_tcp_listen = " << address << "\n"
                                      << "[realms]\n"
                                      << "ZOP.TEST = {\n"
                                      << "database_name = " << folder_ / "principal"
                                      << "\n"
                                      << "key_stash_file = " << folder_ / "stash"
                                      << "\n"
                                      << "acl_file = " << folder_ / "acl"
                                      << "\n"
                                      << "supported_enctypes = aes256-cts:normal\n"
                                      << "}\n"
                                      << "[logging]\n"
                                      << "default = STDERR\n";
}

void KerberosRealm::create_principals() const {
  const std::pair<const char*, const char*> keytabs[] = {{"alice", "alice"},
                                                         {"bob", "bob"},
                                                         {"server", "server"},
                                                         {"other", "server"},
                                                         {"host/localhost", "server"}};
  std::ofstream commands(folder_ / "commands");
  for (const auto& [principal, keytab] : keytabs) {
    commands << "addprinc -randkey " << principal << "\n"
             << "ktadd -norandkey -k " << keytab << ".keytab " << principal << "\n";
  }
  commands.close();
  if (!succeeds(start(folder_, {"/usr/sbin/kdb5_util", "create", "-s", "-P", "master"}))) {
    fail("kdb5_util");
  }
  if (!succeeds(start(folder_, {"/usr/sbin/kadmin.local"}))) fail("kadmin.local");
}

bool KerberosRealm::start_key_server() {
  key_server_ = start(folder_, {"/usr/sbin/krb5kdc", "-n"});
  for (int waited_ms = 0; waited_ms < 60'000; waited_ms += 2) {
    if (waitpid(key_server_, nullptr, WNOHANG) != 0) {
      key_server_ = -1;
      return false;
    }
    // Its own word: whoever listens at the port may be somebody who came first.
    if (log_in(folder_).find("commencing operation") != std::string::npos) return true;
    usleep(2000);
  }
  fail("krb5kdc");
}

void KerberosRealm::fail(const std::string& what) const {
  throw std::runtime_error(what + " failed (packages krb5-kdc and krb5-admin-server):\n" +
                           log_in(folder_));
}

void KerberosRealm::stop() {
  if (key_server_ > 0) {
    kill(key_server_, SIGKILL);
    succeeds(key_server_);
  }
  std::error_code ignored;
  std::filesystem::remove_all(folder_, ignored);
}

}  // namespace stand_in
