// Reading the thread's error record, field by field or printed whole.
#include <algorithm>
#include <new>

#include "base/release.h"
#include "text/error_number_texts.h"
#include "text/record_texts.h"
#include "trace/error_record.h"
#include "trace/error_record_block.h"
#include "trace/error_record_exchange.h"

using std::u16string;
using std::u16string_view;

namespace {

constexpr VEM_UC kTraceModule[] = u"errinfo";
constexpr VEM_UC kNoLanguage = u' ';

int check_record(const ErrThrBlk& block, const RecordFields& fields) {
  if (block.length == 0) {
    TRACE(2, u"ErrIGet: no VEM error info available\n");
    return ERR_NO_INFO;
  }
  if (!has_eyecatchers(block.content()) || fields.text[ERR_FLD_BEGIN] != u16string_view(u"*ERR*")) {
    TRACE_ERROR(u"ErrIGet: eyecatcher destroyed");
    ErrTrcBadInfo(block.record, block.length, u"bad err info");
    return ERR_BAD_EYECATCHER;
  }
  if (fields.count < ERR_FIELDS) {
    TRACE_ERROR(u"ErrIGet: error info incomplete (%d fields only)", fields.count);
    return ERR_INCOMPLETE;
  }
  return ERR_OK;
}

// Puts the text of a message number in the place of the stored text, when there is one.
void look_up(const RecordFields& fields, i32 number_position, VEM_UC language, u16string* merged,
             ErrOut out) {
  const VEM_UC* number = fields.text[number_position];
  if (out == nullptr || language == kNoLanguage || *number == 0) return;
  if (find_message_text(number, fields.text[number_position + 1], language, merged)) {
    *out = merged->c_str();
  } else {
    TRACE(2, u"ErrIGet: no text found (msg %s lang %c)\n", number, language);
  }
}

struct RecordTexts {
  const VEM_UC* text[ERR_FIELDS];
};

int read_all(VEM_UC language, RecordTexts* texts) {
  ErrOut out[ERR_FIELDS];
  for (i32 i = 0; i < ERR_FIELDS; i++) out[i] = &texts->text[i];
  return ErrIGet(language, out);
}

}  // namespace

// ---- Fields ----------------------------------------------------------------------------------

const VEM_UC* ErrGetFld(i32 position) {
  const ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return u"";
  if (block->length == 0) TRACE(2, u"ErrGetFld: no error info available\n");
  if (position >= ERR_FIELDS) return u"";
  return split_record(block->content()).text[std::max(position, 0)];
}

int ErrIGet(VEM_UC language, const ErrOut (&out)[ERR_FIELDS]) try {
  for (const ErrOut text : out) {
    if (text != nullptr) *text = u"";
  }
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;

  const RecordFields fields = split_record(block->content());
  const int rc = check_record(*block, fields);
  if (rc != ERR_OK) return rc;
  for (i32 i = 0; i < ERR_FIELDS; i++) {
    if (out[i] != nullptr) *out[i] = fields.text[i];
  }
  look_up(fields, ERR_FLD_ERROR_MSG_NO, language, &block->merged_error, out[ERR_FLD_ERROR]);
  look_up(fields, ERR_FLD_DETAIL_MSG_NO, language, &block->merged_detail, out[ERR_FLD_DETAIL]);
  return ERR_OK;
} catch (const std::bad_alloc&) {
  return ERR_NO_MEMORY;
}

const VEM_UC* ErrGetFldTxt(i32 position, VEM_UC language) {
  if (position < ERR_FLD_ERROR || position > ERR_FLD_LOCATION) return u"";
  const VEM_UC* text = u"";
  ErrOut out[ERR_FIELDS] = {};
  out[position] = &text;
  ErrIGet(language, out);
  return text;
}

int ErrGet(ErrOut component, ErrOut version, ErrOut module, ErrOut line, ErrOut error, ErrOut rc,
           ErrOut detail, ErrOut system_call, ErrOut error_number, ErrOut location, ErrOut time,
           ErrOut release, ErrOut errno_text, ErrOut counter) {
  return ErrGetLang(kNoLanguage, component, version, module, line, error, rc, detail, system_call,
                    error_number, location, time, release, errno_text, counter);
}

int ErrGetLang(VEM_UC language, ErrOut component, ErrOut version, ErrOut module, ErrOut line,
               ErrOut error, ErrOut rc, ErrOut detail, ErrOut system_call, ErrOut error_number,
               ErrOut location, ErrOut time, ErrOut release, ErrOut errno_text, ErrOut counter) {
  return ErrIGet(language,
                 {nullptr, nullptr,  error,   rc,      component,   release,      version,
                  module,  line,     detail,  time,    system_call, error_number, errno_text,
                  counter, location, nullptr, nullptr, nullptr,     nullptr,      nullptr});
}

