#include "stand_in/application_server.h"

#include <utility>

namespace stand_in {
namespace {

enum Id : std::uint16_t {
  kProtocolHeader = 0x0101,
  kFunction = 0x0102,
  kHandshake = 0x0103,
  kUser = 0x0111,
  kClient = 0x0114,
  kLanguage = 0x0115,
  kParameterName = 0x0201,
  kValue = 0x0203,
  kTableName = 0x0301,
  kTableInfo = 0x0302,
  kLine = 0x0303,
  kCutLine = 0x0304,
  kDeltaOff = 0x0337,
  kException = 0x0401,
  kMessageText = 0x0402,
  kErrorName = 0x0403,
  kReply = 0x0500,
  kEnd = 0xFFFF,
};

constexpr std::size_t kMarkerLength = 12;  // in front of a conversation's first container
constexpr std::size_t kLongLength = 0xFFFF;
constexpr std::uint8_t kTwoByteForm = 5;

void put(Bytes& out, Id id, ByteView data = {}) {
  append_number(out, 2, id);
  append_number(out, 2, std::min(data.size(), kLongLength));
  if (data.size() >= kLongLength) append_number(out, 4, data.size());
  append(out, data);
  append_number(out, 2, id);
}

Reply system_info(const Call& call) {
  std::string record(200, ' ');
  record.replace(111, 3, "640").replace(152, 3, "640");
  Reply reply;
  reply.parameters["ZOPSI_EXPORT"] = call.encode(record);
  return reply;
}

}  // namespace

Bytes Call::encode(std::string_view text) const {
  Bytes bytes(text.size() * char_size);
  for (std::size_t i = 0; i < text.size(); ++i) bytes[i * char_size] = text[i];
  return bytes;
}

std::string Call::decode(ByteView bytes) const {
  std::string text;
  for (std::size_t i = 0; i < bytes.size(); i += char_size) text += static_cast<char>(bytes[i]);
  return text;
}

Bytes ApplicationServer::serve(ByteView message) {
  const bool first = std::exchange(first_message_, false);
  read_call(first ? slice(message, kMarkerLength) : message);
  Bytes out;
  if (first) {
    put(out, kProtocolHeader, protocol_header_);
    put(out, kHandshake, Bytes{0, 0, 2, 0});  // plain lines; the connect containers come only once
    put(out, kDeltaOff);
  }
  put_reply(out, execute());
  put(out, kEnd);
  return out;
}

void ApplicationServer::read_call(ByteView message) {
  call_.function.clear();
  call_.parameters.clear();
  call_.tables.clear();
  while (!message.empty()) {
    const bool is_long = number_at(message, 2, 2) == kLongLength;
    const std::size_t head = is_long ? 8 : 4;
    const std::size_t length = is_long ? number_at(message, 4, 4) : number_at(message, 2, 2);
    const std::uint16_t id = number_at(message, 0, 2);
    if (number_at(message, head + length, 2) != id) return call_.function.clear();
    take(id, slice(message, head, length));
    message = slice(message, head + length + 2);
  }
}

void ApplicationServer::take(std::uint16_t id, ByteView data) {
  switch (id) {
    case kProtocolHeader:
      protocol_header_.assign(data.begin(), data.end());
      call_.char_size = number_at(data, 3, 1) == kTwoByteForm ? 2 : 1;
      break;
    case kUser:
      call_.user = call_.decode(data);
      break;
    case kClient:
      call_.client = call_.decode(data);
      break;
    case kLanguage:
      call_.language = call_.decode(data);
      break;
    case kFunction:
      call_.function = call_.decode(data);
      break;
    case kParameterName:
    case kTableName:
      name_ = call_.decode(data);
      break;
    case kValue:
      call_.parameters[name_].assign(data.begin(), data.end());
      break;
    case kTableInfo:
      call_.tables[name_].width = number_at(data, 0, 4);
      break;
    case kLine:
    case kCutLine:
      Table& table = call_.tables[name_];
      Bytes& line = table.lines.emplace_back(data.begin(), data.end());
      if (id == kCutLine && !data.empty()) line.resize(table.width, data.back());
  }
}

Reply ApplicationServer::execute() const {
  if (const auto found = functions_.find(call_.function); found != functions_.end())
    return found->second(call_);
  if (call_.function == "ZOP_SYSTEM_INFO") return system_info(call_);
  Reply reply;
  if (call_.function != "ZOPPING") reply.failure = "Function " + call_.function + " is not known";
  return reply;
}

void ApplicationServer::put_reply(Bytes& out, const Reply& reply) const {
  if (!reply.failure.empty()) {
    put(out, kErrorName, call_.encode("SYSTEM_FAILURE"));
    return put(out, kMessageText, call_.encode(reply.failure));
  }
  put(out, kReply);
  if (!reply.exception.empty()) return put(out, kException, call_.encode(reply.exception));
  for (const auto& [name, value] : reply.parameters) {
    put(out, kParameterName, call_.encode(name));
    put(out, kValue, value);
  }
  for (const auto& [name, table] : reply.tables) {
    Bytes info;
    append_number(info, 4, table.width);
    append_number(info, 4, table.lines.size());
    put(out, kTableName, call_.encode(name));
    put(out, kTableInfo, info);
    for (const Bytes& line : table.lines) put(out, kLine, line);
  }
}

}  // namespace stand_in
