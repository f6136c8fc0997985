#include "services/metadata/structure_header.h"

#include "base/big_endian.h"
#include "call/type_codes.h"
#include "core/connection_table.h"
#include "core/shown_texts.h"
#include "core/uuids.h"
#include "platform/clocks.h"
#include "services/metadata/header_texts.h"
#include "services/metadata/metadata_rows.h"
#include "services/metadata/narrow_definitions.h"
#include "text/c_runtime_text16.h"
#include "text/formatted_text.h"
#include "zop/attributes.h"

namespace {

using namespace header_texts;

// No alignment makes a wider gap. A line for each byte of one would let a partner fill the disk.
constexpr i32 kMostFillerLines = 32;

// ---- Members ------------------------------------------------------------------------------------

struct Declaration {
  const VEM_UC* type;
  bool is_array;
};

Declaration declaration_of(u32 type) {
  if (is_character_type(type)) return {u"VEM_CHAR", true};
  // clang-format off
  switch (type) {
    case ZOPTYPE_BCD:   return {u"VEM_BCD", true};
    case ZOPTYPE_FLOAT: return {u"VEM_DOUBLE", false};
    case ZOPTYPE_INT:   return {u"VEM_INT", false};
    case ZOPTYPE_INT2:  return {u"VEM_SHORT", false};
    case ZOPTYPE_INT1:  return {u"VEM_RAW", false};
    default:            return {u"VEM_RAW", true};
  }
  // clang-format on
}

// Callers rely on: but for strings and wide texts, the index of the letter is taken for the code.
const VEM_UC* type_name_of(const ZOP_FLDS_U& row, const ZOP_FLDS_X& field) {
  u32 code = field.type;
  if (TextView(u"gyW").find(row.exid) != TextView::npos) ZopExidToZopTypeU(row.exid, &code);
  return value_type(code).name;
}

const VEM_UC* plural(i32 char_size) { return char_size == 1 ? u" " : u"s"; }

// A partner's text, such that it cannot end the comment in which it stands.
std::u16string for_comment(TextView text) {
  std::u16string safe;
  for (const VEM_UC unit : text) {
    if (unit == u'/' && safe.ends_with(u'*')) safe += u' ';
    safe += unit == u'\n' || unit == u'\r' ? u' ' : unit;
  }
  return safe;
}

// ---- The header ---------------------------------------------------------------------------------

class HeaderWriter {
 public:
  HeaderWriter(ZOP_HANDLE handle, const VEM_UC* name, std::FILE* header)
      : handle_(handle), header_(header), sent_name_(name) {
    ZopNormalizeTabOrFldNameU(sent_name_.text, std::size(sent_name_.text), name_, std::size(name_));
    strcpylwrU16(file_name_, name_);
  }

  ZOP_RC write() try {
    if (const ZOP_RC rc = ask_partner()) return rc;
    if (const ZOP_RC rc = write_introduction()) return rc;
    if (const ZOP_RC rc = write_declaration()) return rc;
    write_unicode_elements();
    write_narrow_elements();
    write_type_instance();
    return ZOP_OK;
  } catch (const std::bad_alloc&) {
    return fail(ZOP_MEMORY_INSUFFICIENT, u"No Memory for ZOP_FLDS_X");
  }

 private:
  template <class... A>
  void print(Format<A...> format, A... arguments) const {
    fprintfU16(header_, format, arguments...);
  }
  ZOP_RC fail(ZOP_RC code, const VEM_UC* reason) const {
    return unchecked::zop_meta_report(header_, handle_, code, sent_name_.text,
                                      reason != nullptr ? u"%s" : nullptr, reason);
  }
  auto rows() const { return rows_of<const ZOP_FLDS_U>(info_.fields); }

  ZOP_RC ask_partner() {
    u32 type = ZOPTYPE_NULL;
    const ZOP_RC rc = ZopGetStructureInfoAsTableU(
        handle_, sent_name_.text, &info_.fields, nullptr, &type, &info_.lengths[0],
        &info_.lengths[1], &info_.lengths[2], info_.id.data(), &info_.exception);
    if (rc != ZOP_OK) return fail(rc, info_.exception);
    table_.reset(info_.fields);
    fields_.reserve(rows().size());
    info_.is_table_type = type == ZOPTYPE_ITAB;
    if (std::count(&info_.id[0], &info_.id[8], 0) == 8) zop_uuid_create(&info_.id);
    return ZOP_OK;
  }

