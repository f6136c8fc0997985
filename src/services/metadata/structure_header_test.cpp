#include <cstdlib>

#include "services/metadata/test_metadata_server.h"

namespace structure_header_test {

class StructureHeader : public MetadataTest {
 protected:
  StructureHeader() {
    structures[u"LINE"] = {
        {16, 24, 44}, {{u"NAME", u'C', 0, 10, 0, 20, 0, 40}, {u"N", u'I', 12, 4, 20, 4, 40, 4}}};
  }

  std::string header_of(const VEM_UC* name, ZOP_RC expected = ZOP_OK) {
    const std::filesystem::path path = folder.path / "written.h";
    std::FILE* const file = std::fopen(path.c_str(), "w");
    EXPECT_EQ(ZopStructureToFileU(client, name, file), expected);
    std::fclose(file);
    return (std::ostringstream() << std::ifstream(path).rdbuf()).str();
  }

  // As C, behind the library's header and that of the structure.
  bool compiles(const VEM_UC* name, const std::string& checks) {
    const std::filesystem::path header = folder.path / "generated.h", program = folder.path / "p.c";
    EXPECT_EQ(ZopStructureToFileByNameU(client, name, header.u16string().c_str()), ZOP_OK);
    std::ofstream(program) << "#include <zop/zop.h>\n#include \"generated.h\"\n"
                           << "#define CHECK(condition) _Static_assert(condition, \"\");\n"
                           << checks;
    const std::string command = "'" C_COMPILER "' -std=c11 -Wall -Werror -fsyntax-only -I'" HEADERS
                                "' '" +
                                program.string() + "'";
    return std::system(command.c_str()) == 0;
  }
};

TEST_F(StructureHeader, DeclaresMembersFillersAndElements) {
  start();
  const std::string header = header_of(u"line");
  EXPECT_TRUE(
      header.starts_with("/*@"
                         "(#)LINE $Id"
                         "$ VEM */\n/*\n *   LINE\n"))
      << header;
  for (const char* part :
       {"typedef struct LINE\n{\n"
        "\tVEM_CHAR\tName [10];\n"
        "#define LINE_NAME_LN  \tCCQ_CAST(intR)(10 * sizeofR(VEM_CHAR))\n"
        "#define LINE_NAME_CCNT\tCCQ_CAST(intU)10\n"
        "#define LINE_NAME_TYP \tZOPTYPE_CHAR\n\n"
        "/* Filler[s] for compiler independent alignment of fields: */\n"
        "\tzop_padd_4_1bperC(0)\t/* filler  for 1 byte  per VEM_UC */\n"
        "\tzop_padd_4_1bperC(1)\t/* filler  for 1 byte  per VEM_UC */\n\n"
        "\tVEM_INT\tN;\n"
        "#define LINE_N_LN  \tCCQ_CAST(intR)4\n"
        "#define LINE_N_TYP \tZOPTYPE_INT\n\n"
        "}\nLINE;\n"
        "\n/* Warning : Structure may need 4-bytes alignment. */\n"
        "\n/* Warning : up to 2 filler bytes inserted. */\n",
        ",\n{ cU(\"N\"),\t LINE_N_TYP,\t 0,   4,  12,   4,  20,   4,  40 }\n};\n\n"
        "#define ENTRIES_OF_U_LINE (sizeofR(Description_U_LINE)/sizeofR((Description_U_LINE)[0]))",
        "STRUCT_ID_LINE = {\n0x01, 0x02,", "#include \"line.h\"",
        "DDICID_LINE = {0x01020304L,(USHORT) 0x0506,(USHORT) 0x0708,"}) {
    EXPECT_TRUE(contains(header, part)) << part << "\nnot in\n" << header;
  }
  EXPECT_FALSE(contains(header, "not UNICODE ready"));
}

TEST_F(StructureHeader, TheCompilerPutsMembersWhereThePartnerHasThem) {
  structures[u"/A/B"] = {{64, 72, 80},
                         {{u"1ST", u'C', 0, 1, 0, 2, 0, 4},
                          {u"SUB-B", u'b', 8, 1, 8, 1, 8, 1},
                          {u"F", u'F', 16, 8, 16, 8, 16, 8},
                          {u"DAT", u'1', 24, 12, 24, 12, 24, 12},
                          {u"FLAT", u'u', 36, 4, 36, 8, 36, 16},
                          {u"P", u'P', 40, 3, 44, 3, 52, 3},
                          {u"S", u'g', 44, 8, 48, 8, 56, 8},
                          {u"I", u's', 56, 2, 64, 2, 72, 2},
                          {u"W", u'W', 58, 4, 66, 4, 74, 4}}};
  start();
  const std::string checks = R"(
    #define AT(member, offset) CHECK(offsetof(X_A_X_B, member) == offset)
    AT(Dg_st, 0) AT(Sub_s_b, 8) AT(F, 16) AT(Dat, 24) AT(Flat, 36) AT(P, 44) AT(S, 48) AT(I, 64) AT(W, 66)
    CHECK(X_A_X_B_LN == 72 && X_A_X_B_DG_ST_LN == 2 && X_A_X_B_S_TYP == ZOPTYPE_STRING)
    CHECK(X_A_X_B_W_LN == 4 && X_A_X_B_W_TYP == ZOPTYPE_WIDE_2)
    #define ZOP_DEFINE_U_STRUCTURE
    #define ZOP_DEFINE_STRUCTURE
    #include "generated.h"
    CHECK(ENTRIES_OF_U_X_A_X_B == 9 && ENTRIES_OF_X_A_X_B == 11)
    const void* used[] = {Description_U_X_A_X_B, Description_X_A_X_B};
  )";
  EXPECT_TRUE(compiles(u"/a/b", checks));
  const std::string header = header_of(u"/a/b");
  EXPECT_TRUE(contains(header, "/* Filler[s] on substructure boundaries\n * for correct sub"));
  EXPECT_TRUE(contains(header, "of arrays from this structure: */\n\tzop_padd_4_1bperCF(19,2)\t"));
  EXPECT_TRUE(contains(header, "#define X_A_X_B_FLAT_TYP \tZOPTYPE_NULL\n"));
  EXPECT_TRUE(contains(header, "2 padding field[s] must be inserted"));
  EXPECT_TRUE(contains(header, "{ cU(\"%_PADDING_0_%\"),\t ZOPTYPE_PADDING, 7, 0 },"));
}

