// private_use_characters.h
// Characters of the private-use area that have a meaning here. A host may move them through its
// profile; they are read when the converter starts.
#pragma once

#include "platform/types.h"

struct PrivateUseCharacters {
  VEM_UC frame1intro = 0xF8FC;
  VEM_UC icon2intro = 0xF8FD;
  VEM_UC DBC_replacement = 0xF8FE;
  VEM_UC printcontrol5intro = 0xF8FF;
  u8 icon2intro_utf8[3] = {0xEF, 0xA3, 0xBD};
};
inline constinit PrivateUseCharacters private_use_characters;

inline VEM_UC icon_intro() { return private_use_characters.icon2intro; }