  ZOP_RC write_introduction() const {
    ZOP_ATTRIBUTES partner;
    if (const ZOP_RC rc = ZopGetAttributesU(handle_, &partner)) return fail(rc, u"GetAttibute");
    const std::time_t now = platform::wall_clock_seconds();
    VEM_UC date[26] = {};
    ThrCtime(&now, date);

    // In pieces, or tools would take this line for the library's own version.
    print(u"/*%c%c%c%c%s $%s$ VEM */\n", u'@', u'(', u'#', u')', name_, u"Id");
    print(kOrigin, name_, for_comment(text_of(partner.sysid)).c_str(),
          for_comment(text_of(partner.partner_release)).c_str(), date, ItFillU(info_.fields),
          info_.lengths[0], info_.lengths[1], info_.lengths[2]);
    if (info_.is_table_type) {
      const TextView line_type = rows().empty() ? u"" : text_of(rows()[0].tabname);
      print(kTableTypeNote, name_, for_comment(line_type).c_str());
    }
    const ZopCntl* const connection = zop_get_cntl(handle_);
    if (connection && connection->partner.unicode_metadata == UnicodeMetadata::kNotOffered) {
      print(kOlderPartnerBanner);
    }
    return ZOP_OK;
  }

  ZOP_RC write_declaration() {
    print(u"#ifndef %s_H\n#define %s_H\n\ntypedef struct %s\n{\n", name_, name_, name_);
    for (ZOP_FLDS_U row : rows()) {
      const ZOP_FLDS_X* const field =
          zop_meta_compute_fields(header_, /*offsets_given=*/true, &row, &layouts_, &fields_);
      if (field == nullptr) {
        write_error_line(header_, u"Field " + std::u16string(text_of(row.fieldname)) + u".");
        return fail(ZOP_FAILURE, u"ComputeNextField");
      }
      write_fillers(field->fillers);
      write_member(row, *field);
    }
    write_closing_fillers();
    print(u"}\n%s;\n", name_);
    if (genh_final_checks(header_, /*compare=*/true, layouts_, &info_.lengths) != 0) {
      return fail(ZOP_FAILURE, u"FinalChecks");
    }
    print(u"\n#define %s_LN \tsizeofR( %s )\n", name_, name_);
    print(kTypeTemplates, name_, name_, name_, name_, name_, name_);
    print(u"\n#endif  /* %s_H */\n", name_);
    return ZOP_OK;
  }

  void write_fillers(const PerLayout<Filler>& fillers) {
    if (std::ranges::any_of(fillers, &Filler::is_padding)) {
      print(kSubstructureFillers);
    } else if (std::ranges::any_of(fillers, &Filler::bytes)) {
      print(u"/* Filler[s] for compiler independent alignment of fields: */\n");
    }
    for (u32 i = 0; i < kLayoutCount; ++i) {
      if (fillers[i].bytes == 0) continue;
      layouts_[i].padding_fields += fillers[i].is_padding;
      if (fillers[i].bytes <= kMostFillerLines) {
        write_filler_bytes(i, fillers[i].bytes);
      } else {
        write_filler_array(i, fillers[i].bytes);
      }
      print(u"\n");
    }
  }

  void write_filler_bytes(u32 layout, i32 bytes) {
    const i32 size = kCharSizes[layout];
    for (; bytes > 0; --bytes) {
      print(u"\tzop_padd_4_%dbperC(%d)\t/* filler  for %d byte%s per VEM_UC */\n", size,
            layouts_[layout].filler_bytes++, size, plural(size));
    }
  }

  void write_filler_array(u32 layout, i32 bytes) {
    const i32 size = kCharSizes[layout];
    print(u"\tzop_padd_4_%dbperCF(%d,%d)\t/* filler for %d byte%s per VEM_UC */\n", size,
          layouts_[layout].filler_bytes, bytes, size, plural(size));
    layouts_[layout].filler_bytes += bytes;
  }

  void write_member(const ZOP_FLDS_U& row, const ZOP_FLDS_X& field) const {
    const Declaration declaration = declaration_of(field.type);
    const bool is_text = is_character_type(field.type);
    // Characters, or the bytes that the field has here: a substructure may hold characters too.
    const i32 count = is_text ? row.length_b1 : row.length_b2;
    if (declaration.is_array) {
      print(u"\t%s\t%s [%d];\n", declaration.type, field.display_name, count);
    } else {
      print(u"\t%s\t%s;\n", declaration.type, field.display_name);
    }
    if (is_text) {
      print(u"#define %s_%s_LN  \tCCQ_CAST(intR)(%d * sizeofR(VEM_CHAR))\n", name_, field.name,
            count);
      print(u"#define %s_%s_CCNT\tCCQ_CAST(intU)%d\n", name_, field.name, count);
    } else {
      print(u"#define %s_%s_LN  \tCCQ_CAST(intR)%d\n", name_, field.name, count);
    }
    print(u"#define %s_%s_TYP \t%s\n\n", name_, field.name, type_name_of(row, field));
  }

  void write_closing_fillers() {
    const auto gap_of = [](const LayoutState& layout) {
      return static_cast<i32>(layout.length() - layout.end);
    };
    if (std::ranges::none_of(layouts_, gap_of)) return;
    print(u"/* Filler for compiler independent alignment of arrays from this structure: */\n");
    for (u32 i = 0; i < kLayoutCount; ++i) {
      if (const i32 gap = gap_of(layouts_[i])) write_filler_array(i, gap);
    }
  }

