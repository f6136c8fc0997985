// hex_dump.h
// Hex dumps in the developer trace, 16 bytes a line with address, offset and characters. Anonymous
// session ids never appear in them; the other dumps also show certain secret fields as X. The data
// are only read.
#pragma once

#include "trace/trace.h"

// How the character column reads the bytes. A dump with any other mode does nothing.
enum DpHexMode : u8 {
  DP_HEX_PLAIN = 0,
  DP_HEX_EBCDIC = 1,     // the bytes are EBCDIC
  DP_HEX_TO_EBCDIC = 2,  // shows what they become in EBCDIC
};

u8 DpHexCharSame(u8 byte);  // what each mode makes of a byte
u8 DpHexCharE2A(u8 byte);
u8 DpHexCharA2E(u8 byte);

void DpTrcHex(DpHandle hdl, const VEM_UC* title, const void* data, u32 length, u8 mode);

// The same with bytes before translate_from left as they are; without write nothing appears.
void DpHexDump(DpHandle hdl, const VEM_UC* title, const void* data, u32 length, u8 mode, u8 write,
               u32 translate_from);

// Data that may begin with a logon record of an EBCDIC partner: hides its password.
void DpTrcHexConn(DpHandle hdl, const VEM_UC* title, const void* data, u32 length, u8 mode);

// No program's call leads here yet.
// A packet of the gateway protocol: hides its passwords. Without has_header the packet begins
// behind its header.
void DpTrcHexGw(DpHandle hdl, const VEM_UC* title, const void* packet, u32 length, u8 mode,
                u8 write, u8 has_header);
void DpTrcHexGwPktW(DpHandle hdl, const VEM_UC* title, const void* packet, u32 length, u8 mode,
                    u8 write);
void DpTrcHexGwPkt(DpHandle hdl, const VEM_UC* title, const void* packet, u32 length, u8 mode);

// The part [from, to) of a whole gateway packet with its header; offsets count from the part's
// start.
void dump_gateway_packet_part(DpHandle hdl, const VEM_UC* title, const void* packet, u32 length,
                              u32 from, u32 to, u8 mode);
