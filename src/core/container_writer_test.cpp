#include "core/container_writer.h"

#include "core/connection_buffer.h"
#include "core/hooks.h"
#include "core/test_containers.h"
#include "core/test_transport.h"
#include "core/text_conversion.h"
#include "platform/failing_allocations.h"
#include "tables/checksums_and_digest.h"

namespace container_writer_test {

class ContainerWriter : public ConnectionTest {
 protected:
  ContainerWriter() { ox_cnvrscp_init(); }

  void use_partner_page(const VEM_UC* page, u8 char_size = 1) {
    connection.format.char_size = char_size;
    connection.format.code_page = code_page_of(page);
    connection.conversion.ignore_errors = 0;
  }

  // Since this was last asked.
  Bytes sent() {
    EXPECT_EQ(ox_zopflush(handle), ZOPIO_OK);
    const Bytes bytes = transport.written();
    transport.pieces.clear();
    return bytes;
  }

  // The clear bytes of the one scrambled container that has been sent.
  Bytes unscrambled(u16 id) {
    const Bytes bytes = sent();
    const Bytes data(bytes.begin() + 4, bytes.end() - 2);
    EXPECT_EQ(bytes, container(id, data));
    u32 seed;
    std::memcpy(&seed, data.data(), 4);
    Bytes clear(data.begin() + 4, data.end());
    ox_scramble(clear.data(), static_cast<u32>(clear.size()), seed);
    return clear;
  }