int ErrGetAll(ErrOut component, ErrOut version, ErrOut module, ErrOut line, ErrOut error, ErrOut rc,
              ErrOut detail, ErrOut system_call, ErrOut error_number, ErrOut location, ErrOut time,
              ErrOut release, ErrOut errno_text, ErrOut counter, ErrOut error_msg_no,
              ErrOut error_vargs, ErrOut detail_msg_no, ErrOut detail_vargs) {
  return ErrIGet(
      kNoLanguage,
      {nullptr, nullptr,  error,        rc,          component,     release,      version,
       module,  line,     detail,       time,        system_call,   error_number, errno_text,
       counter, location, error_msg_no, error_vargs, detail_msg_no, detail_vargs, nullptr});
}

// ---- The whole record ------------------------------------------------------------------------

void ErrFmtFld(u16string_view prefix, u16string_view label, u16string_view value,
               u16string* output) {
  constexpr std::size_t kLabelWidth = 12;
  constexpr std::size_t kValueWidth = 62;
  while (!value.empty()) {
    std::size_t length = std::min(value.find(u'\n'), value.size());
    std::size_t dropped = 1;  // the newline or blank behind the line
    if (length > kValueWidth) {
      const std::size_t blank = value.rfind(u' ', kValueWidth);
      const bool at_blank = blank != value.npos && blank > 0;
      length = at_blank ? blank : kValueWidth;
      dropped = at_blank ? 1 : 0;
    }
    output->append(prefix).append(label).append(kLabelWidth - label.size(), u' ');
    output->append(value.substr(0, length)).push_back(u'\n');

    value.remove_prefix(std::min(length + dropped, value.size()));
    if (prefix.starts_with(u'\n')) prefix.remove_prefix(1);
    label = {};
  }
}

const VEM_UC* ErrGetInfoTxt() { return ErrIGetInfoTxt(kNoLanguage); }
const VEM_UC* ErrGetInfoTxtLang(VEM_UC language) { return ErrIGetInfoTxt(language); }

const VEM_UC* ErrIGetInfoTxt(VEM_UC language) try {
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr || block->length == 0) return u"";
  RecordTexts texts;
  if (read_all(language, &texts) != ERR_OK) return u"";

  u16string& output = block->info_text;
  output.clear();
  for (const i32 position : kPrintOrder) {
    if (is_message_field(position) || *texts.text[position] == 0) continue;
    ErrFmtFld(u"\n", kFieldLabels[position], texts.text[position], &output);
    if (position != ERR_FLD_ERROR) output.pop_back();  // an empty line follows the error alone
  }
  output.push_back(u'\n');
  return output.c_str();
} catch (const std::bad_alloc&) {
  return u"";
}

int ErrTrace(DpHandle hdl) try {
  const ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  if (hdl == DpTrcHandle && DpTraceLevel == 0) return ERR_OK;
  if (block->length == 0) {
    TRACE_ERROR(u"ErrTrace: no error info available");
    return ERR_NO_INFO;
  }
  RecordTexts texts;
  const int rc = read_all(kNoLanguage, &texts);
  if (rc != ERR_OK) return rc;

  const u16string stars(77, u'*');
  trace::LineBracket bracket(1);
  DpTrc(hdl, u"\n%s\n*\n", stars.c_str());
  for (const i32 position : kPrintOrder) {
    if (is_message_field(position) || *texts.text[position] == 0) continue;
    u16string lines = position == ERR_FLD_TIME ? u"*\n" : u"";
    ErrFmtFld(u"*  ", kFieldLabels[position], texts.text[position], &lines);
    DpTrc(hdl, u"%s", lines.c_str());
  }
  DpTrc(hdl, u"*\n%s\n\n", stars.c_str());
  return ERR_OK;
} catch (const std::bad_alloc&) {
  return ERR_NO_MEMORY;
}

// ---- Small services --------------------------------------------------------------------------

VEM_UC* ErrGetErrnoTxt(i32 error_number, VEM_UC* buffer, i32 length) {
  if (length < 1) return nullptr;
  copy_cut({buffer, static_cast<std::size_t>(length)}, NTErrorText(static_cast<u32>(error_number)));
  return buffer;
}

void ErrGetRelease(VEM_UC* buffer, i32 length) {
  if (buffer == nullptr || length < 1) return;
  copy_cut({buffer, static_cast<std::size_t>(length)}, kLibraryRelease);
}

i32 DpGetLibVersion() { return 2; }

void ErrPutU32BE(u8* target, u32 value) {
  for (int i = 0; i < 4; i++) target[i] = static_cast<u8>(value >> (24 - 8 * i));
}
