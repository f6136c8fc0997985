// application_server.h
// The system behind the stand-in gateway: it takes any logon and serves the functions it is given.
// It speaks the client's dialect and asks for plain table lines without deltas.
#pragma once

#include <functional>
#include <map>

#include "stand_in/wire.h"

namespace stand_in {

struct Table {
  std::uint32_t width = 0;
  std::vector<Bytes> lines;
};

struct Values {
  std::map<std::string, Bytes> parameters;
  std::map<std::string, Table> tables;
};

struct Call : Values {
  std::string function;
  std::string user, client, language;  // as the conversation has signed on
  std::size_t char_size = 1;

  // ASCII text in the client's dialect, and back.
  Bytes encode(std::string_view text) const;
  std::string decode(ByteView bytes) const;
};

struct Reply : Values {
  std::string exception;  // not empty: it is raised
  std::string failure;    // not empty: the logon is refused or the call aborted with this text
};

using Functions = std::map<std::string, std::function<Reply(const Call&)>>;

// One conversation with a client.
class ApplicationServer {
 public:
  explicit ApplicationServer(const Functions& functions) : functions_(functions) {}

  // Answers all that the client has sent in its turn.
  Bytes serve(ByteView message);

 private:
  void read_call(ByteView message);
  void take(std::uint16_t id, ByteView data);
  Reply execute() const;
  void put_reply(Bytes& out, const Reply& reply) const;

  const Functions& functions_;
  bool first_message_ = true;
  Bytes protocol_header_;
  Call call_;
  std::string name_;  // of the parameter or table being read
};

}  // namespace stand_in
