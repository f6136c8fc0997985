#include "compression/compressed_streams.h"

#include <utility>

#include "compression/work_area.h"

namespace {

using compression::debug;
using compression::trace;
using Bytes = std::span<const u8>;

// The debug lines in which the two directions differ.
struct Texts {
  Format<u32, u32> original_crc, compressed_crc;
  Format<u32> original_dump, compressed_dump;
  Format<u32, u32> counts, original_end, compressed_end;
  Format<i32> goes_on, failed;
};

constexpr Texts kCompressTexts = {
    u"    original data: pos = %6d   CRC = %8x\n",
    u"    compress data: pos = %6d   CRC = %8x\n",
    u"\n    compr: original data: len = %d\n",
    u"\n    compr: compress data: len = %d\n",
    u"    compress: read = %6d     written = %6d\n",
    u"<<CsRCompress: end of stream: original CRC = %8x (pos %d)\n",
    u"                              compress CRC = %8x (pos %d)\n",
    u"<<CsRCompress: rc = %d\n",
    u"\n>>ERROR: CsRCompress: return value = %d\n",
};

constexpr Texts kDecompressTexts = {
    u"    original data: pos = %6d  CRC = %8x\n",
    u"    compress data: pos = %6d  CRC = %8x\n",
    u"\n    decompr: original data: len = %d\n",
    u"\n    decompr: compress data: len = %d\n",
    u"    decompress: read = %6d     written = %6d\n",
    u"<<CsRDecompress: end of stream: original CRC = %8x (pos %d)\n",
    u"                                compress CRC = %8x (pos %d)\n",
    u"<<CsRDecompress: rc = %d\n",
    u"ERROR: CsRDecompress: return value = %d\n",
};

bool has_flag(CsDebugFlag flag) { return (CsRDebugFlags() & flag) != 0; }

void begin_stream(CsWorkArea* area, CsWorkArea::Job job, i32 length) {
  area->job = job;
  area->original_crc = {.block_size = 65536};
  area->compressed_crc = {.block_size = 1024};
  CsRFreeHandle(std::exchange(area->test_handle, 0));
  trace(u"    stream length = %d\n", length);
}

void trace_whole(CsCrc* crc, Bytes bytes, Format<u32, u32> line) {
  CsRCrcAdd(crc, bytes, false);
  trace(line, crc->total, crc->value);
}

void trace_in_blocks(CsCrc* crc, Bytes bytes, Format<u32, u32> line) {
  while (!bytes.empty()) {
    bytes = bytes.subspan(CsRCrcAdd(crc, bytes, true));
    trace(line, crc->total, crc->value);
  }
}

// Of bytes that the checksum has just taken.
void dump(Bytes bytes, const CsCrc& crc, Format<u32> heading) {
  debug(heading, u32(bytes.size()));
  CsRTraceBuffer(bytes, crc.total - u32(bytes.size()));
}

// Ends the stream after an error.
i32 finish_call(CsWorkArea* area, i32 result, const Texts& texts) {
  if (result < 0) {
    area->job = CsWorkArea::kIdle;
    debug(texts.failed, result);
  } else if (result == CS_END_OF_STREAM) {
    const u32 original = area->original_crc.total, compressed = area->compressed_crc.total;
    trace(texts.original_end, CsRCrcEnd(&area->original_crc), original);
    trace(texts.compressed_end, CsRCrcEnd(&area->compressed_crc), compressed);
    CsRFreeHandle(std::exchange(area->test_handle, 0));
  } else {
    trace(texts.goes_on, result);
  }
  return result;
}

CsWorkArea::Job job_of_head(const u8* head) {
  if (CsRHeadAlgorithm(head) == CS_HEAD_LZC) return CsWorkArea::kLzcDecompress;
  return CsRHeadAlgorithm(head) == CS_HEAD_LZH ? CsWorkArea::kLzhDecompress : CsWorkArea::kIdle;
}

CsWorkArea::Job job_of_options(i32 options) {
  if ((options & CS_ALGORITHM_BITS) == CS_LZC) return CsWorkArea::kLzcCompress;
  return (options & CS_ALGORITHM_BITS) == CS_LZH ? CsWorkArea::kLzhCompress : CsWorkArea::kIdle;
}

i32 decode(CsWorkArea* area, auto... arguments) {
  if (area->job == CsWorkArea::kLzcDecompress) return CsRLzcDecompress(area, arguments...);
  if (area->job == CsWorkArea::kLzhDecompress) return CsRLzhDecompress(area, arguments...);
  return CS_UNKNOWN_ALGORITHM;
}

i32 encode(CsWorkArea* area, auto... arguments) {
  if (area->job == CsWorkArea::kLzcCompress) return CsRLzcCompress(area, arguments...);
  if (area->job == CsWorkArea::kLzhCompress) return CsRLzhCompress(area, arguments...);
  debug(u"\n>>ERROR: CsRCompress: Unknow Algorithmus.\n");
  return CS_UNKNOWN_ALGORITHM;
}

// Decompresses what a call has written, and throws the output away. 0 or a negative code.
i32 test_early(CsWorkArea* area, Bytes written, i32 options) {
  const bool first = (options & CS_FIRST_CALL) != 0;
  if (first && CsRGetHandle(&area->test_handle) != CS_OK) return CS_INVALID_HANDLE;
  CsWorkArea* const tester = CsRWorkArea(area->test_handle);
  if (tester == nullptr || written.empty()) return CS_OK;
  if (first) tester->job = job_of_head(written.data());

  i32 result = CS_OUTPUT_FULL;
  for (; result == CS_OUTPUT_FULL; options = 0) {
    u8 scratch[4096];
    i32 read = 0, produced = 0;
    result = decode(tester, written.data(), i32(written.size()), scratch, i32(sizeof scratch),
                    options, &read, &produced);
    written = written.subspan(u32(read));
  }
  if (result < 0) {
    debug(u"\nERROR: CsRCompress: early decompress: rc = %d\n", result);
    return result;
  }
  trace(u"    early decompress: rc = %d\n", result);
  return CS_OK;
}

i32 debug_compression(CsWorkArea* area, Bytes read, Bytes written, i32 options) {
  const Texts& texts = kCompressTexts;
  trace_whole(&area->original_crc, read, texts.original_crc);
  trace_in_blocks(&area->compressed_crc, written, texts.compressed_crc);
  if (has_flag(CS_DEBUG_EARLY_TEST)) {
    if (const i32 error = test_early(area, written, options)) return error;
  }
  if (has_flag(CS_DEBUG_DUMP)) {
    dump(read, area->original_crc, texts.original_dump);
    dump(written, area->compressed_crc, texts.compressed_dump);
  } else {
    trace(texts.counts, u32(read.size()), u32(written.size()));
  }
  return CS_OK;
}

void debug_decompression(CsWorkArea* area, Bytes read, Bytes written) {
  const Texts& texts = kDecompressTexts;
  trace_in_blocks(&area->compressed_crc, read, texts.compressed_crc);
  trace_whole(&area->original_crc, written, texts.original_crc);
  if (has_flag(CS_DEBUG_DUMP)) {
    dump(read, area->compressed_crc, texts.compressed_dump);
    dump(written, area->original_crc, texts.original_dump);
  } else {
    trace(texts.counts, u32(read.size()), u32(written.size()));
  }
}

}  // namespace

