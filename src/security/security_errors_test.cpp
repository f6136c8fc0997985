// Errors, and what the trace shows of calls.
#include "security/security_errors.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "security/call_frame.h"
#include "security/names_and_keys.h"
#include "security/test_mechanisms.h"
#include "security/text16_calls.h"
#include "trace/error_record.h"

namespace security_errors_test {

using namespace std::literals;
using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

std::u16string_view thread_error(ErrField field = ERR_FLD_ERROR) { return ErrGetFld(field); }

TEST(SecurityCodes, HaveNamesAndTexts) {
  for (i32 code = -1; code >= -47; --code) {
    const bool known = code != -10 && code != -45 && code != -47;
    EXPECT_EQ(std::string(QapErrName(code)).starts_with("QAPERR_"), known) << code;
    EXPECT_EQ(QapErrText(code) != nullptr, known) << code;
    EXPECT_EQ(QapErrTextU(code) != nullptr, known) << code;
  }
  EXPECT_STREQ(QapErrName(0), "VEM_O_K");
  EXPECT_EQ(QapErrNameU(-41), u"QAPERR_AUTH_MISMATCH"sv);
  EXPECT_EQ(QapErrNameU(-10), u"Unknown errorcode -10"sv);
  VEM_UC buffer[5];
  EXPECT_EQ(QapErrTextU_r(QAPERR_SHUTDOWN, buffer, 5), u"Peer"sv);
}

class SecurityErrors : public testing::Test {
 protected:
  SecurityErrors() { EXPECT_EQ(start_security(QAP_PROGRAM_PLAIN), QAP_OK); }
  ~SecurityErrors() override {
    QapDone();
    EXPECT_EQ(mechanism->live_objects, 0);
  }

  // As a call in which the library fails so.
  void fail(GssStatus status, const char* description, const QapArgument& argument = {}) {
    const QapCall call("Call", &session, QapCall::kSession);
    call.finish(
        capture_gss_error(&session, QAPERR_GSSAPI, "Work", "gss_x", status, description, argument));
  }

