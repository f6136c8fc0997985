// imported_segments.h
// The segments that tools/import_code_pages.cpp has written into this folder.
#pragma once

#include "codepages/code_page_catalogue.h"

std::span<const Segment> control_segments();
std::span<const Segment> single_byte_segments();
std::span<const Segment> japanese_segments();
std::span<const Segment> korean_segments();
std::span<const Segment> traditional_chinese_segments();
std::span<const Segment> simplified_chinese_segments();