i32 CsRCompress(i32 handle, i64 length, const u8* in, i32 in_length, u8* out, i32 out_length,
                i32 options, i32* read, i32* written) {
  trace(u"\n>>CsRCompress: handle = %3d   options = %x\n", handle, options);
  trace(u"    user: inlen = %d    outlen = %d\n", in_length, out_length);
  *read = *written = 0;
  CsWorkArea* const area = CsRWorkArea(handle);
  if (area == nullptr) {
    trace(u"\nERROR: CsRCompress: invalid handle");
    return CS_INVALID_HANDLE;
  }
  if (in_length < 0) return finish_call(area, CS_INPUT_TOO_SMALL, kCompressTexts);
  if ((options & CS_FIRST_CALL) != 0) begin_stream(area, job_of_options(options), i32(length));

  i32 result = encode(area, length, in, in_length, out, out_length, options, read, written);
  if (result >= 0 && CsRDebugFlags() != 0) {
    const i32 error = debug_compression(area, {in, u32(*read)}, {out, u32(*written)}, options);
    if (error != CS_OK) result = error;
  }
  return finish_call(area, result, kCompressTexts);
}

i32 CsRDecompress(i32 handle, const u8* in, i32 in_length, u8* out, i32 out_length, i32 options,
                  i32* read, i32* written) {
  trace(u"\n>>CsRDecompress: handle = %4d   options = %x\n", handle, options);
  trace(u"    user: inlen = %d    outlen = %d\n", in_length, out_length);
  *read = *written = 0;
  CsWorkArea* const area = CsRWorkArea(handle);
  if (area == nullptr) return CS_INVALID_HANDLE;
  if (in_length < 0) return finish_call(area, CS_INPUT_TOO_SMALL, kDecompressTexts);
  if (in == nullptr && in_length > 0) return finish_call(area, CS_MISSING_BUFFER, kDecompressTexts);
  if ((options & CS_FIRST_CALL) != 0) {
    if (in_length < CS_HEAD_SIZE) {
      debug(u"\nERROR: CsRDecompress(init): inlen = %d\n", in_length);
      return finish_call(area, CS_INPUT_TOO_SMALL, kDecompressTexts);
    }
    begin_stream(area, job_of_head(in), CsRGetHead(in));
  }

  const bool debugged = CsRDebugFlags() != 0 && area->job != CsWorkArea::kIdle;
  if (debugged) {
    CsCrc offered = area->compressed_crc;  // a copy: not all that is offered may be read
    trace_in_blocks(&offered, {in, u32(in_length)}, u"    input data: pos = %6d  CRC = %8x\n");
  }
  const i32 result = decode(area, in, in_length, out, out_length, options, read, written);
  if (result >= 0 && debugged) debug_decompression(area, {in, u32(*read)}, {out, u32(*written)});
  return finish_call(area, result, kDecompressTexts);
}

i32 CsRInitCompress(i32 handle, u8 head[CS_HEAD_SIZE], i64 length, i32 options) {
  i32 read, written;
  return std::min<i32>(CS_OK, CsRCompress(handle, length, nullptr, 0, head, CS_HEAD_SIZE,
                                          options | CS_FIRST_CALL, &read, &written));
}

i32 CsRInitDecompress(i32 handle, const u8 head[CS_HEAD_SIZE]) {
  i32 read, written;
  return std::min<i32>(
      CS_OK, CsRDecompress(handle, head, CS_HEAD_SIZE, nullptr, 0, CS_FIRST_CALL, &read, &written));
}
