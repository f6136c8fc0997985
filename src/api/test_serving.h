// test_serving.h
// For tests of the library's own functions: a conversation (call/test_conversation.h) whose server
// dispatches until something fails.
#pragma once

#include <optional>

#include "api/library_calls.h"
#include "call/receive_descriptor.h"
#include "call/test_conversation.h"

class ServingTest : public ConversationTest {
 protected:
  ServingTest() {
    zop_settings.initialized = false;
    ZopInitU();
    drivers_.emplace();  // in place of those that the start has registered
    serve = [this](ZOP_HANDLE server) {
      set_text(block_of(server).own_kind, u"E");  // as ZopAcceptU does
      prepare_server(block_of(server));
      const ConnectionRef ref = zop_connection_ref(server);
      ZOP_RC rc = ZOP_OK;
      while (rc == ZOP_OK && ref.get() != nullptr) rc = ZopDispatchU(server);
      return rc;
    };
  }

  void reconnect(const ZopOpenInfo& info = unicode_open_info()) {
    hang_up();
    connect(info);
  }

  static OwnedTable text_table(u32 units, const std::vector<std::u16string>& lines = {}) {
    OwnedTable table(ItCreateU(u"TEXTS", units * sizeof(VEM_UC), 0, 0));
    for (const std::u16string& line : lines) {
      store_text(static_cast<VEM_UC*>(ItAppLineU(table.get())), units, line, u' ');
    }
    return table;
  }
  static std::vector<std::u16string> texts_of(ITAB_H table) {
    std::vector<std::u16string> lines;
    for (u32 number = 1; const void* const line = ItGetLineU(table, number); ++number) {
      lines.emplace_back(without_trailing_blanks(
          {static_cast<const VEM_UC*>(line), ItLengU(table) / sizeof(VEM_UC)}));
    }
    return lines;
  }
  static ZOP_TABLE entry(TextView name, const OwnedTable& table, u32 type = ZOPTYPE_CHAR) {
    return {name.data(), static_cast<u32>(name.size()), type, ItLengU(table.get()), table.get()};
  }
  static std::u16string trimmed(TextView text) {
    return std::u16string(without_trailing_blanks(text));
  }

  std::function<void(ZopCntl&)> prepare_server = [](ZopCntl&) {};

 private:
  std::optional<TransportPair> drivers_;
};