  const LoadedMechanism mechanism;
  QAP_HDL session;
};

TEST_F(SecurityErrors, TheThreadLearnsWhatSaysMost) {
  const QapArgument name = QapArgument::text("name", "bob");
  const struct {
    GssStatus status;
    const char* description;
    QapArgument argument;
    std::u16string_view text;
  } cases[] = {
      {{}, nullptr, {}, u"QAPERR_GSSAPI: An operation failed at the GSS-API level"},
      {{}, "why", name, u"QAPERR_GSSAPI: why: name=\"bob\""},
      {{GSS_S_BAD_SIG | 2, 0}, "why", {}, u"GSS-API(maj): major 60000: why"},
      {{GSS_S_GAP_TOKEN, 0}, "why", {}, u"GSS-API(maj): major 10: why"},
      {{GSS_S_FAILURE | 0x1000002, 0}, "why", {}, u"GSS-API(maj): major 1000000: why"},
      {{GSS_S_FAILURE | 2, 7}, "why", {}, u"GSS-API(maj): major 2: GSS-API(min): minor 7: why"},
      {{GSS_S_FAILURE, 7},
       "why",
       name,
       u"GSS-API(maj): major d0000: GSS-API(min): minor 7: name=\"bob\""},
  };
  for (const auto& c : cases) {
    fail(c.status, c.description, c.argument);
    EXPECT_EQ(thread_error(), c.text);
  }
  EXPECT_EQ(thread_error(ERR_FLD_RC), u"-4");
  EXPECT_EQ(thread_error(ERR_FLD_SYSTEM_CALL), u"gss_x");

  QapErrSet(QAPERR_GSSAPI);
  EXPECT_EQ(thread_error(ERR_FLD_DETAIL), u"Work");
  QapErrSet(QAPERR_SHUTDOWN);
  EXPECT_EQ(thread_error(), u"QAPERR_SHUTDOWN");
  EXPECT_EQ(thread_error(ERR_FLD_DETAIL), u"Peer has terminated the session");
}

TEST_F(SecurityErrors, TheLongestTextsStillFitTheThreadsRecord) {
  const std::string long_text(2000, '%');
  fail({}, long_text.c_str(), QapArgument::text(long_text.c_str(), long_text.c_str()));
  EXPECT_TRUE(thread_error().starts_with(u"QAPERR_GSSAPI: %%%"));
  QAP_ERROR_INFO_U info;
  ASSERT_EQ(QapErrorInformationU(&session, QAPERR_GSSAPI, &info), QAP_OK);
  EXPECT_EQ(info.argument, std::u16string(100, u'%') + u"=\"" + std::u16string(260, u'%') + u"\"");
}

TEST_F(SecurityErrors, TheSessionKeepsTheFirstOfACall) {
  mechanism->failing_call = "display_status";
  fail({GSS_S_BAD_NAME, 9}, "first", QapArgument::number("size", 12));
  capture_error(&session, QAPERR_INTERNAL, "Later", "second");
  EXPECT_EQ(thread_error(ERR_FLD_RC), u"-4");

  QAP_ERROR_INFO info;
  EXPECT_EQ(QapErrorInformation(&session, QAPERR_INTERNAL, &info), QAPERR_NOT_AVAIL);
  EXPECT_EQ(info.name, nullptr);
  ASSERT_EQ(QapErrorInformation(&session, QAPERR_GSSAPI, &info), QAP_OK);
  EXPECT_STREQ(info.function, "Work");
  EXPECT_STREQ(info.description, "first");
  EXPECT_STREQ(info.major_text, "GSS-API(maj): Unknown Code 0x00020000");
  EXPECT_STREQ(info.argument, "size=\"12\"");

  VEM_UC text[20];
  ASSERT_TRUE(QapGetErrorTextU(&session, 1, text, 20));
  EXPECT_EQ(text, u"GSS-API(min): minor"sv);
  EXPECT_FALSE(QapGetErrorTextU(&session, 2, text, 20));
  EXPECT_FALSE(QapGetErrorTextU(nullptr, 0, text, 20));
  QapDone();
  EXPECT_FALSE(QapGetErrorTextU(&session, 0, text, 20));
}

TEST_F(SecurityErrors, TheReturnLineCapturesOnlyWhatIsNew) {
  SecurityTrace trace(1);
  EXPECT_EQ(QapSetMyName(&session, "p:bob"), QAP_OK);
  EXPECT_EQ(trace.written(), "");

  EXPECT_EQ(QapSetMyName(&session, "bob"), QAPERR_BAD_NT_PREFIX);
  EXPECT_THAT(
      trace.written(),
      ContainsRegex("ERROR => QapPSetNewName\\(\\)==QAPERR_BAD_NT_PREFIX  .qapxxall [0-9]+.\n"
                    "    QapPImportPrName\\(\\) parsing error\n"
                    "    name=\"bob\"\n"
                    "<<- QapSetMyName\\(\\)==QAPERR_BAD_NT_PREFIX\n"
                    "     in: myname = \"bob\"\n$"));

  char buffer[3];
  EXPECT_EQ(QapGetMyName_r(&session, buffer, 3), QAPERR_BUFFER_TOO_SMALL);
  EXPECT_THAT(trace.written(), EndsWith("<<- ERROR: QapGetMyName_r()==QAPERR_BUFFER_TOO_SMALL\n"
                                        "     in: buf_max = 3\n"));
  EXPECT_TRUE(thread_error().ends_with(u"exceeds the buffer size: buf_max=\"3\""));

  session.magic = 0;
  EXPECT_EQ(QapGetMyName_r(&session, buffer, 3), QAPERR_BAD_QAP_HDL);
}

TEST_F(SecurityErrors, DumpsShowNoDataOfTheProgram) {
  const std::string_view text = "secret password\n\xFF!";
  const std::span bytes(reinterpret_cast<const u8*>(text.data()), text.size());
  SecurityTrace trace(5);
  fail({}, "Raw", QapArgument::bytes("token", bytes));
  EXPECT_THAT(trace.written(),
              HasSubstr(", len=18) full hexdump\n"
                        "  0x00000  73656372 65742070 61737377 6f72640a  secret p assword.\n"
                        "  0x00010  ff21                                 .!               \n"));
  fail({}, "Raw", QapArgument::user_data("input data", bytes));
  const std::string lines = trace.written();
  EXPECT_THAT(lines, HasSubstr(", len=18) no hexdump\n"));
  EXPECT_THAT(lines, Not(HasSubstr("0x00000  ")));
  EXPECT_STREQ(session.error->argument, "");
}

TEST_F(SecurityErrors, AFailedReleaseIsOnlyTraced) {
  SecurityTrace trace(1);
  mechanism->failing_call = "release_name";
  EXPECT_EQ(QapSetMyName(&session, "p:bob"), QAP_OK);
  EXPECT_THAT(trace.written(), HasSubstr("    Cleanup: trying to release GSSAPI internal name\n"
                                         "    gss_name_t=\"ptr: "));
  EXPECT_FALSE(ErrHasInfo());
}

TEST(SecurityTrace, NamesLifetimes) {
  EXPECT_STREQ(QapLifetimeText(3661), "01h 01m 01s");
  EXPECT_STREQ(QapLifetimeText(0xFFFFFFFE), "1193046h 28m 14s");
  EXPECT_STREQ(QapLifetimeText(0), "Expired");
}

}  // namespace security_errors_test
