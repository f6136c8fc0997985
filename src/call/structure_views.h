// structure_views.h
// No program's call leads here yet.
// A value taken apart into a view: one ZopValueInfo for each of its fields. Calls and tables do not
// go this way, but by field_plan.h.
//
// A value of kNotDescribed or kDescribedByTypeId is a runtime error in all three, so they are not
// for a description that a partner has chosen.
#pragma once

#include "call/value_info.h"

// Fills and answers the elements; *count is their room, then their number. More fields than room
// are a runtime error. A nested structure is one element. Unless the value's received length is 0,
// the view ends there.
ZopValueInfo* zop_view_explode(Layout layout, u32 char_size, const ZopValueInfo* value,
                               ZopValueInfo* elements, u32* count);

// The elements of the whole value. Answers 0.
u32 zop_view_count(const ZopValueInfo* value, u32* count);

// The value's length in a layout.
u32 zopext_get_len(Layout layout, const ZopValueInfo* value, u32 char_size);
