// connect_header_writer.h
// What a side tells of itself in front of its first message: how it writes its data, who it is,
// and for a client who signs on. Each answers its first failure; ZOPIO_ERROR_NOHANDLE without a
// connection.
#pragma once

#include "core/control_block.h"

// For ZopCoreHooks::put_connect_header: the next two.
IoCode zop_put_message_start(ZOP_HANDLE handle);
IoCode zop_put_connect_header(ZOP_HANDLE handle);
IoCode zop_put_convert_flag(ZOP_HANDLE handle);  // only if the program has set the conversion

// Parts of the header: number formats, code pages and handshake (which may be null); address,
// releases and host; the connection's UUID, unless it has none or must not send it.
IoCode zop_put_protocol_header(ZOP_HANDLE handle, u32* handshake);
IoCode zop_put_connect_data(ZOP_HANDLE handle);
IoCode send_zopuuid(ZOP_HANDLE handle);

bool zop_sends_uuid(const ZopCntl& connection);
// For a program that shows screens; no header has it.
IoCode zop_put_front_end_code_page(ZOP_HANDLE handle, const CodePage& page);

// A slow line, or a front end.
bool zop_is_wide_area(const ZopCntl& connection);

// The logon data, which leaves with the next message. A ticket, an identity or a certificate is
// sent once and then freed. The opens pass mode 1.
IoCode zop_connect_signon(ZOP_HANDLE handle, u32 mode);

// Writes one of the connection's credentials and frees it, whatever the write gives.
IoCode zop_put_once(ZopCntl& connection, u16 id, OwnedText& credential);