TEST_F(StructureHeader, AnOlderPartnersTableTypeCannotCloseTheComment) {
  structures[u"LINES"] = {{1}, {{u"", u'L'}, {u"A", u'X', 0, 1}}, u"*/ oops *\\\n/ oops"};
  start_older_partner();
  const std::string header = header_of(u"LINES");
  EXPECT_TRUE(contains(header, "The lines are of type * / oops *\\ / oops"));
  EXPECT_TRUE(contains(header, "! UNICODE systems  "));
  EXPECT_FALSE(contains(header, "{\n0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,"));
  EXPECT_TRUE(compiles(u"LINES", "CHECK(sizeof(LINES) == 1)"));
}

TEST_F(StructureHeader, APartnersTextCannotLeaveAnErrorLine) {
  structures[u"ODD"] = {{4, 4, 4}, {{u"A\"\n#include </dev/zero>\r/*", u'I', 0, 3}}};
  start();
  std::istringstream header(header_of(u"ODD", ZOP_FAILURE));
  for (std::string line; std::getline(header, line);) {
    if (!contains(line, "/dev/zero") && !contains(line, "\"")) continue;
    EXPECT_TRUE(line.starts_with("#error ") && !contains(line, "\r")) << line;
    EXPECT_EQ(std::ranges::count(line, '"'), 2) << line;
  }
}

TEST_F(StructureHeader, AWideGapTakesOneLine) {
  constexpr i32 kFar = 100'000;
  structures[u"FAR"] = {{kFar + 4, kFar + 4, kFar + 4},
                        {{u"A", u'b', 0, 1, 0, 1, 0, 1}, {u"N", u'I', kFar, 4, kFar, 4, kFar, 4}}};
  start();
  ASSERT_LT(header_of(u"FAR").size(), 10'000u);
  EXPECT_TRUE(compiles(u"FAR", "CHECK(offsetof(FAR, N) == 100000)"));
}

TEST_F(StructureHeader, AFailureEndsItWithAnErrorLine) {
  structures[u"LINE"].lengths[1] = 28;
  structures[u"ODD"] = {{4, 4, 4}, {{u"A", u'I', 0, 4, 0, 2, 0, 4}}};
  start();
  EXPECT_TRUE(
      header_of(u"LINE", ZOP_FAILURE)
          .ends_with("}\nLINE;\n"
                     "#error  \" Computed structure length for 2 bytes per VEM_UC systems\n"
                     "#error  \" Differs from VEM system length: Computed 24, VEMsystem 28\n"
                     "#error  \"FinalChecks\"\n"));
  EXPECT_TRUE(header_of(u"ODD", ZOP_FAILURE).ends_with("#error  \"ComputeNextField\"\n"));
  EXPECT_EQ(header_of(u"NONE", ZOP_EXCEPTION), "#error  \"TABLE_NOT_ACTIVE\"\n");
  EXPECT_EQ(header_of(nullptr, ZOP_INVALID_PARAMETER), "#error  \"tableName is NULL\"\n");
  hang_up();
  EXPECT_TRUE(contains(header_of(u"LINE", ZOP_INVALID_HANDLE), "genh: internal failure"));
}

TEST_F(StructureHeader, GoesToStandardOutputOrFailsWithItsFile) {
  start();
  testing::internal::CaptureStdout();
  EXPECT_EQ(ZopStructureToFileByNameU(client, u"LINE", u"-"), ZOP_OK);
  std::puts("still open");
  EXPECT_TRUE(contains(testing::internal::GetCapturedStdout(), "TYPE */\n\nstill open"));
  EXPECT_EQ(ZopStructureToFileByNameU(client, u"LINE", u"/no/such/folder.h"), ZOP_FAILURE);
  EXPECT_EQ(ZopStructureToFileByNameU(client, u"LINE", u"/dev/full"), ZOP_FAILURE);
}

}  // namespace structure_header_test
