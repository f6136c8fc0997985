#include "trace/error_record_exchange.h"

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <new>

#include "platform/platform.h"
#include "text/ascii_and_ebcdic.h"
#include "text/c_runtime_text16.h"
#include "text/error_number_texts.h"
#include "text/system_names.h"
#include "text/utf8_streams.h"
#include "text/utf8_strings_and_fields.h"
#include "trace/error_record_block.h"

using std::u16string;
using std::u16string_view;

namespace {

constexpr VEM_UC kTraceModule[] = u"errinfo";
constexpr u8 kEbcdicEyecatcher[] = {0x5C, 0xC5, 0xD9, 0xD9, 0x5C};
constexpr u16string_view kArgumentSeparator = u";;;;";

ErrTxtHook message_text_hook = ErrGetTxt;

// The message file, open and at its start; null when it cannot be opened.
std::FILE* rewound_message_file(ErrThrBlk* block) {
  if (block->message_file != nullptr) {
    std::rewind(block->message_file);
    return block->message_file;
  }
  if (block->message_file_name.empty()) {
    const char* name = platform::environment("ERR_MSG_FILE");
    block->message_file_name = text_from_system(name != nullptr ? name : "errmsg");
  }
  const VEM_UC* name = block->message_file_name.c_str();
  block->message_file = fopenU(name, u"r");
  if (block->message_file == nullptr) {
    const int error = errno;
    TRACE(2, u"ErrGetTxt: can't open file %s (%d %.127s)\n", name, error,
          NTErrorText(static_cast<u32>(error)));
  }
  return block->message_file;
}

// The argument at the front of a list, which moves behind it.
u16string_view take_argument(u16string_view* list) {
  const std::size_t end = list->find(kArgumentSeparator);
  const u16string_view argument = list->substr(0, end);
  list->remove_prefix(end == list->npos ? list->size() : end + kArgumentSeparator.size());
  return argument;
}

u16string_view numbered_argument(u16string_view list, VEM_UC digit) {
  for (VEM_UC skipped = u'1'; skipped < digit; skipped++) {
    if (list.empty()) {
      TRACE(2, u"ErrMergeTxt: no vargs for &%c\n", digit);
      break;
    }
    take_argument(&list);
  }
  return take_argument(&list);
}

}  // namespace

// ---- Exchange --------------------------------------------------------------------------------

int ErrCpIntToNet(void* area, u32* written, u32 size) {
  const ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  return ErrCpIntToNet2(area, written, size, block->record, block->length);
}

int ErrCpIntToNet2(void* area, u32* written, u32 size, const VEM_UC* record, u32 length) {
  u32 bytes = 0;
  const i32 rc =
      rscpe8_u16_to_utf8(area, static_cast<i32>(size), &bytes, record, static_cast<i32>(length));
  if (written != nullptr) *written = bytes;
  return rc == CONV_OK ? ERR_OK : ERR_NOT_CONVERTIBLE;
}

int ErrCpNetToInt(const void* bytes, u32 length) {
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  if (length > ERR_MAX_LENGTH) {
    TRACE_ERROR(u"ErrCpNetToInt2: internal area too small (%d<%d)", ERR_MAX_LENGTH, length);
    return ERR_TOO_LARGE;
  }

  const u8* begin = static_cast<const u8*>(bytes);
  if (length >= std::size(kEbcdicEyecatcher) &&
      std::equal(std::begin(kEbcdicEyecatcher), std::end(kEbcdicEyecatcher), begin)) {
    rscpc4_bytes_to_u16(block->record, bytes, static_cast<i32>(length));
    block->length = length;
  } else {
    u32 units = 0;
    const i32 rc =
        rscpe8_utf8_to_u16(block->record, ERR_MAX_LENGTH, &units, bytes, static_cast<i32>(length));
    block->length = rc == CONV_OK ? units : 0;
    if (rc != CONV_OK) return ERR_NOT_CONVERTIBLE;
  }

  if (has_eyecatchers(block->content())) return ERR_OK;
  TRACE_ERROR(u"ErrCpNetToInt: bad err info (eyecatcher destroyed)");
  ErrTrcBadInfo(block->record, block->length, u"bad err info");
  return ERR_BAD_EYECATCHER;
}

int ErrGetAttr(VEM_UC** record, u32* length) {
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  *record = block->record;
  *length = block->length;
  return block->length > 0 ? ERR_OK : ERR_NO_INFO;
}

