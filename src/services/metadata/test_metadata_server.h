// test_metadata_server.h
// For tests: a conversation (call/test_conversation.h) with a partner that knows functions and
// structures. Fill its dictionary, then call start.
#pragma once

#include <map>

#include "api/library_calls.h"
#include "api/test_serving.h"
#include "services/metadata/metadata_rows.h"

class MetadataTest : public ServingTest {
 protected:
  struct Parameter {
    VEM_UC paramclass;
    TextView name;
    VEM_UC letter;
    i32 length;
    TextView default_value = u"";
  };
  struct Field {
    TextView name;
    VEM_UC letter;
    i32 offset1, length1, offset2, length2, offset4, length4;
  };
  struct Structure {
    std::array<u32, 3> lengths;
    std::vector<Field> fields;  // a table type begins with the letter L
    TextView tabname = u"LINE";
    Uuid id = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
  };

  MetadataTest() {
    serve = [this](ZOP_HANDLE server) { return serve_by_name(server); };
    functions[u"Z_HELLO"] = [](ZOP_HANDLE server) {
      const ZOP_RC rc = ZopGetDataU(server, nullptr, nullptr);
      return rc != ZOP_OK ? rc : ZopSendDataU(server, nullptr, nullptr);
    };
    functions[u"ZOP_GET_FUNCTION_INTERFACE"] = [this](ZOP_HANDLE server) {
      return is_release_3_ ? tell_interface<ZOP_FUNINT_3X>(server, RowKind::kFunint3x)
                           : tell_interface<ZOP_FUNINT>(server, RowKind::kFunint);
    };
    functions[u"ZOP_GET_STRUCTURE_DEFINITION"] = [this](ZOP_HANDLE server) {
      return is_release_3_ ? tell_definition<ZOP_FLD3X>(server, RowKind::kFld3x)
                           : tell_definition<ZOP_FIELDS>(server, RowKind::kFields);
    };
    functions[kUnicode] = [this](ZOP_HANDLE server) { return tell_structure(server); };
  }

  void start(TextView release = u"640 ", const ZopOpenInfo& info = unicode_open_info()) {
    hang_up();
    is_release_3_ = release[0] == u'3';
    connect(info);
    ASSERT_EQ(call(u"Z_HELLO"), ZOP_OK);
    set_text(block_of(client).partner.release, release);
  }
  void start_older_partner(TextView release = u"46C ") {
    hang_up();
    interfaces.erase(kUnicode);
    start(release, narrow_open_info());
  }

  void start_program_of_one_call() {
    serve = [this](ZOP_HANDLE server) {
      VEM_UC name[ZOP_NAME_UNITS];
      const ZOP_RC rc = ZopGetNameU(server, name);
      return rc != ZOP_OK ? rc : functions.at(name)(server);
    };
    connect();
    set_text(block_of(client).partner.kind, u"R");
  }

  static constexpr VEM_UC kUnicode[] = u"ZOP_GET_UNICODE_STRUCTURE";
  std::map<std::u16string, std::vector<Parameter>> interfaces = {{kUnicode, {}}};
  std::map<std::u16string, Structure> structures;
  std::vector<std::u16string> asked;  // the names, in order

 private:
  // Receives the name and the table; tell(name, table) answers the call.
  template <class Tell>
  ZOP_RC serve_rows(ZOP_HANDLE server, TextView parameter, TextView table, RowKind kind, u32 width,
                    Tell tell) {
    VEM_UC name[81] = {};
    ZOP_TYPEHANDLE type;
    EXPECT_EQ(zop_meta_row_type(kind, &type), ZOP_OK);
    const ZOP_PARAMETER wanted[] = {text_place(parameter, name), ZOP_PARAM_END};
    ServedTables tables({table.data(), static_cast<u32>(table.size()), type, width});
    if (const ZOP_RC rc = ZopGetDataU(server, wanted, tables.entries)) return rc;
    return tell(asked.emplace_back(name_in(name)), tables.received());
  }

