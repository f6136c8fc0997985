// release.h
// The release that the library names to partners and in its traces.
#pragma once

#include "platform/types.h"

constexpr VEM_UC kLibraryRelease[] = u"640";
constexpr VEM_UC kLibraryBuild[] = u"703795";
