#include "trace/hex_dump.h"

#include <algorithm>
#include <array>
#include <span>
#include <string_view>

#include "text/formatted_text.h"
#include "trace/trace_core.h"

namespace {

using Bytes = std::span<const u8>;

// ---- Characters ------------------------------------------------------------------------------
// What each EBCDIC byte stands for in code page 273. Control characters but two are blanks.
// Callers rely on: dumps show another code page than the one that data is converted with; the two
// are compared in text/ascii_and_ebcdic.h.
constexpr VEM_UC kLatin1OfEbcdic[] =
    u"     \t          "
    u"                "
    u"     \n          "
    u"                "
    u" \u00A0â{àáãåçñÄ.<(+!"
    u"&éêëèíîïì~Ü$*);^"
    u"-/Â[ÀÁÃÅÇÑö,%_>?"
    u"øÉÊËÈÍÎÏÌ`:#§'=\""
    u"Øabcdefghi«»ðýÞ±"
    u"°jklmnopqrªºæ Æ¤"
    u"µßstuvwxyz¡¿ÐÝþ®"
    u"¢£¥·©@¶¼½¾¬|¯¨´×"
    u"äABCDEFGHI ô¦òóõ"
    u"üJKLMNOPQR¹û}ùúÿ"
    u"Ö÷STUVWXYZ²Ô\\ÒÓÕ"
    u"0123456789³Û]ÙÚ ";

constexpr std::array<u8, 256> ebcdic_of_latin1() {
  std::array<u8, 256> table;
  table.fill(0x40);  // a blank
  for (int byte = 0; byte < 256; ++byte) {
    const VEM_UC character = kLatin1OfEbcdic[byte];
    if (character != u' ' && character != u'\n') table[character] = static_cast<u8>(byte);
  }
  return table;
}
constexpr std::array<u8, 256> kEbcdicOfLatin1 = ebcdic_of_latin1();

struct Mode {
  u8 (*character)(u8 byte);
  u8 mask;  // the byte that it shows as X
};
constexpr Mode kModes[] = {{DpHexCharSame, 'X'}, {DpHexCharE2A, 0xE7}, {DpHexCharA2E, 0xEC}};

// ---- What must not be seen -------------------------------------------------------------------
// The bytes [from, to) of the data.
struct Range {
  std::size_t from;
  std::size_t to;

  bool contains(std::size_t i) const { return i >= from && i < to; }
};

// Passwords, 8 bytes each.
struct Passwords {
  Range ranges[3];
  u32 count = 0;

  void add(std::size_t from) { ranges[count++] = {from, from + 8}; }
  bool contain(std::size_t i) const {
    return std::any_of(ranges, ranges + count,
                       [i](const Range& range) { return range.contains(i); });
  }
};

bool marker_at(Bytes data, std::size_t offset, std::string_view marker) {
  return offset + marker.size() < data.size() &&  // at least one byte must follow
         std::equal(marker.begin(), marker.end(), data.begin() + offset);
}

// Session ids: from a start marker to behind the next end marker.
class SessionIds {
 public:
  explicit SessionIds(Bytes data) : data_(data) {}

  // Asked for every byte of the data in order.
  bool contain(std::size_t i) {
    if (i >= end_ && (marker_at(data_, i, "SID:ANON:") || marker_at(data_, i, "SID%3aANON%3a"))) {
      end_ = data_.size();
      is_open_ = true;
    } else if (is_open_ && (marker_at(data_, i, "-ATT") || marker_at(data_, i, "-NEW"))) {
      end_ = i + 4;
      is_open_ = false;
    }
    return i < end_;
  }

 private:
  Bytes data_;
  std::size_t end_ = 0;   // of the last id
  bool is_open_ = false;  // its end marker has not been met
};

// The password of a logon record that begins at an offset.
void hide_logon_password(Bytes data, std::size_t offset, Passwords* hidden) {
  constexpr u8 kConn[] = {0xC3, 0xD6, 0xD5, 0xD5};  // "CONN" in EBCDIC
  if (offset + 4 > data.size() || !std::equal(kConn, kConn + 4, data.begin() + offset)) return;
  hidden->add(offset + 27);
}

constexpr std::size_t kHeaderLength = 80;
constexpr std::size_t kExtensionLength = 268;
constexpr std::size_t kPasswordInExtension = 156;

// The passwords of a gateway packet with its header.
Passwords gateway_passwords(Bytes packet) {
  constexpr u8 kInitialize = 1, kSetPassword = 17, kAllocate = 201, kInit = 202;
  constexpr u8 kWithExtension = 4;
  Passwords hidden;
  const auto byte = [packet](std::size_t i) { return i < packet.size() ? packet[i] : u8{0}; };
  const u8 version = byte(0), request = byte(1), flags = byte(30);

  if (request == kSetPassword) hidden.add(48);
  if (request == kAllocate) hidden.add(kHeaderLength);
  if (request == kInitialize || request == kInit) {
    if (version < 5) hidden.add(kHeaderLength + kPasswordInExtension);
    if ((flags & kWithExtension) != 0 && packet.size() >= kExtensionLength) {
      hidden.add(packet.size() - kExtensionLength + kPasswordInExtension);
    }
  }
  hide_logon_password(packet, kHeaderLength, &hidden);
  return hidden;
}

// ---- The dump --------------------------------------------------------------------------------
constexpr std::size_t kLineBytes = 16;

struct Dump {
  Bytes data;
  Range part;  // what of the data is shown
  u8 mode;
  std::size_t translate_from;
  const Passwords& passwords;
  SessionIds session_ids;

