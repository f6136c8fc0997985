// text_case.h
// Upper and lower case: comparing without it and changing it, for 16-bit text (U16) and 8-bit text
// (A). The forms with n touch at most n characters; strcpy... copies with the terminator.
#pragma once

#include "platform/types.h"

// The difference of the first two lower-cased characters that differ, or 0.
int strcasecmpU16(const VEM_UC* a, const VEM_UC* b);
int strncasecmpU16(const VEM_UC* a, const VEM_UC* b, std::size_t n);
int strcasecmpA(const char* a, const char* b);
int strncasecmpA(const char* a, const char* b, std::size_t n);

// All answer the changed text.
VEM_UC* struprU16(VEM_UC* text);
VEM_UC* strnuprU16(VEM_UC* text, std::size_t n);
VEM_UC* strcpyuprU16(VEM_UC* target, const VEM_UC* source);
VEM_UC* strlwrU16(VEM_UC* text);
VEM_UC* strnlwrU16(VEM_UC* text, std::size_t n);
VEM_UC* strcpylwrU16(VEM_UC* target, const VEM_UC* source);
char* struprA(char* text);
char* strnuprA(char* text, std::size_t n);
char* strcpyuprA(char* target, const char* source);
char* strlwrA(char* text);
char* strnlwrA(char* text, std::size_t n);
char* strcpylwrA(char* target, const char* source);
