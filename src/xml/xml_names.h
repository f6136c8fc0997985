// xml_names.h
// No program's call leads here yet, except to XMLCcvEscapeName and XMLCcvUnescapeName.
// Names of the application, which may hold characters that XML forbids, as names of elements and
// back. A '/' becomes "_-", and a sign or a leading digit "_--" with its two hex digits.
//
// Lengths and capacities count units, and nothing is terminated. Each answers the length of what it
// has written, or 0 for a name that has no such form or does not fit.
#pragma once

#include "platform/types.h"

using XMLNameFunction = u64 (*)(const VEM_UC* from, u64 length, VEM_UC* to, u64 capacity);

// /XYZ/Field and _-XYZ_-Field. Callers rely on: a name that ends in '_' or '/' does not come back.
u64 XMLCcvEscapeName(const VEM_UC* name, u64 length, VEM_UC* xml_name, u64 capacity);
u64 XMLCcvUnescapeName(const VEM_UC* xml_name, u64 length, VEM_UC* name, u64 capacity);

// ORDER_ITEM and order_item.
u64 XMLCcvEscapeNameLower(const VEM_UC* name, u64 length, VEM_UC* xml_name, u64 capacity);
u64 XMLCcvUnescapeNameUpper(const VEM_UC* xml_name, u64 length, VEM_UC* name, u64 capacity);

// ORDER_ITEM and OrderItem, /XYZ/NAME and XYZName, _ITEM and item.
u64 XMLCcvEscapeNameCamel(const VEM_UC* name, u64 length, VEM_UC* xml_name, u64 capacity);
u64 XMLCcvUnescapeNameCamel(const VEM_UC* xml_name, u64 length, VEM_UC* name, u64 capacity);
