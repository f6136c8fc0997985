#include "call/xml_calls.h"

#include "call/call_hooks.h"
#include "call/call_start.h"
#include "call/test_written_messages.h"
#include "core/container_writer.h"

namespace xml_calls_test {

class XmlCalls : public WriterTest {
 protected:
  XmlCalls() {
    zop_install_calls();
    zop_call_hooks.send_xml = [](ZopCallCtx* call, const ZOP_PARAMETER* parameter) -> u32 {
      return ox_zopput(call->handle, kIdXmlDocument, *static_cast<char**>(parameter->addr), 4);
    };
    transport.serve(container(kIdReply) + container(kIdEnd));
  }

  char document[5] = "<a/>";
  char* request = document;
  char* answer = nullptr;
};

TEST_F(XmlCalls, ADocumentAloneStandsBetweenTwoMarks) {
  ASSERT_EQ(zop_call_with_xml(handle, {u"IN", &request}, {u"OUT", &answer}, nullptr), ZOP_OK);
  EXPECT_EQ(sent(), (Containers{{kIdCall},
                                {kIdXmlOptions, {1}},
                                {kIdDeltaOff},
                                {kIdXmlLastPart},
                                {kIdXmlDocument, bytes_of("<a/>")},
                                {kIdXmlLastPart},
                                {kIdEnd}}));
  EXPECT_EQ(connection().pending_calls, 0u);
}

TEST_F(XmlCalls, AFunctionGetsTheDocumentAsItsParameter) {
  ASSERT_EQ(zop_call_function_with_xml(handle, u"F", {u"IN", &request}, {u"OUT", &answer}, nullptr),
            ZOP_OK);
  EXPECT_EQ(ids_of(sent()),
            (Ids{kIdCall, kIdCallRelease, kIdFunctionName, kIdXmlDocument, kIdEnd}));
}

}  // namespace xml_calls_test
