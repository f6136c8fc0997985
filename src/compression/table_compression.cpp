#include "compression/table_compression.h"

#include <atomic>

#include "compression/compressed_streams.h"
#include "compression/compressor_lock.h"
#include "tables/table_api.h"

namespace {

// What the data behind a stream's header is. Every kind up to the last that is not plain holds a
// compressed stream.
constexpr u32 kKindAt = 1;
constexpr u8 kPlainKind = 0;
constexpr u8 kCompressedKind = 2;

constexpr u32 kPlainPiece = 2048;
constexpr u32 kCompressedPiece = 1024;
constexpr i32 kCodecErrors = 1000;

constinit std::atomic<CsPrintHook> error_hook;

template <class... A>
void report(Format<A...> format, A... arguments) {
  if (const CsPrintHook hook = error_hook) hook(format, arguments...);
}

// Passes a result on, and tells of it if it is a failure. The site is a number by which readers of
// the error file know the place.
i32 checked(i32 result, i32 site, const VEM_UC* operation, const VEM_UC* what) {
  if (result != ITS_OK) report(u"%-5d ==> error %s %s\n", site, operation, what);
  return result;
}
i32 compressing(i32 result, i32 site, const VEM_UC* what) {
  return checked(result, site, u"ItCompress", what);
}
i32 expanding(i32 result, i32 site, const VEM_UC* what) {
  return checked(result, site, u"ItDecompress", what);
}

// The next piece of a stream, as far as a codec has not read it.
template <u32 kSize>
class Input {
 public:
  explicit Input(ItsStream* stream) : stream_(stream) {}

  void read_piece() {
    ItsRead(stream_, bytes_, kSize, &end_);  // fewer bytes, or none, at the stream's end
    at_ = 0;
  }
  void skip(i32 count) { at_ += u32(count); }
  const u8* data() const { return bytes_ + at_; }
  i32 size() const { return i32(end_ - at_); }

 private:
  ItsStream* stream_;
  u32 at_ = 0;
  u32 end_ = 0;
  u8 bytes_[kSize];
};

i32 compress_data(ItsStream* destination, ItsStream* source, i32 handle, i64 length) {
  Input<kPlainPiece> input(source);
  u8 output[kCompressedPiece];
  for (i32 result = CS_INPUT_USED; result != CS_END_OF_STREAM;) {
    if (result == CS_INPUT_USED) input.read_piece();
    i32 read, written;
    result = CsRCompress(handle, length, input.data(), input.size(), output, kCompressedPiece, 0,
                         &read, &written);
    if (result < 0) {
      report(u"COMPRESS ol %ld len %ld lenout %ld br %ld bc %ld rc %d\n", i32(length), input.size(),
             kCompressedPiece, read, written, result);
      return kCodecErrors - result;
    }
    input.skip(read);
    if (const i32 error = ItsWrite(destination, output, u32(written))) {
      return compressing(error, result == CS_END_OF_STREAM ? 882 : 806, u"->ItsWrite");
    }
  }
  return ITS_OK;
}

// A stream that is open behind its header.
struct Source {
  ItsStream stream;
  u8 header[kItsHeaderSize];

