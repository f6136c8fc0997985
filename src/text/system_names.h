// system_names.h
// Names and texts on their way to the operating system and back: UTF-8 there, 16 bits here.
#pragma once

#include <string>
#include <string_view>

#include "platform/types.h"

// Empty, which names nothing, for a missing name and for one with an unpaired surrogate.
std::string system_name(const VEM_UC* name);
std::string system_path(const VEM_UC* path);  // the same, and every '\' becomes '/'

// Bytes that are not UTF-8 become U+FFFD.
std::u16string text_from_system(std::string_view text);

// The value of an environment variable, valid for good; null when it is not set, and without
// memory.
const VEM_UC* environment_text(const VEM_UC* name);

// A copy that is valid for good; equal texts share one. Null without memory.
const VEM_UC* lasting_text(std::u16string_view text);