int ErrCpTo(const VEM_UC* record, u32 length) {
  if (!has_eyecatchers({record, length})) {
    TRACE_ERROR(u"ErrCpTo: bad err info (eyecatcher destroyed)");
    ErrTrcBadInfo(record, length, u"bad err info");
    return ERR_BAD_EYECATCHER;
  }
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  if (length > ERR_MAX_LENGTH) {
    TRACE_ERROR(u"ErrCpTo: error info too large (%d bytes)", length);
    return ERR_TOO_LARGE;
  }
  std::copy_n(record, length, block->record);
  block->length = length;
  ErrReplace(ERR_FLD_COUNTER, ++block->counter);
  return ERR_OK;
}

int ErrCpFrom(void* area, u32 size) {
  const ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  const u32 bytes = block->length * u32{sizeof(VEM_UC)};
  if (size < bytes) return ERR_TOO_LARGE;
  std::copy_n(reinterpret_cast<const u8*>(block->record), bytes, static_cast<u8*>(area));
  return ERR_OK;
}

int ErrSetLength(u32 length) {
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  if (length > ERR_MAX_LENGTH) {
    TRACE_ERROR(u"ErrSetLength: bad parameter len (%u)", length);
    return ERR_BAD_PARAMETER;
  }
  block->length = length;
  return ERR_OK;
}

// ---- Texts of message numbers ----------------------------------------------------------------

bool ErrGetTxt(const VEM_UC* number, VEM_UC language, VEM_UC* output, u32 size) try {
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr || size == 0) return false;
  std::FILE* file = rewound_message_file(block);
  if (file == nullptr) return false;

  VEM_UC buffer[256];
  while (fgetsU16(buffer, std::size(buffer), file) != nullptr) {
    u16string_view line = buffer;
    if (!line.starts_with(language) || !line.substr(1).starts_with(number)) continue;
    line = line.substr(1 + u16string_view(number).size(), size - 1);
    if (line.ends_with(u'\n')) line.remove_suffix(1);
    *std::copy(line.begin(), line.end(), output) = 0;
    return true;
  }
  return false;
} catch (const std::bad_alloc&) {
  return false;
}

bool find_message_text(const VEM_UC* number, const VEM_UC* arguments, VEM_UC language,
                       u16string* text) {
  VEM_UC message[256];
  if (!message_text_hook(number, language, message, std::size(message))) return false;
  if (ErrMergeTxt(text, message, arguments) != ERR_OK) throw std::bad_alloc();
  return true;
}

int ErrMergeTxt(u16string* output, const VEM_UC* text, const VEM_UC* arguments) try {
  output->clear();
  u16string_view next = arguments;
  for (; *text != 0; text++) {
    if (*text != u'&') {
      output->push_back(*text);
    } else if (text[1] >= u'0' && text[1] <= u'9') {
      text++;
      output->append(numbered_argument(arguments, *text));
    } else if (next.empty()) {
      TRACE(2, u"ErrMergeTxt: no vargs\n");
    } else {
      output->append(take_argument(&next));
    }
  }
  return 0;
} catch (const std::bad_alloc&) {
  return ERR_NO_MEMORY;
}

int ErrGetVargFmt(u16string* output, const VEM_UC* format) try {
  output->clear();
  u16string_view rest = format;
  while (true) {
    rest.remove_prefix(std::min(rest.find(u'%'), rest.size()));
    if (rest.empty()) return 0;
    if (rest.starts_with(u"%%")) {
      rest.remove_prefix(2);
      continue;
    }
    const std::size_t end = std::min(rest.find_first_of(u"diouxXeEfgns"), rest.size() - 1);
    if (!output->empty()) output->append(kArgumentSeparator);
    output->append(rest.substr(0, end + 1));
    rest.remove_prefix(end + 1);
  }
} catch (const std::bad_alloc&) {
  return ERR_NO_MEMORY;
}

int ErrSetTxtHook(ErrTxtHook hook) {
  message_text_hook = hook;
  return 0;
}

int ErrSetMsgFile(const VEM_UC* name) try {
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  if (block->message_file_name.empty()) block->message_file_name = name;
  return ERR_OK;
} catch (const std::bad_alloc&) {
  return ERR_NO_MEMORY;
}

int ErrSetMsgNoLen(i32 length) {
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  if (length < 0 || length > 10) return ERR_BAD_PARAMETER;
  block->message_number_length = length;
  return ERR_OK;
}