  i32 open(ITAB_H table) { return ItsOpen(table, kItsRead | kItsHeader, &stream, header); }
  u8 kind() const { return header[kKindAt]; }
  i64 plain_length() const { return i64{stream.limit} - kItsHeaderSize; }
  i32 read_head(u8* head) {
    u32 count;
    return ItsRead(&stream, head, CS_HEAD_SIZE, &count);
  }
};

i32 copy_data(ItSink sink, void* context, Source& source) {
  Input<kPlainPiece> input(&source.stream);
  for (i64 missing = source.plain_length(); missing != 0; missing -= input.size()) {
    input.read_piece();
    if (missing < 0 || input.size() == 0) return expanding(ITS_ERROR, 1092, u"->ItsRead");
    if (const i32 error = sink(context, {input.data(), u32(input.size())})) {
      return expanding(error, 1001, u"->ItsWrite");
    }
  }
  return ITS_OK;
}

i32 expand_data(ItSink sink, void* context, ItsStream* source, i32 handle) {
  Input<kCompressedPiece> input(source);
  u8 output[kPlainPiece];
  for (i32 result = CS_INPUT_USED; result != CS_END_OF_STREAM;) {
    const bool wants_input = result == CS_INPUT_USED;
    if (wants_input) input.read_piece();
    const bool source_ended = wants_input && input.size() == 0;
    i32 read, written;
    result =
        CsRDecompress(handle, input.data(), input.size(), output, kPlainPiece, 0, &read, &written);
    if (result < 0) {
      report(u"DECOMPR len %ld br %ld bc %ld rc %d\n", input.size(), read, written, result);
      return kCodecErrors - result;
    }
    input.skip(read);
    if (const i32 error = written != 0 ? sink(context, {output, u32(written)}) : ITS_OK) {
      return expanding(error, 1129, u"->ItsWrite");
    }
    if (source_ended && result == CS_INPUT_USED) return expanding(ITS_ERROR, 1092, u"->ItsRead");
  }
  return ITS_OK;
}

i32 expand(ItSink sink, void* context, Source& source) {
  if (source.kind() == kPlainKind) return copy_data(sink, context, source);
  if (source.kind() > kCompressedKind) return expanding(ITS_ERROR, 1016, u"ITS_ERROR");
  u8 head[CS_HEAD_SIZE];
  if (const i32 error = source.read_head(head)) return expanding(error, 1035, u"->ItsRead");
  const CompressionHandle handle;
  if (const i32 error = CsRInitDecompress(handle.get(), head)) {
    report(u"CsRInitDecompress rc %d\n", error);
    return expanding(ITS_ERROR, 1061, u"ITS_ERROR");
  }
  return expand_data(sink, context, &source.stream, handle.get());
}

i32 write_to_stream(void* stream, std::span<const u8> bytes) {
  return ItsWrite(static_cast<ItsStream*>(stream), bytes.data(), u32(bytes.size()));
}

}  // namespace

void ItSetCompressionErrorHook(CsPrintHook hook) { error_hook = hook; }

// Opening a stream without a header cannot fail, and it has nothing to close.
i32 ItCompress(ITAB_H destination, ITAB_H source) {
  if (destination == source) return compressing(ITS_ERROR, 724, u"->ItsOpen");
  ItsStream in, out;
  ItsOpen(source, kItsRead, &in, nullptr);
  u8 header[kItsHeaderSize] = {};
  header[kKindAt] = kCompressedKind;
  if (const i32 error = ItsOpen(destination, kItsWrite | kItsHeader, &out, header)) {
    return compressing(error, 724, u"->ItsOpen");
  }

  const i64 length = i64(u64{ItFillU(source)} * ItLengU(source));
  const CompressionHandle handle;
  u8 head[CS_HEAD_SIZE];
  if (const i32 error = CsRInitCompress(handle.get(), head, length, CS_LZH)) {
    report(u"CsRInitCompress rc %d\n", error);
    return compressing(ITS_ERROR, 763, u"->CsInitCompr");
  }
  if (const i32 error = write_to_stream(&out, head)) return compressing(error, 780, u"->ItsWrite");
  if (const i32 error = compress_data(&out, &in, handle.get(), length)) return error;
  return compressing(ItsClose(&out), 916, u"->ItsClose");
}

i32 ItDecompress(ITAB_H destination, ITAB_H source) {
  Source in;
  const i32 opened = destination == source ? ITS_ERROR : in.open(source);
  if (opened != ITS_OK) return expanding(opened, 962, u"->ItsOpen");
  ItsStream out;
  ItsOpen(destination, kItsWrite, &out, nullptr);
  return expand(write_to_stream, &out, in);
}

i32 ItDecompressTo(ItSink sink, void* context, ITAB_H source) {
  Source in;
  if (const i32 error = in.open(source)) return expanding(error, 962, u"->ItsOpen");
  return expand(sink, context, in);
}

i64 ItExpandedLength(ITAB_H source) {
  Source in;
  if (const i32 error = in.open(source)) return error;
  if (in.kind() == kPlainKind) return in.plain_length();
  u8 head[CS_HEAD_SIZE];
  if (in.kind() > kCompressedKind || in.read_head(head) != ITS_OK) return ITS_ERROR;
  return CsRGetHead(head);
}