  template <class Row>
  ZOP_RC tell_interface(ZOP_HANDLE server, RowKind kind) {
    const auto tell = [&](const std::u16string& name, ZOP_TABLE* tables) {
      if (!interfaces.contains(name)) return ZopRaiseU(server, u"FU_NOT_FOUND");
      for (const Parameter& parameter : interfaces[name]) {
        if (tables->ithandle == nullptr) break;
        Row& row = *append_row<Row>(tables->ithandle);
        row.paramclass = parameter.paramclass;
        set_padded(row.parameter, parameter.name);
        set_padded(row.tabname, u"A_LONG_TABLE_NAME");
        set_padded(row.fieldname, u"FIELD");
        row.exid = parameter.letter;
        row.position = 7;
        row.intlength = parameter.length;
        row.decimals = 2;
        set_padded(row.default_value, parameter.default_value);
        set_padded(row.paramtext, u"Text");
        if constexpr (std::is_same_v<Row, ZOP_FUNINT>) row.optional = u' ';
      }
      return ZopSendDataU(server, nullptr, tables);
    };
    return serve_rows(server, u"FUNCNAME", u"PARAMS", kind, sizeof(Row), tell);
  }

  template <class Row>
  static Row& append_field(ITAB_H table, const Structure& structure, const Field& field) {
    Row& row = *append_row<Row>(table);
    set_padded(row.tabname, structure.tabname);
    set_padded(row.fieldname, field.name);
    row.exid = field.letter;
    return row;
  }

  template <class Row>
  ZOP_RC tell_definition(ZOP_HANDLE server, RowKind kind) {
    const auto tell = [&](const std::u16string& name, ZOP_TABLE* tables) {
      if (!structures.contains(name)) return ZopRaiseU(server, u"NOT_FOUND");
      Structure& structure = structures[name];
      for (const Field& field : structure.fields) {
        Row& row = append_field<Row>(tables->ithandle, structure, field);
        row.offset = field.offset1;
        row.intlength = field.length1;
      }
      const ZOP_PARAMETER sent[] = {ZOP_PARAM(u"TABLENGTH", ZOPTYPE_INT, structure.lengths[0]),
                                    ZOP_PARAM_END};
      return ZopSendDataU(server, sent, tables);
    };
    return serve_rows(server, u"TABNAME", u"FIELDS", kind, sizeof(Row), tell);
  }

  ZOP_RC tell_structure(ZOP_HANDLE server) {
    const auto tell = [&](const std::u16string& name, ZOP_TABLE* tables) {
      if (!structures.contains(name) || structures[name].fields.at(0).letter == u'L') {
        return ZopRaiseU(server, u"TABLE_NOT_ACTIVE");
      }
      Structure& structure = structures[name];
      for (const Field& field : structure.fields) {
        ZOP_FLDS_U& row = append_field<ZOP_FLDS_U>(tables->ithandle, structure, field);
        std::tie(row.offset_b1, row.offset_b2, row.offset_b4) =
            std::tie(field.offset1, field.offset2, field.offset4);
        std::tie(row.length_b1, row.length_b2, row.length_b4) =
            std::tie(field.length1, field.length2, field.length4);
      }
      const ZOP_PARAMETER sent[] = {ZOP_PARAM(u"B1_TABLENGTH", ZOPTYPE_INT, structure.lengths[0]),
                                    ZOP_PARAM(u"B2_TABLENGTH", ZOPTYPE_INT, structure.lengths[1]),
                                    ZOP_PARAM(u"B4_TABLENGTH", ZOPTYPE_INT, structure.lengths[2]),
                                    ZOP_PARAM(u"UUID", ZOPTYPE_BYTE, structure.id), ZOP_PARAM_END};
      return ZopSendDataU(server, sent, tables);
    };
    return serve_rows(server, u"TABNAME", u"FIELDS", RowKind::kFldsU, 156, tell);
  }

  bool is_release_3_ = false;
};
