/* decimals.h
 * Packed decimal numbers (ZOPTYPE_BCD) and their texts. A field of n bytes holds 2n - 1 digits, two
 * in a byte, and the sign in the last half byte. The decimal point is not stored.
 */
#ifndef ZOP_DECIMALS_H
#define ZOP_DECIMALS_H

#include "zop/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Packs a text.
 * Takes       digits with at most one '.', a sign before or behind them, and blanks around; or
 *             nothing, for zero. The number is rounded to *decimals places; UINT32_MAX takes those
 *             of the text and stores their number.
 * Answers     0; 2 when the number does not fit, and the field is cleared; 3 for another text, and
 *             the field is zero; 4 for a field of 0 bytes or a null pointer. */
ZOP_API int32_t ZopConvertCharToBcdU(const VEM_UC* text, uint32_t text_units, uint32_t* decimals,
                                     uint8_t* packed, uint32_t packed_bytes);

/* Fills all units of the text, without a terminator: the number at the right, then '-' or a blank.
 * The blank is left out if the number needs all units. One that does not fit begins with '*'.
 * Takes       the number of decimals. When it is negative, that many places are rounded to as many
 *             as fit, and zeros at their end left out.
 * Answers     0, or 4 for a field of more than 16 bytes or a null pointer. */
ZOP_API int32_t ZopConvertBcdToCharU(const uint8_t* packed, uint32_t packed_bytes, int32_t decimals,
                                     VEM_UC* text, uint32_t text_units);

#ifdef __cplusplus
}
#endif

#endif
