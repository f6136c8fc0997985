// error_record_block.h
// What the error module keeps for each thread, and the one reader of records. Only the files
// error_record*.cpp use it.
//
// A record is 21 texts in a row, each with its terminator. It may come from any partner, so its
// fields are found by split_record alone, which never looks beyond the record's length.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

#include "trace/error_record.h"

struct ErrThrBlk {
  u32 length = 0;  // units of the record in use; 0: the thread holds no record
  u32 counter = 0;
  i32 message_number_length = 5;
  std::u16string location;
  std::u16string info_text;  // what ErrGetInfoTxt handed out
  std::u16string merged_error;
  std::u16string merged_detail;
  std::u16string message_file_name;
  std::FILE* message_file = nullptr;
  VEM_UC record[ERR_MAX_LENGTH] = {};

  std::u16string_view content() const { return {record, length}; }
};

struct RecordFields {
  const VEM_UC* text[ERR_FIELDS];  // an empty text where the record has none
  i32 count;                       // texts that end within the record, at most 21
};
RecordFields split_record(std::u16string_view record);

// Whether a record begins and ends as one.
bool has_eyecatchers(std::u16string_view record);

// The text of a message number with its arguments filled in; false when there is none.
bool find_message_text(const VEM_UC* number, const VEM_UC* arguments, VEM_UC language,
                       std::u16string* text);

// Shows a damaged record in the trace.
void ErrTrcBadInfo(const VEM_UC* record, u32 length, const VEM_UC* title);

// Appends a labelled value, folded at 62 units. Only the first line has the label, and a newline at
// the front of the prefix.
void ErrFmtFld(std::u16string_view prefix, std::u16string_view label, std::u16string_view value,
               std::u16string* output);

// Label of a field in printed forms, such as u"SYSTEM CALL".
extern const VEM_UC* const kFieldLabels[ERR_FIELDS];

// The fields in the order in which they are printed. Those of message numbers only help to find
// out why a record was refused.
constexpr i32 kPrintOrder[] = {
    ERR_FLD_LOCATION,     ERR_FLD_ERROR,        ERR_FLD_TIME,        ERR_FLD_RELEASE,
    ERR_FLD_COMPONENT,    ERR_FLD_VERSION,      ERR_FLD_RC,          ERR_FLD_MODULE,
    ERR_FLD_LINE,         ERR_FLD_DETAIL,       ERR_FLD_SYSTEM_CALL, ERR_FLD_ERRNO,
    ERR_FLD_ERRNO_TEXT,   ERR_FLD_ERROR_MSG_NO, ERR_FLD_ERROR_VARGS, ERR_FLD_DETAIL_MSG_NO,
    ERR_FLD_DETAIL_VARGS, ERR_FLD_COUNTER,
};
constexpr bool is_message_field(i32 position) { return position >= ERR_FLD_ERROR_MSG_NO; }
