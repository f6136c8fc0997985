#include "core/call_statistics.h"

#include "core/hooks.h"
#include "core/statistics_trace.h"
#include "core/test_traces.h"
#include "tables/platform_description.h"
#include "text/fields.h"

namespace call_statistics_test {

struct CallStatistics : ProtocolTraceTest {
  CallStatistics() {
    strcpy_blankpadU16(ox_GetSysFormat() + kInfoOwnName.offset, u"here", kInfoOwnName.length);
    strcpy_blankpadU16(ox_GetSysFormat() + kInfoIpAddress.offset, u"192.0.2.1",
                       kInfoIpAddress.length);
  }

  static ZopCallStatistics& of(ZOP_HANDLE handle) { return block_of(handle).statistics; }

  // 100 bytes in 2 ms, and 200 bytes in 4.5 ms. The first answers the time of execution.
  static double write(ZOP_HANDLE handle) {
    const double worked = ox_zopstartwrite(handle, u"Back");
    of(handle).write_bytes += 100;
    pass_ms(2);
    ox_zopendwrite(handle);
    return worked;
  }
  static void read(ZOP_HANDLE handle) {
    ox_zopstartread(handle);
    of(handle).read_bytes += 200;
    pass_ms(4.5);
    ox_zopendread(handle);
  }
  static void call(ZOP_HANDLE handle) {
    EXPECT_EQ(write(handle), 0);
    pass_ms(6);
    zop_stx_add_rexe(handle, 5);
    read(handle);
  }
  static void serve(ZOP_HANDLE handle) {
    read(handle);
    pass_ms(6);
    EXPECT_EQ(write(handle), 6);
  }

