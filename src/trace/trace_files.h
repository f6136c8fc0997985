// trace_files.h
// Trace files and the streams behind trace handles. The process has one main trace file; each
// thread writes its component lines to a stream of its own, which starts as the main trace file.
#pragma once

#include "trace/trace.h"

// Opens a trace file and writes its header. Without a name, or when it cannot be opened, the
// answer is standard error. What is appended counts as a file of the library's own.
std::FILE* CTrcOpen(const VEM_UC* name, const VEM_UC* mode);

// Makes a file, or an open stream, the calling thread's trace stream, and the main trace file when
// there is none.
// Callers rely on: CTrcThrInit sets the global level for the first file only, CTrcThrInitFp always.
std::FILE* CTrcThrInit(const VEM_UC* name, u8 truncate, i32 level);
std::FILE* CTrcThrInitFp(std::FILE* stream, i32 level);

// Makes an open stream the calling thread's trace stream and nobody else's. From now on the default
// handle leads each thread to its own stream; those without one go on in the main trace file or on
// standard error. false: no memory, or no room for a component.
bool CTrcThrOwnFp(std::FILE* stream);
void CTrcThrForgetFp();  // the thread has none any more

// Opens a file with a level of its own as the calling thread's trace stream. Answers its handle;
// standard error when no more handles can be had.
DpHandle CTrcOpenHdl(const VEM_UC* name, u8 truncate, i32 level);

// Closes the stream of a handle. Whoever wrote to it goes on in the main trace file, or on standard
// error when it was that file; then all components are gone too. Answers 0.
int CTrcClose(DpHandle hdl);

// Closes the stream of the thread that registered a component; the thread goes on in the main trace
// file. Answers 0, or -1 for a handle without such a thread.
int CTrcThrClose(DpHandle hdl);

// What stands behind a handle. Letter, level and indent are 0 for a handle that is no component.
std::FILE* CTrcGetFile(DpHandle hdl);
i32 CTrcGetLevel(DpHandle hdl);  // 3 for a handle without a letter
void CTrcGetHdlInfo(DpHandle hdl, std::FILE** stream, VEM_UC* letter, i32* level, i32* indent);
void CTrcGetHdlInfoShort(DpHandle hdl, std::FILE** stream, VEM_UC* letter, i32* level);
