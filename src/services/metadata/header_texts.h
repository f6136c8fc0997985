// header_texts.h
// The longer passages of a generated header, as formats. Every blank in them is meant.
#pragma once

#include "platform/types.h"

namespace header_texts {

constexpr VEM_UC kOrigin[] =
    u"/*\n"
    u" *   %s\n"
    u" *\n"
    u" *\n"
    u" * File generated from VEM Data Dictionary\n"
    u" * VEM system:.. %.8s\n"
    u" * VEM release:. %.4s\n"
    u" * Date:........ %s *\n"
    u" *\n"
    u" * # Of fields:.................. %d\n"
    u" * Size in 1 byte  per VEM_UC:... %d\n"
    u" * Size in 2 bytes per VEM_UC:... %d\n"
    u" * Size in 4 bytes per VEM_UC:... %d\n"
    u" *\n"
    u" */ \n\n";

constexpr VEM_UC kTableTypeNote[] =
    u"/*\n"
    u" * Note: %s is a table type.\n"
    u" *       The lines are of type %.30s\n"
    u" */\n\n\n";

constexpr VEM_UC kOlderPartnerBanner[] =
    u"\n\n/*!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!\n"
    u"  ! This file has been generated against a system  !\n"
    u"  ! that is not UNICODE ready.                     !\n"
    u"  !                                                !\n"
    u"  ! This file may be used for ZOP programs:        !\n"
    u"  !                                                !\n"
    u"  ! - that are not-UNICODE enabled and link to     !\n"
    u"  !   libzop.a, libzopcm.sl or libzop32.lib        !\n"
    u"  !                                                !\n"
    u"  !   In this case the resulting programs can      !\n"
    u"  !   be used to communicate with systems that use !\n"
    u"  !   compatible structures. (No changes where     !\n"
    u"  !   applied to the structure, or fields where    !\n"
    u"  !   added at the end of the structure).          !\n"
    u"  !                                                !\n"
    u"  !   The partner system may be a UNICODE or a     !\n"
    u"  !   non-UNICODE systems.                         !\n"
    u"  !                                                !\n"
    u"  ! - that are UNICODE enabled and link to either  !\n"
    u"  !   libzopu.a libzopum.sl or libzop32u.dll       !\n"
    u"  !                                                !\n"
    u"  !   In this case the resulting programs can only !\n"
    u"  !   be used to communicate with non-UNICODE      !\n"
    u"  !   systems.                                     !\n"
    u"  !                                                !\n"
    u"  !!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!\n"
    u"  ! You *MUST* regenerate this file and recompile  !\n"
    u"  ! this programs in order to communicate with     !\n"
    u"  ! UNICODE systems                                !\n"
    u"  !!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!\n"
    u"  !                                                !\n"
    u"  !!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!\n"
    u"*/\n\n";

constexpr VEM_UC kSubstructureFillers[] =
    u"/* Filler[s] on substructure boundaries\n"
    u" * for correct substructure alignment:\n"
    u" */\n";

constexpr VEM_UC kTypeTemplates[] =
    u"\n#ifdef ZOP_DEFINE_TYPE\n"
    u"#ifdef __cplusplus\n"
    u"  // define the (template) class for the actual type\n"
    u"  // and declare the one instance of the type describing class.\n\n"
    u"  typedef COxilType< %s > %s_TYPE;\n"
    u"  extern %s_TYPE %s_Type;\n"
    u"  typedef COxilTable< %s > %s_TABLE;\n\n"
    u"#endif /* C++ */\n"
    u"#endif /* ZOP_DEFINE_TYPE */\n\n";

constexpr VEM_UC kUnicodeElementsHead[] =
    u"\n#ifdef ZOP_DEFINE_U_STRUCTURE\n"
    u"/* set this to generate also structure information for\n"
    u" * ZOP programs.\n"
    u" * \n"
    u" * You can use this on both UNICODE and non-UNICODE Programs\n"
    u" * \n"
    u" */\n\n"
    u"static ZOP_UNICODE_TYPE_ELEMENT Description_U_%s[] =\n"
    u"{";

constexpr VEM_UC kStructureId[] =
    u"ZOP_STRUCT_TYPE_ID STRUCT_ID_%s = {\n"
    u"0x%02x, 0x%02x, 0x%02x, 0x%02x, 0x%02x, 0x%02x, 0x%02x, 0x%02x,\n"
    u"0x%02x, 0x%02x, 0x%02x, 0x%02x, 0x%02x, 0x%02x, 0x%02x, 0x%02x} ;\n\n";

constexpr VEM_UC kUnicodeElementsUse[] =
    u"/*\n"
    u" * install structure in ZOP program by\n"
    u" *\n"
    u" * #define ZOP_DEFINE_U_STRUCTURE\n"
    u" * #include \"%s.h\"\n"
    u" *\n"
    u" * ZOP_RC rc = ZopInstallUnicodeStructure( cU(\"%s\"),\n"
    u" *                                  Description_U_%s,\n"
    u" *                                  ENTRIES_OF_U_%s,\n"
    u" *                                  0,\n"
    u" *                                  NULL,\n"
    u" *                                  &typeHandle );\n"
    u" */\n\n"
    u"#endif  /* ZOP_DEFINE_U_STRUCTURE */\n\n";

constexpr VEM_UC kNarrowElementsHead[] =
    u"\n#ifdef ZOP_DEFINE_STRUCTURE\n"
    u"/* set this to generate also structure information for\n"
    u" * ZOP programs.\n"
    u" * \n"
    u" * You can use this ONLY in non-UNICODE Programs\n"
    u" * \n"
    u" */\n\n"
    u"static ZOP_TYPE_ELEMENT Description_%s[] =\n"
    u"{";

constexpr VEM_UC kNarrowElementsUse[] =
    u"/*\n"
    u" * install structure in ZOP program by\n"
    u" *\n"
    u" * #define ZOP_DEFINE_STRUCTURE\n"
    u" * #include \"%s.h\"\n"
    u" *\n"
    u" * ZOP_RC rc = ZopInstallStructure( cU(\"%s\"),\n"
    u" *                                  Description_%s,\n"
    u" *                                  ENTRIES_OF_%s,\n"
    u" *                                  &typeHandle );\n"
    u" */\n\n"
    u"#endif  /* ZOP_DEFINE_STRUCTURE */\n\n";

constexpr VEM_UC kTypeInstance[] =
    u"\n#ifdef ZOP_DEFINE_TYPE\n"
    u"#ifdef ZOP_DEFINE_STRUCTURE\n"
    u"#ifdef __cplusplus\n"
    u"  // define structure id\n"
    u"  const GUID DDICID_%s = {0x%08xL,(USHORT) 0x%04x,(USHORT) 0x%04x, \n"
    u"                           {0x%02x,0x%02x,0x%02x,0x%02x,0x%02x,0x%02x,0x%02x,0x%02x}};\n"
    u"  \n"
    u"  // define instance of (template) class describing the type.\n"
    u"  %s_TYPE %s_Type ( \"%s\", Description_%s, ENTRIES_OF_%s, DDICID_%s );\n"
    u"#endif /* C++ */\n"
    u"#endif /* ZOP_DEFINE_STRUCTURE */\n"
    u"#endif /* ZOP_DEFINE_TYPE */\n\n";

}  // namespace header_texts
