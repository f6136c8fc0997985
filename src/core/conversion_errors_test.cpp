#include "core/conversion_errors.h"

#include "core/test_transport.h"
#include "core/text_conversion.h"
#include "tables/raised_error.h"

namespace conversion_errors_test {

using ConversionErrors = ConnectionTest;

ConversionVerdict report(ZOP_HANDLE handle, ConversionCode result, const char* text, u32 dump) {
  return ox_zopcon(handle, u"caller", result, text, 4, 8, u"4103", u"1100", 1, u'#', dump, nullptr);
}

TEST_F(ConversionErrors, WhatAResultMeansToBothDirections) {
  const std::tuple<ConversionCode, GetCode, IoCode> cases[] = {
      {CNVSTR_OK, ZOPGET_OK, ZOPIO_OK},
      {CNVSTR_OVERFLOW, ZOPGET_OK, ZOPIO_OK},
      {CNVSTR_NOTCONV, ZOPGET_CONVERSION, ZOPIO_ERROR_CONVERSION},
      {CNVSTR_BROKEN, ZOPGET_CONVERSION, ZOPIO_ERROR_CONVERSION},
      {CNVSTR_BAD_SUBSTITUTE, ZOPGET_REPLACEMENT, ZOPIO_ERROR_REPLACEMENT},
  };
  for (const auto& [result, received, sent] : cases) {
    const ConversionVerdict verdict = report(0, result, "text", kDumpAllowed);
    EXPECT_EQ(ZopConvErrorHandlerGet(verdict), received);
    EXPECT_EQ(ZopConvErrorHandlerIO(verdict), sent);
  }
  EXPECT_EQ(trace_file(), "");
  EXPECT_EQ(ZopConvErrorHandlerGet(kValueNoMemory), ZOPGET_NO_MEMORY);
  EXPECT_EQ(ZopConvErrorHandlerGet(kValueBadLine), ZOPGET_LINE_CONVERSION);
  EXPECT_EQ(ZopConvErrorHandlerIO(kValueNoMemory), ZOPIO_ERROR_NOMEM);
  EXPECT_EQ(error_of([] { ZopConvErrorHandlerGet(kValueMisplaced); }).id, u"RUNT_INTERNAL_ERROR");
}

TEST_F(ConversionErrors, TheTraceShowsTheTextUnlessItIsASecret) {
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  block_of(handle).traced = true;
  report(handle, CNVSTR_NOTCONV, "open", kDumpAllowed);
  report(handle, CNVSTR_NOTCONV, "pass", kSecretText);
  block_of(handle).secret_call = true;
  report(handle, CNVSTR_NOTCONV, "word", kDumpAllowed);
  block_of(handle).secret_call = false;
  block_of(handle).qap_protected = block_of(handle).follows_wish = true;
  report(handle, CNVSTR_NOTCONV, "word", kDumpAllowed);
  const std::string trace = trace_file();
  EXPECT_NE(trace.find("  Cannot convert from codepage 4103 to codepage 1100\n"), trace.npos);
  EXPECT_NE(trace.find("6F70656E"), trace.npos);
  EXPECT_EQ(trace.find("70617373"), trace.npos);
  EXPECT_EQ(trace.find("776F7264"), trace.npos);
}

}  // namespace conversion_errors_test
