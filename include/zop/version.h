/* version.h
 * Which library this is. None of these functions needs the library's start.
 */
#ifndef ZOP_VERSION_H
#define ZOP_VERSION_H

#include "zop/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Answers     the version of this interface: 3. */
ZOP_API uint32_t ZopGetVersionU(void);

/* Tells the release (6400), the build and the patch level.
 * Takes       where to store them; each may be NULL. */
ZOP_API void ZopGetPatchLevelU(uint32_t* release, uint32_t* build, uint32_t* patch);

/* Writes some lines for people to read: the release, and the versions of the layers inside.
 * Takes       room for so many units; 400 are enough. A text that is cut gets no terminator.
 * Answers     ZOP_OK, or ZOP_FAILURE when there is no buffer. */
ZOP_API ZOP_RC ZopGetAllLibVersionsU(VEM_UC* text, int32_t room_units);

/* Checks that those layers belong together. Whatever opens or accepts does so itself.
 * Answers     ZOP_OK or ZOP_VERSION_MISMATCH. */
ZOP_API ZOP_RC ZopCheckVersionsOfUsedLibsU(void);

#ifdef __cplusplus
}
#endif

#endif
