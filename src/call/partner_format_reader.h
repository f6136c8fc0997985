// partner_format_reader.h
// The containers in which a partner tells how it writes its data. They set the connection's
// PartnerFormat and ConversionOptions, by which every value is then adapted. A partner that names
// more than 16 code pages gets ZOPGET_INVALID_PROTOCOL.
#pragma once

#include "core/control_block.h"

// Eight bytes: version, byte order, float format, form of characters, digits of the code page.
// ZOPGET_INVALID_PROTOCOL for a later version or an unknown form.
GetCode zop_read_protocol_header(ZOP_HANDLE handle, u32 length);
GetCode zop_check_protocol_header(ZOP_HANDLE handle, const u8* header);

// What it would rather write. Its treatment of errors holds at once, its code page and character
// size when the message has been received. ZOPGET_INVALID_PROTOCOL for a size but 1, 2 and 4.
GetCode zop_read_unicode_header(ZOP_HANDLE handle, u32 length);

// Whether characters are converted at all, unless the program has decided that.
GetCode zop_read_convert_flag(ZOP_HANDLE handle, u32 length);

// After a whole message: what it has announced is in force. The second takes only a Unicode header.
void take_pending_format(ZopCntl& connection);
void zop_take_partner_release(ZopCntl* connection);
