// shown_texts.h
// How values stand in traces. The arrays are strings for one statement:
//
//   zop_trace_printf(u"%s at %s\n", zop_shown_type(type).data(), zop_shown_route(host).data());
#pragma once

#include <array>

#include "platform/types.h"
#include "text/record_texts.h"
#include "zop/types.h"

constexpr VEM_UC kNullText[] = u"<NULL>";
constexpr VEM_UC kSecretMask[] = u":-) secret (-:";

constexpr const VEM_UC* zop_shown(const VEM_UC* text) { return text != nullptr ? text : kNullText; }

// A partner's text within a line of a log, which it must not end: control characters become their
// pictures, such as U+240A for a line feed.
std::array<VEM_UC, 1024> zop_shown_line(TextView text);

// The same as zop_shown for a text that may hold a route: "***" stands for the passwords of its
// routers.
std::array<VEM_UC, 4096> zop_shown_route(const VEM_UC* text);

// "ZOPTYPE_CHAR" and so on; an installed structure as eight hexadecimal digits.
std::array<VEM_UC, 22> zop_shown_type(ZOP_TYPEHANDLE type);

// "ZOP_OK" to "ZOP_CONVERSION"; empty for any other.
const VEM_UC* zop_return_code_name(ZOP_RC code);

const VEM_UC* zop_table_mode_name(u32 mode);
