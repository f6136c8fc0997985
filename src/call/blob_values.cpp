#include "call/blob_values.h"

#include <cstdlib>

#include "tables/raise.h"
#include "zop/zop.h"

namespace {

void check_class(const ZOP_BLOB* blob) {
  if (blob->kind != kBlobClass) OX_RAISE_AS(u"resizeBlob", u"CALL_FUNCTION_BLOB_CLASS", blob->kind);
}

}  // namespace

void check_blob(const ZOP_BLOB* blob) {
  check_class(blob);
  if (blob->subkind != ZOPTYPE_CHAR && blob->subkind != ZOPTYPE_BYTE) {
    OX_RAISE_AS(u"resizeBlob", u"CALL_FUNCTION_BLOB_TYPE", blob->subkind);
  }
}

bool resize_blob_buffer(ZOP_BLOB* blob, u32 size) {
  void* resized = nullptr;
  if (size == 0) {
    std::free(blob->data);
  } else if (resized = std::realloc(blob->data, size); !resized) {
    return false;
  }
  blob->data = static_cast<u8*>(resized);
  blob->length = size;
  return true;
}

void resizeBlob(ZOP_BLOB* blob, u32 size) {
  check_blob(blob);
  if (!resize_blob_buffer(blob, size)) OX_RAISE(u"CALL_FUNCTION_BLOB_NO_MEMORY", size);
}

ZOP_RC ZopResizeBlobU(ZOP_BLOB* blob, u32 size) {
  if (!blob) return ZOP_FAILURE;
  check_class(blob);
  return resize_blob_buffer(blob, size) ? ZOP_OK : ZOP_FAILURE;
}