  void end_elements(const VEM_UC* kind) const {
    print(u"\n};\n\n#define ENTRIES_OF_%s%s ", kind, name_);
    print(u"(sizeofR(Description_%s%s)/sizeofR((Description_%s%s)[0]))\n\n", kind, name_, kind,
          name_);
  }

  void write_unicode_elements() const {
    print(kUnicodeElementsHead, name_);
    const auto all_rows = rows();
    for (u32 i = 0; i < fields_.size(); ++i) {
      const ZOP_FLDS_U& row = all_rows[i];
      print(u"%c\n{ cU(\"%s\"),\t %s_%s_TYP,\t%2d, %3d, %3d, %3d, %3d, %3d, %3d }",
            i == 0 ? u' ' : u',', fields_[i].display_name, name_, fields_[i].name, row.decimals,
            row.length_b1, row.offset_b1, row.length_b2, row.offset_b2, row.length_b4,
            row.offset_b4);
    }
    end_elements(u"U_");
    std::apply([&](auto... bytes) { print(kStructureId, name_, bytes...); }, info_.id);
    print(kUnicodeElementsUse, file_name_, name_, name_, name_);
  }

  void write_narrow_elements() const {
    print(kNarrowElementsHead, name_);
    VEM_UC separator = u' ';
    i32 paddings = 0;
    for (u32 i = 0; i < fields_.size(); ++i) {
      const ZOP_FLDS_X& field = fields_[i];
      if (field.fillers[0].is_padding) {
        print(u"%c\n{ cU(\"%%_PADDING_%d_%%\"),\t ZOPTYPE_PADDING, %d, 0 }",
              std::exchange(separator, u','), paddings++, field.fillers[0].bytes);
      }
      print(u"%c\n{ cU(\"%s\"),\t %s_%s_TYP, %s_%s_LN, %d }", std::exchange(separator, u','),
            field.display_name, name_, field.name, name_, field.name, rows()[i].decimals);
    }
    end_elements(u"");
    print(kNarrowElementsUse, file_name_, name_, name_, name_);
  }

  // A GUID begins with three numbers, which the id holds with the highest byte first.
  void write_type_instance() const {
    const Uuid& id = info_.id;
    print(kTypeInstance, name_, get32(&id[0]), get16(&id[4]), get16(&id[6]), id[8], id[9], id[10],
          id[11], id[12], id[13], id[14], id[15], name_, name_, name_, name_, name_, name_);
  }

  const ZOP_HANDLE handle_;
  std::FILE* const header_;
  const StructureName sent_name_;
  VEM_UC name_[3 * std::extent_v<decltype(StructureName::text)>];  // as an identifier
  decltype(name_) file_name_;
  OwnedTable table_;
  StructureInfo info_ = {};
  PerLayout<LayoutState> layouts_;
  std::vector<ZOP_FLDS_X> fields_;
};

ZOP_RC cannot_write(ZOP_HANDLE handle, const VEM_UC* name) {
  return zop_meta_report(nullptr, handle, ZOP_FAILURE, name, u"Cannot write the header");
}

}  // namespace

ZOP_RC genh_structure(ZOP_HANDLE handle, const VEM_UC* name, FILE* header) {
  const CurrentConnection current(handle);
  if (name == nullptr || header == nullptr) {
    return zop_meta_report(header, handle, ZOP_INVALID_PARAMETER, name, u"%s is NULL",
                           name == nullptr ? u"tableName" : u"The file");
  }
  if (const ZOP_RC rc = HeaderWriter(handle, name, header).write()) return rc;
  if (std::fflush(header) == 0 && std::ferror(header) == 0) return ZOP_OK;
  return cannot_write(handle, name);
}

ZOP_RC ZopStructureToFileU(ZOP_HANDLE connection, const VEM_UC* name, FILE* stream) {
  return genh_structure(connection, name, stream);
}

ZOP_RC ZopStructureToFileByNameU(ZOP_HANDLE connection, const VEM_UC* name,
                                 const VEM_UC* file_name) {
  if (file_name == nullptr) return genh_structure(connection, name, nullptr);
  if (TextView(file_name) == u"-") return genh_structure(connection, name, stdout);
  const CurrentConnection current(connection);
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(fopenU(file_name, u"wt"), std::fclose);
  if (!file) {
    return zop_meta_report(nullptr, connection, ZOP_FAILURE, name, u"Cannot open %s", file_name);
  }
  const ZOP_RC rc = genh_structure(connection, name, file.get());
  const bool closed = std::fclose(file.release()) == 0;
  return rc != ZOP_OK || closed ? rc : cannot_write(connection, name);
}