  ScriptedTransport transport;
};

TEST_F(CallStatistics, AClientAddsUpItsCalls) {
  const ZOP_HANDLE handle = transport.open();
  call(handle);
  pass_ms(100);
  call(handle);
  const ZopCallStatistics& s = of(handle);
  EXPECT_EQ(std::tuple(s.calls, s.sent_bytes, s.recv_bytes, s.call_time),
            std::tuple(2, 100, 200, 12.5));
  EXPECT_EQ(std::tuple(s.sent_bytes_sum, s.recv_bytes_sum), std::tuple(200, 400));
  EXPECT_EQ(std::tuple(s.call_time_sum, s.send_time_sum, s.recv_time_sum), std::tuple(25, 4, 9));
  EXPECT_EQ(std::tuple(s.rexe_time_sum, s.exe_time_sum), std::tuple(10, 0));
  EXPECT_EQ(trace_file() + statistics_file(), "");
}

TEST_F(CallStatistics, AServerMeasuresItsWorkAndTellsTheHooks) {
  static int started, written;
  zop_hooks.call_started = [](ZOP_HANDLE) { ++started; };
  zop_hooks.message_written = [](ZOP_HANDLE) { ++written; };
  const ZOP_HANDLE handle = transport.accept();
  zop_stx_set_prog_func(handle, u"F", 1, nullptr, 0);
  serve(handle);
  pass_ms(100);
  serve(handle);
  EXPECT_EQ(std::tuple(of(handle).exe_time_sum, of(handle).call_time_sum), std::tuple(12, 25));
  EXPECT_EQ(std::tuple(started, written), std::tuple(1, 2));
}

TEST_F(CallStatistics, TextsEndAtABlankOrWithTheirFieldAndAreNoFormats) {
  const ZOP_HANDLE handle = transport.accept();
  zop_set_trace(handle, 1);
  of(handle).stat_level = 3;
  const std::u16string endless(300, u'x');
  EXPECT_EQ(traced_by([&] {
              zop_stx_set_rip(handle, endless.data(), 300);
              zop_stx_set_dest(handle, endless.data(), 300);
              zop_stx_set_cdest(handle, u"%s%n host", 9);
              zop_stx_set_caller(handle, u"MILLERS", 6);
            }),
            "*SERVER > GETINFO RIP   " + std::string(16, 'x') + "\n*SERVER > GETINFO DEST  " +
                std::string(128, 'x') +
                "\n*SERVER > GETINFO CDEST %s%n\n*SERVER > GETINFO ZOP CALLER  MILLER\n");
  EXPECT_EQ(block_of(handle).partner.name_length, 128u);
}

TEST_F(CallStatistics, OnlyStatisticsThatAreOnCompleteWhoTakesPart) {
  const ZOP_HANDLE handle = transport.open();
  zop_stx_set_dest(handle, u"<unknown>", 9);
  zop_stx_switch(handle, 1);
  call(handle);
  EXPECT_EQ(of(handle).sent_bytes_sum, 100);
  EXPECT_EQ(of(handle).own_ip[0], 0);
  zop_stx_switch(handle, 0);
  call(handle);
  EXPECT_TRUE(text_of(of(handle).own_ip) == u"192.0.2.1");
  EXPECT_TRUE(text_of(block_of(handle).partner.name) == u"here");
  EXPECT_EQ(block_of(handle).conversation_id[7], '8');
}

TEST_F(CallStatistics, TheHighestLevelDescribesACallInTheTrace) {
  const ZOP_HANDLE handle = transport.open();
  zop_stx_set_prog_func(handle, u"PING", 4, u"report", 6);
  of(handle).stat_level = 3;
  EXPECT_EQ(traced_by([&] { call(handle); }),
            "* INIT STATISTIC INFO\n"
            "*CLIENT > EWRITE [StartWrite...EndWrite] 100 * Time 2.000000\n"
            "*CLIENT > GETINFO REXE 5.000000\n"
            "*CLIENT > SREAD [EndWrite...StartRead] Time 6.000000\n"
            "*CLIENT > EREAD [StartWrite...EndRead] Calling Time 12.500000\n"
            "*CLIENT > EREAD [StartRead...EndRead] 200.000000 * Time 4.500000\n"
            "*> ox_zopendread\n"
            "*CLIENT > STATISTIC [ON ]\n"
            "| start            20240315 120000 UTC 640\n"
            "| user:  tid \n"
            "| prog: report --> func: PING\n"
            "| 1 calls; CON_ID: 12345678\n| \n"
            "|        Client                              Server \n"
            "| ip     192.0.2.1" +
                std::string(63, ' ') +
                "\n"
                "| host   here" +
                std::string(68, ' ') +
                "\n"
                "| send     100 bytes in             2.000000 msec\n"
                "| | rem. exe. time                  5.000000 msec\n"
                "| recv     200 bytes in             4.500000 msec \n"
                "| sumcal                           12.500000 msec \n"
                "*dest PARTNER");
}

TEST_F(CallStatistics, AServerIsDescribedWithItsCallerFirst) {
  const ZOP_HANDLE handle = transport.accept();
  zop_stx_set_rip(handle, u"192.0.2.9", 9);
  zop_stx_set_cdest(handle, u"there", 5);
  zop_stx_set_caller(handle, u"MILLER", 6);
  of(handle).stat_level = 3;
  const std::string text = traced_by([&] { serve(handle); });
  EXPECT_EQ(text.substr(text.find("| ip")),
            "| ip     192.0.2.9" + std::string(29, ' ') + "192.0.2.1" + std::string(27, ' ') +
                "\n|        there" + std::string(33, ' ') + "here" + std::string(32, ' ') +
                "\n"
                "| recv     200 bytes in             4.500000 msec \n"
                "| | rem. exe. time                  6.000000 msec\n"
                "| send     100 bytes in             2.000000 msec\n"
                "| sumcal                           12.500000 msec \n"
                "* caller.......... MILLER\n"
                "*dest here");

  EXPECT_EQ(traced_by([&] { zop_stx_call_start(handle); }), "* INIT STATISTIC INFO\n");
  EXPECT_EQ(std::tuple(of(handle).sent_bytes, of(handle).sent_bytes_sum), std::tuple(0, 100));
}

TEST_F(CallStatistics, LevelTwoWritesAnElementForEachCall) {
  const ZOP_HANDLE handle = transport.open();
  of(handle).stat_level = 2;
  zop_stx_set_prog_func(handle, u"PING", 4, u"a_long_report", 13);
  zop_stx_set_prog_func(handle, u"%_REMOTE_PROGID%", 16, u"remote", 6);
  call(handle);
  const std::string text = statistics_file();
  EXPECT_EQ(text.substr(text.find("    <")), R"(    <FunctionCall>
      <start>20240315 120000 UTC 640</start>
      <destination>PARTNER</destination>
      <progname>a_long_r</progname>
      <cprogname>remote</cprogname>
      <function>PING</function>
      <IP>192.0.2.1</IP>
      <dest>here</dest>
      <rip></rip>
      <rdest></rdest>
      <zop_tid></zop_tid>
      <conversation_id>12345678</conversation_id>
      <calls>1</calls>
      <sum_cal>12.500000 ms</sum_cal>
      <write>
        <sent_bytes>100</sent_bytes>
        <sending_time>2.000000 ms</sending_time>
      </write>
      <remote_exe_time>5.000000 ms</remote_exe_time>
      <read>
        <received_bytes>200</received_bytes>
        <receiving_time>4.500000 ms</receiving_time>
      </read>
    </FunctionCall>
)");
  EXPECT_EQ(trace_file(), "");

  const ZOP_HANDLE server = transport.accept();
  of(server).stat_level = 2;
  serve(server);
  EXPECT_EQ(count(statistics_file(),
                  "</read>\n      <execution_time>6.000000 ms</execution_time>\n      <write>"),
            1u);
}

TEST_F(CallStatistics, LevelOneWritesOnlyTheOpenAndTheSums) {
  const ZOP_HANDLE handle = transport.accept();
  of(handle).stat_level = 1;
  zop_stx_set_dest(handle, u"<A&B>", 5);
  zop_stx_set_caller(handle, u"MILLER", 6);
  zop_stx_xml_handle_open(handle);
  serve(handle);
  ox_zopfree(handle, u"test", __LINE__);
  const std::string text = statistics_file();
  EXPECT_EQ(text.substr(text.find("    <")), R"(    <handle_open>
      <Nr>1</Nr>
      <Type>Server</Type>
      <start>20240315 120000 UTC 640</start>
      <destination>&#x3C;A&#x26;B&#x3e;</destination>
      <UserID></UserID>
      <caller>MILLER</caller>
    </handle_open>
    <handle_close>
      <Nr>1</Nr>
      <th_dsum_rcv>200</th_dsum_rcv>
      <th_dsum_snd>100</th_dsum_snd>
      <th_dsum_exe>6.000000 ms</th_dsum_exe>
      <th_dsum_rexe>0.000000 ms</th_dsum_rexe>
      <th_dsum_cal>12.500000 ms</th_dsum_cal>
    </handle_close>
</trc:TRACEFILE>
)");
}

TEST_F(CallStatistics, AnEscapedTextIsNeverCutInsideAReference) {
  VEM_UC buffer[kEscapedSize];
  EXPECT_EQ(TextView(zop_stx_xml_escape(std::u16string(3000, u'\'').c_str(), buffer)).size(),
            2046u);

  const ZOP_HANDLE handle = transport.open();
  of(handle).stat_level = 1;
  zop_stx_set_dest(handle, (std::u16string(45, u'x') + u"\"").c_str(), 46);
  zop_stx_xml_handle_open(handle);
  EXPECT_EQ(count(statistics_file(), ">" + std::string(45, 'x') + "</destination>"), 1u);
}

}  // namespace call_statistics_test
