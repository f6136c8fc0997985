#include "xml/xml_compression.h"

#include "compression/compressed_streams.h"
#include "compression/compressor_lock.h"

namespace {

constexpr u64 kLeastRoom = 128;
constexpr u64 kUsualRatio = 5;
constexpr u64 kMostDecompressorCalls = 250;

i32 in_one_call(u64 length) { return static_cast<i32>(std::min<u64>(length, INT32_MAX)); }

// call has the arguments of CsRDecompress.
template <class Call>
XMLCodecResult run(XMLBuffer* output, XMLBuffer* input, bool fixed, u64 expected, u64 most_calls,
                   Call call) {
  if (XMLBufferCountUnread(input) == 0) return XML_CODEC_DONE;
  if (XMLBufferGetFree(output) <= kLeastRoom &&
      (fixed || !XMLBufferReserve(output, std::max(expected, kLeastRoom)))) {
    return XML_CODEC_OUTPUT_FULL;
  }

  const CompressionHandle handle;
  for (u64 calls = 0; calls < most_calls; ++calls) {
    i32 read, written;
    const i32 result = call(handle.get(), input->read, in_one_call(XMLBufferCountUnread(input)),
                            output->write, in_one_call(XMLBufferGetFree(output)),
                            calls == 0 ? CS_FIRST_CALL : 0, &read, &written);
    if (result < 0) break;
    input->read += read;
    output->write += written;
    if (result == CS_END_OF_STREAM) return XML_CODEC_DONE;
    if (result == CS_OUTPUT_FULL) {
      if (fixed || XMLBufferGrow(output) == 0) return XML_CODEC_OUTPUT_FULL;
    } else if (read == 0 && written == 0) {
      break;  // the stream is cut short
    }
  }
  return XML_CODEC_FAILED;
}

}  // namespace

XMLCodecResult xzop_compress(XMLBuffer* output, XMLBuffer* input, bool fixed) {
  const u64 length = XMLBufferCountUnread(input);
  return run(output, input, fixed, length / kUsualRatio, UINT64_MAX,
             [length](i32 handle, const u8* in, i32 in_length, u8* out, i32 out_length, i32 options,
                      i32* read, i32* written) {
               return CsRCompress(handle, static_cast<i64>(length), in, in_length, out, out_length,
                                  options | CS_LZH, read, written);
             });
}

XMLCodecResult xzop_decompress(XMLBuffer* output, XMLBuffer* input, bool fixed) {
  return run(output, input, fixed, XMLBufferCountUnread(input) * kUsualRatio,
             kMostDecompressorCalls, CsRDecompress);
}
