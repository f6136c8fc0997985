// device_escapes.h
// The pages of output devices (NLS_KWE_A in ASCII, NLS_KWE_E in EBCDIC) spell what is no single
// byte as an escape:
//   #123  @1234   an internal character number
//   ^J889F        a letter for the script, and the character's bytes in that script's code
#pragma once

#include "codepages/converting/conversion_methods.h"

constexpr bool is_device_kind(u32 kind) { return kind == NLS_KWE_A || kind == NLS_KWE_E; }

constexpr std::size_t kScriptEscapeLength = 6;  // of a character of two bytes

// What a character that starts with the byte takes: 4, 5 or 6 for an escape, else 1.
i32 device_character_length(u8 first, u32 kind);
bool starts_script_escape(u8 first, u32 kind);

// Converts the two input bytes into an escape of the output's kind. The letter is given in ASCII.
Verdict write_script_escape(Conversion& c, char letter);

// Converts the escape at c.in, of which device_character_length bytes are there.
Verdict convert_device_escape(Conversion& c, u32 kind);