  static std::pair<u32, u32> failure() {
    return {last_error().put_error_id, last_error().put_error_line};
  }

  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  ZopCntl& connection = block_of(handle);
};

TEST_F(ContainerWriter, FramesDataAndEndsTheMessage) {
  EXPECT_EQ(ox_zopput(handle, kIdFunctionName, "abc", 3), ZOPIO_OK);
  EXPECT_EQ(ox_zopput(handle, kIdCall, nullptr, 0), ZOPIO_OK);
  EXPECT_TRUE(transport.pieces.empty());
  EXPECT_EQ(ox_zopput_end(handle), ZOPIO_OK);
  const Bytes message = {1, 2, 0, 3, 'a',  'b',  'c', 1, 2,    5,   2,
                         0, 0, 5, 2, 0xFF, 0xFF, 0,   0, 0xFF, 0xFF};
  EXPECT_EQ(transport.pieces, (std::vector<MessagePiece>{{message, true}}));
  EXPECT_EQ(connection.statistics.write_bytes, 21);
}

TEST_F(ContainerWriter, TheLongFormBeginsAt65535) {
  ASSERT_EQ(zop_resize_io_buffer(&connection, 200000), 0);
  const std::pair<u32, Bytes> cases[] = {{65534, {2, 3, 0xFF, 0xFE}},
                                         {65535, {2, 3, 0xFF, 0xFF, 0, 0, 0xFF, 0xFF}},
                                         {65536, {2, 3, 0xFF, 0xFF, 0, 1, 0, 0}}};
  for (const auto& [length, head] : cases) {
    const Bytes data(length, 7);
    for (int twice = 0; twice < 2; ++twice) ox_zopput(handle, kIdValue, data.data(), length);
    const Bytes one = head + data + Bytes{2, 3};
    EXPECT_TRUE(sent() == one + one) << length;
  }
}

TEST_F(ContainerWriter, TheBytesAreTheSameWhereverTheBufferEnds) {
  for (u32 size = 1; size < 30; ++size) {
    ASSERT_EQ(zop_resize_io_buffer(&connection, size), 0);
    Bytes expected;
    for (u32 length = 0; length < 12; ++length) {
      const Bytes data(length, static_cast<u8>(length));
      ox_zopput(handle, kIdLine, data.data(), length);
      expected = expected + container(kIdLine, data);
    }
    EXPECT_EQ(sent(), expected) << size;
  }
}

TEST_F(ContainerWriter, ATextTravelsInThePartnersForm) {
  const std::tuple<const VEM_UC*, u8, Bytes> cases[] = {
      {u"4103", 2, bytes_of(u"Aä")},
      {u"1100", 1, {'A', 0xE4}},
      {u"4110", 1, {'A', 0xC3, 0xA4}},
      {u"4105", 4, {'A', 0, 0, 0, 0xE4, 0, 0, 0}},
  };
  for (const auto& [page, char_size, bytes] : cases) {
    use_partner_page(page, char_size);
    EXPECT_EQ(ox_zopput_string(handle, kIdUser, u"Aä", 4), ZOPIO_OK);
    EXPECT_EQ(ox_zopput_string(handle, kIdClient, nullptr, 0), ZOPIO_OK);
    EXPECT_EQ(sent(), container(kIdUser, bytes) + container(kIdClient));
  }
  use_partner_page(u"4110");  // three bytes for one unit
  EXPECT_EQ(ox_zopput_string(handle, kIdUser, u"€€", 4), ZOPIO_OK);
  EXPECT_EQ(sent(), container(kIdUser, bytes_of("€€")));
}

TEST_F(ContainerWriter, TheConnectHeaderConvertsInsideTheFirstText) {
  use_partner_page(u"1100");
  zop_hooks.put_connect_header = [](ZOP_HANDLE h) {
    return ox_zopput_string(h, kIdHost, u"host", 8);
  };
  EXPECT_EQ(ox_zopput_string(handle, kIdUser, u"user", 8), ZOPIO_OK);
  EXPECT_EQ(sent(), container(kIdHost, bytes_of("host")) + container(kIdUser, bytes_of("user")));
}

TEST_F(ContainerWriter, ATextWithoutAFormThereIsNotSent) {
  use_partner_page(u"1100");
  for (int more_than_buffers = 0; more_than_buffers < 3; ++more_than_buffers) {
    EXPECT_EQ(ox_zopput_string(handle, kIdValue, u"a中", 4), ZOPIO_ERROR_CONVERSION);
  }
  EXPECT_EQ(failure(), std::pair(0x0203u, 855u));
  connection.conversion = {.ignore_errors = 1, .replacement = u'文'};
  EXPECT_EQ(ox_zopscrput_string(handle, kIdScrambledPassword, u"a中", 4), ZOPIO_ERROR_REPLACEMENT);
  EXPECT_EQ(failure(), std::pair(0x0117u, 958u));
  connection.conversion.replacement = u'#';
  EXPECT_EQ(ox_zopput_string(handle, kIdValue, u"a中", 4), ZOPIO_OK);
  EXPECT_EQ(sent(), container(kIdValue, bytes_of("a#")));
}

TEST_F(ContainerWriter, APasswordThatCannotBeConvertedStandsInNoTrace) {
  use_partner_page(u"1100");
  connection.traced = true;
  ox_zopput_string(handle, kIdPassword, u"p中", 4);
  ox_zopscrput_string(handle, kIdValue, u"p中", 4);
  EXPECT_NE(trace_file().find("Could not send zop container 0x112\n"), std::string::npos);
  EXPECT_EQ(trace_file().find("70002D4E"), std::string::npos);
  ox_zopput_string(handle, kIdUser, u"p中", 4);
  EXPECT_NE(trace_file().find("70002D4E"), std::string::npos);
}

TEST_F(ContainerWriter, ScramblesUpTo1024BytesWithAFreshSeed) {
  const Bytes secret(1025, 's');
  ox_zopscrput(handle, kIdScrambledPassword, secret.data(), 1024);
  EXPECT_EQ(unscrambled(kIdScrambledPassword), Bytes(1024, 's'));
  ox_zopscrput(handle, kIdScrambledPassword, secret.data(), 8);
  const Bytes first = sent();
  ox_zopscrput(handle, kIdScrambledPassword, secret.data(), 8);
  EXPECT_NE(sent(), first);
  EXPECT_EQ(ox_zopscrput(handle, kIdScrambledPassword, secret.data(), 1025), ZOPIO_ERROR_NOMEM);
  EXPECT_EQ(failure(), std::pair(0x0117u, 225u));
}

TEST_F(ContainerWriter, AScrambledValueIsConvertedLikeAnyOther) {
  connection.scramble_values = true;
  ox_zopput_scalar(handle, kIdValue, u"new", 6);
  EXPECT_EQ(unscrambled(kIdScrambledValue), bytes_of(u"new"));
  use_partner_page(u"1100");
  ox_zopput_scalar(handle, kIdValue, u"new", 6);
  EXPECT_EQ(unscrambled(kIdScrambledValue), bytes_of("new"));
  ox_zopput_scalar(handle, kIdRequestedParameter, u"A", 2);
  connection.scramble_values = false;
  ox_zopput_scalar(handle, kIdValue, u"B", 2);
  EXPECT_EQ(sent(), container(kIdRequestedParameter, {'A'}) + container(kIdValue, {'B'}));
}

TEST_F(ContainerWriter, AnErrorMessageLeavesEmptyPartsOut) {
  EXPECT_EQ(ox_zopput_error_message(handle, u"SR  ", 4, u" ", 1, u"000", 3, u" a", 2, nullptr, 50,
                                    u"c", 1, u"d", 1),
            ZOPIO_OK);
  EXPECT_EQ(sent(), container(0x0415, bytes_of(u"SR")) + container(0x0417, bytes_of(u"000")) +
                        container(0x0411, bytes_of(u" a")) + container(0x0413, bytes_of(u"c")) +
                        container(0x0414, bytes_of(u"d")));
}

TEST_F(ContainerWriter, AClientIdThatIsDueGoesBeforeTheEnd) {
  zop_hooks.put_message_end = [](ZOP_HANDLE h) {
    return ox_zopput(h, kIdExtendedClientId, "i", 1);
  };
  ox_zopput_end(handle);
  connection.client_id.due_at_the_end = true;
  ox_zopput_end(handle);
  zop_hooks.put_message_end = [](ZOP_HANDLE) { return ZOPIO_ERROR_NOMEM; };
  EXPECT_EQ(ox_zopput_end(handle), ZOPIO_ERROR_NOMEM);
  EXPECT_EQ(sent(), container(kIdEnd) + container(kIdExtendedClientId, {'i'}) + container(kIdEnd));
}

TEST_F(ContainerWriter, AFailureNamesItsStepAndCallsTheHook) {
  static int failures;
  ox_zopput_set_errhook([] { ++failures; });
  transport.failures["write"] = ZOPIO_ERROR_SYSERROR;
  for (const auto& [buffer_size, step] : {std::pair{3u, 124u}, {5, 130}, {8, 137}}) {
    const ZOP_HANDLE small = transport.open();
    zop_resize_io_buffer(&block_of(small), buffer_size);
    EXPECT_EQ(ox_zopput(small, kIdLine, "abc", 3), ZOPIO_ERROR_SYSERROR);
    EXPECT_EQ(failure(), std::pair(0x0303u, step));
  }
  EXPECT_EQ(failures, 3);
}

TEST_F(ContainerWriter, NothingIsWrittenToAnUnknownOrClosedConnection) {
  EXPECT_EQ(ox_zopput(77, kIdLine, "", 0), ZOPIO_ERROR_NOHANDLE);
  EXPECT_EQ(ox_zopput_string(77, kIdUser, u"", 0), ZOPIO_ERROR_NOHANDLE);
  EXPECT_EQ(ox_zopput_scalar(77, kIdValue, u"", 0), ZOPIO_ERROR_NOHANDLE);
  EXPECT_EQ(ox_zopput_end(77), ZOPIO_ERROR_NOHANDLE);
  ox_zopput(handle, kIdLine, "a", 1);
  ox_zopclose(handle, u"test", 1);
  EXPECT_EQ(ox_zopput(handle, kIdLine, "a", 1), ZOPIO_ERROR_DEALLOCATED);
}

TEST_F(ContainerWriter, ATextWithoutMemoryForItsBuffer) {
  use_partner_page(u"1100");
  const FailingAllocation failing(1);
  EXPECT_EQ(ox_zopput_string(handle, kIdUser, u"a", 2), ZOPIO_ERROR_NOMEM);
  EXPECT_EQ(failure(), std::pair(0x0111u, 805u));
}

TEST_F(ContainerWriter, RarerForms) {
  Bytes area(10);
  EXPECT_EQ(ox_zopput_to_memory(handle, kIdUser, u"ab", 4, area.data(), 9), 0u);
  EXPECT_EQ(ox_zopput_to_memory(handle, kIdUser, u"ab", 4, area.data(), 10), 10u);
  EXPECT_EQ(area, container(kIdUser, bytes_of(u"ab")));
  ox_zopput_long_head(handle, kIdValue);
  ox_zopput_raw_head(handle, 9);
  ox_zopput_object_id(handle, Uuid{}, true);
  EXPECT_TRUE(connection.state.spooled);
  EXPECT_EQ(sent(), (Bytes{2, 3, 0xFF, 0xFF, 0, 1, 0, 9} + container(kIdReleaseObject, Bytes(16))));
}

}  // namespace container_writer_test
