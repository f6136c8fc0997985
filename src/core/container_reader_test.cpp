#include "core/container_reader.h"

#include "core/test_containers.h"
#include "core/test_transport.h"

namespace container_reader_test {

class ContainerReader : public ConnectionTest {
 protected:
  ScriptedTransport transport;
  ContainerHead head;
};

TEST_F(ContainerReader, ReadsFramesInAnyPieces) {
  for (const std::size_t piece : {1, 3, 7, 16000}) {
    const ZOP_HANDLE handle = transport.open();
    transport.serve(container(kIdValue, {1, 2}), piece);
    transport.serve(container(kIdLine, Bytes(65536)), piece == 7 ? 7 : 16000);
    u8 data[2];
    ASSERT_EQ(GetHead(handle, &head), ZOPGET_OK);
    EXPECT_EQ(std::pair(head.id(), head.length()), std::pair(u16{kIdValue}, 2u));
    EXPECT_EQ(zopget_read(handle, data, 2), ZOPGET_OK);
    EXPECT_EQ(data[1], 2);
    EXPECT_EQ(EndCheck(handle, kIdValue), ZOPGET_OK);
    ASSERT_EQ(GetHead(handle, &head), ZOPGET_OK);
    EXPECT_EQ(head.length(), 65536u);
    EXPECT_EQ(last_error().get_error_id, kIdLine);
    EXPECT_EQ(Skip(handle, &head), ZOPGET_OK);
  }
}

TEST_F(ContainerReader, EachFailureHasItsCodeAndStep) {
  const struct {
    Bytes bytes;
    IoCode then;
    const VEM_UC* message;
    GetCode code;
    u32 step;
  } cases[] = {
      {{2, 3, 0}, ZOPIO_ERROR_DEALLOCATED, u"", ZOPGET_READ_ERROR, 919},
      {{2}, ZOPIO_OK, u"no such program", ZOPGET_MESSAGE, 908},
      {{2}, ZOPIO_ERROR_LOCAL_LAYER, u"", ZOPGET_LOCAL_LAYER, 913},
      {{2, 3, 0xFF, 0xFF, 0}, ZOPIO_ERROR_DEALLOCATED, u"", ZOPGET_READ_ERROR, 936},
      {{2, 3, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 1},
       ZOPIO_ERROR_SYSERROR,
       u"",
       ZOPGET_READ_ERROR,
       1014},
      {{2, 3, 0, 1, 9, 2}, ZOPIO_ERROR_DEALLOCATED, u"", ZOPGET_READ_ERROR, 971},
      {{0, 0, 0, 0, 0, 0}, ZOPIO_OK, u"", ZOPGET_INVALID, 1053},
      {{2, 3, 0, 1, 9, 2, 4}, ZOPIO_OK, u"", ZOPGET_CHAIN_BROKEN, 982},
  };
  for (const auto& [bytes, then, message, code, step] : cases) {
    ScriptedTransport partner;
    zop_clear_message();
    const ZOP_HANDLE handle = partner.accept();
    partner.serve(bytes);
    partner.serve_failure(then, message);
    const GetCode of_head = GetHead(handle, &head);
    EXPECT_EQ(of_head != ZOPGET_OK ? of_head : Skip(handle, &head), code) << step;
    EXPECT_EQ(last_error().get_error, code);
    EXPECT_EQ(last_error().get_error_line, step);
  }
  EXPECT_NE(error_file().find("chain broken for container expected 0x0203, received 0x0204\n"),
            std::string::npos);
}

}  // namespace container_reader_test