  // The two hex digits and the character of a byte.
  void show(std::size_t i, VEM_UC* digits, VEM_UC* character) {
    constexpr char kDigits[] = "0123456789abcdef";
    if (session_ids.contain(i)) {
      digits[0] = digits[1] = u'x';
      *character = u'.';
      return;
    }
    const Mode& byte_mode = kModes[i >= translate_from ? mode : u8{DP_HEX_PLAIN}];
    const u8 byte = passwords.contain(i) ? byte_mode.mask : data[i];
    const u8 shown = byte_mode.character(byte);
    digits[0] = kDigits[byte >> 4];
    digits[1] = kDigits[byte & 15];
    *character = shown >= 0x20 && shown <= 0x7E ? shown : u'.';
  }

  // The line of the bytes from first on: address, offset, hex digits in groups of four, characters.
  void DpHexDumpLine(std::size_t first, VEM_UC* text, std::size_t size) {
    VEM_UC digits[kLineBytes * 2 + kLineBytes / 4 + 1];
    VEM_UC characters[kLineBytes + 1];
    std::fill(std::begin(digits), std::end(digits), u' ');
    std::fill(std::begin(characters), std::end(characters), u' ');
    digits[std::size(digits) - 1] = characters[kLineBytes] = 0;
    for (std::size_t i = 0; i < kLineBytes && first + i < part.to; ++i) {
      show(first + i, digits + 2 * i + i / 4, characters + i);
    }
    swprintfU16(text, size, u"%p  %6.6d  %s|%s|\n", data.data() + first,
                static_cast<u32>(first - part.from), digits, characters);
  }
};

void write_line(DpHandle hdl, const VEM_UC* format, const VEM_UC* text) {
  const trace::LineBracket bracket(2);
  DpTrcNoTime(hdl, format, text);
}

void dump(DpHandle hdl, const VEM_UC* title, Bytes data, Range part, u8 mode,
          std::size_t translate_from, const Passwords& passwords) {
  part.to = std::min(part.to, data.size());
  if (part.from >= part.to || mode >= std::size(kModes)) return;
  Dump lines{data, part, mode, translate_from, passwords, SessionIds(data)};
  for (std::size_t i = 0; i < part.from; ++i) lines.session_ids.contain(i);

  constexpr VEM_UC rule[] =
      u"------------------------------------------------------------------------\n";
  const trace::LockGuard lock;
  // Callers rely on: this spelling.
  write_line(hdl, u"Adresse   Offset  %s\n", title);
  write_line(hdl, u"%s", rule);
  for (std::size_t first = part.from; first < part.to; first += kLineBytes) {
    VEM_UC text[100];
    lines.DpHexDumpLine(first, text, std::size(text));
    write_line(hdl, u"%s", text);
  }
  write_line(hdl, u"%s", rule);
}

Bytes bytes_of(const void* data, u32 length) {
  return {static_cast<const u8*>(data), data != nullptr ? length : 0};
}

}  // namespace

u8 DpHexCharSame(u8 byte) { return byte; }
u8 DpHexCharE2A(u8 byte) { return static_cast<u8>(kLatin1OfEbcdic[byte]); }
u8 DpHexCharA2E(u8 byte) { return kEbcdicOfLatin1[byte]; }

void DpTrcHex(DpHandle hdl, const VEM_UC* title, const void* data, u32 length, u8 mode) {
  DpHexDump(hdl, title, data, length, mode, 1, 0);
}

void DpHexDump(DpHandle hdl, const VEM_UC* title, const void* data, u32 length, u8 mode, u8 write,
               u32 translate_from) {
  if (write == 0) return;
  dump(hdl, title, bytes_of(data, length), {0, length}, mode, translate_from, {});
}

void DpTrcHexConn(DpHandle hdl, const VEM_UC* title, const void* data, u32 length, u8 mode) {
  const Bytes bytes = bytes_of(data, length);
  Passwords hidden;
  hide_logon_password(bytes, 0, &hidden);
  dump(hdl, title, bytes, {0, length}, mode, 0, hidden);
}

void DpTrcHexGw(DpHandle hdl, const VEM_UC* title, const void* packet, u32 length, u8 mode,
                u8 write, u8 has_header) {
  if (write == 0) return;
  if (has_header != 0) {
    dump_gateway_packet_part(hdl, title, packet, length, 0, length, mode);
  } else {
    DpTrcHexConn(hdl, title, packet, length, mode);
  }
}

void DpTrcHexGwPktW(DpHandle hdl, const VEM_UC* title, const void* packet, u32 length, u8 mode,
                    u8 write) {
  DpTrcHexGw(hdl, title, packet, length, mode, write, 1);
}

void DpTrcHexGwPkt(DpHandle hdl, const VEM_UC* title, const void* packet, u32 length, u8 mode) {
  DpTrcHexGw(hdl, title, packet, length, mode, 1, 1);
}

void dump_gateway_packet_part(DpHandle hdl, const VEM_UC* title, const void* packet, u32 length,
                              u32 from, u32 to, u8 mode) {
  const Bytes bytes = bytes_of(packet, length);
  dump(hdl, title, bytes, {from, to}, mode, kHeaderLength, gateway_passwords(bytes));
}
