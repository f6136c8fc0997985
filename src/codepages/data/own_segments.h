// own_segments.h
// The segments that are not imported.
#pragma once

#include "codepages/code_page_catalogue.h"

// code_page_list.cpp: the top segment of every page whose content is known, and the rules.
std::span<const Segment> top_segments();
std::span<const Segment> rule_segments();

// character_numbers.cpp: the library's own character numbers as codes.
std::span<const Segment> number_segments();
