// code_page_queries.h
// What the catalogue knows of a code page, asked without a converter object. A page is four digits.
// An unknown one is reported as 2048; queries that answer a value then answer 0.
#pragma once

#include "codepages/cache/cache_image.h"
#include "codepages/converting/converter_object.h"

// Form 1 is kConverterModule; any other has the marks before it by which tools find it in a binary.
const VEM_UC* rscpcmn__module_name(i32 form);

// No program's call leads here yet.
u32 GetCPInfo(const VEM_UC* code_page, CatalogueRow* row);
u32 rscpcpe_code_page_exists(const VEM_UC* code_page);
u32 rscpcpk__code_page_known(const VEM_UC* code_page);  // the same without taking the lock

// The bytes of the page's unit: 1, 2 or 4.
u32 rscpLengthOfBasicChar(const VEM_UC* code_page);
u8 rscpIsStacking(const VEM_UC* code_page);

enum CodePageFamily : u32 {
  kFamilyUnknown,
  kFamilyOtherSingleByte,
  kFamilyEbcdic,
  kFamilyAscii,
  kFamilyUtf8,
  kFamily16BigEndian,
  kFamily16LittleEndian,
  kFamily32BigEndian,
  kFamily32LittleEndian,
};
// A plain table page is told by its blank.
CodePageFamily rscpKindiOfCP(const VEM_UC* code_page);
// 'A' based on ASCII, 'E' on EBCDIC, 'U' Unicode, or 0. The page may be in any form that
// rscpcpd__code_page_digits reads; an unknown one is judged by its first digits.
VEM_UC rscpKindiOfCPA(const void* code_page);

// Writes three units.
u32 rscpldc_lookup_default_country(VEM_UC* country, u32 errmask);

// Whether the host has asked to treat all single-byte pages as one, and UTF-32 as UTF-16.
bool rscpsmc__shortcut_many_converters();

enum SpaceKind : u32 {
  kSpaceUnknown,
  kSpaceInternalNumber,
  kSpaceJapanese,
  kSpaceAscii,
  kSpaceEbcdic,
  kSpaceUtf8,
  kSpace16LittleEndian,
  kSpace16BigEndian,
  kSpace32LittleEndian,
  kSpace32BigEndian,
};
SpaceKind rscpssk__space_kind(const rscpSpace_t& space);
// Also tells apart the kinds that share a blank.
SpaceKind rscprsk__row_space_kind(const CatalogueRow& row);
rscpSpace_t space_of(const CatalogueRow& row);

// The characters of a T2 entry as "[000080..0000ff]"; valid until the thread's next call.
const VEM_UC* rscpt2r__t2_range_text(u32 block);

// The report that an object, or its tables, are missing, as 2048.
u32 report_missing_parameter(i32 location, u32 errmask = ~0u);
// For operations that need a started cache: the report that it is not, as 2048.
u32 report_cache_not_initialised(i32 location, u32 errmask = ~0u);
// Has an invalidated cache laid out anew. The caller holds the lock; the locations are those of a
// cache that is not in order before and after.
u32 make_cache_ready(i32 location_before, i32 location_after, u32 errmask)
    REQUIRES(converter_cache_lock);
