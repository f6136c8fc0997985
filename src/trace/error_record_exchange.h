// error_record_exchange.h
// The thread's error record on its way to partners and back, and the texts of message numbers.
//
// On the wire a record is its 21 texts in UTF-8, each with its terminating zero byte, nothing
// between them and no length in front. Partners on older hosts send one EBCDIC byte a unit.
// Results are the codes of error_record.h.
#pragma once

#include <string>

#include "platform/types.h"
#include "trace/error_record.h"

// ---- Exchange --------------------------------------------------------------------------------
// Writes the thread's record in wire form into an area of size bytes. *written (may be null)
// receives the bytes used, 0 without a record. ERR_NOT_CONVERTIBLE also when the area is too small.
int ErrCpIntToNet(void* area, u32* written, u32 size);
int ErrCpIntToNet2(void* area, u32* written, u32 size, const VEM_UC* record, u32 length);

// Makes length bytes from a partner the thread's record. More than 500 are refused and change
// nothing. A damaged record is kept; each attempt to read it says so.
int ErrCpNetToInt(const void* bytes, u32 length);

// Lends the thread's record as it stands in memory, to be kept with ErrCpTo's help across calls
// that may replace it. length counts units. ERR_NO_INFO when there is none.
int ErrGetAttr(VEM_UC** record, u32* length);

// Makes such a copy the thread's record again, with the thread's next counter.
int ErrCpTo(const VEM_UC* record, u32 length);

int ErrCpFrom(void* area, u32 size);  // copies the record into an area of size bytes
int ErrSetLength(u32 length);         // units of the record in use; 0 ends it

// ---- Texts of message numbers ----------------------------------------------------------------
// A message file is UTF-8 with one text a line: a language letter, the message number, the text.
// It is the one named by ErrSetMsgFile, by the variable ERR_MSG_FILE, or "errmsg".
using ErrTxtHook = bool (*)(const VEM_UC* number, VEM_UC language, VEM_UC* output, u32 size);
bool ErrGetTxt(const VEM_UC* number, VEM_UC language, VEM_UC* output, u32 size);
int ErrSetTxtHook(ErrTxtHook hook);     // takes the place of ErrGetTxt; set it before threads start
int ErrSetMsgFile(const VEM_UC* name);  // once a thread; later calls change nothing
int ErrSetMsgNoLen(i32 length);         // units of a message number, at most 10; 5 at the start

// Fills the placeholders of a text with arguments joined by ";;;;": "&1" to "&9" take the argument
// of that number, a bare "&" the next one.
int ErrMergeTxt(std::u16string* output, const VEM_UC* text, const VEM_UC* arguments);

// The conversion specifications of a printf format, joined by ";;;;".
// Callers rely on: one ends at the first of the letters "diouxXeEfgns", so %c and %p take the text
// behind them along. Partners count the arguments of a message in this way.
int ErrGetVargFmt(std::u16string* output, const VEM_UC* format);
