// name_records.h
// Fills name records, and takes them to the GSS-API library and back. Inside the layer: under its
// lock, with an adapter loaded. The session is the one that keeps the errors.
#pragma once

#include <span>
#include <string_view>

#include "security/security_records.h"

// Sets both forms, canonical, from a printable name (length 0: measured) or from an ACL key. No
// input empties the record; a failure leaves it as it was.
i32 QapPSetNewName(QAP_HDL* session, QapNameRec* record, const void* input, u32 length,
                   bool is_acl_key) REQUIRES(qap_lock);

// These three store one form as it is given, without asking the library.
i32 QapPImportPrName(QAP_HDL* session, const char* caller, const char* text, u32 length,
                     QapNameRec* record) REQUIRES(qap_lock);
i32 QapPAclKeyToRec(std::span<const u8> key, QapNameRec* record) REQUIRES(qap_lock);
i32 QapPSetName(u32 type, const void* bytes, std::size_t length, QapNameRec* record)
    REQUIRES(qap_lock);

// Without blanks around it, and without one pair of quotes and the blanks inside them.
std::string_view QapPTrimQuotes(std::string_view text);

// The record as a canonical name of the library. An empty one gives none: the default identity.
i32 QapPGSSImportName(QAP_HDL* session, const QapNameRec& record, GssName* name) REQUIRES(qap_lock);

// The record's key, and with display its printable form too, from a name of the library.
i32 QapPExportGSSName(QAP_HDL* session, GssName* name, QapNameRec* record, bool canonicalise,
                      bool display) REQUIRES(qap_lock);
i32 QapPDisplayGSSName(QAP_HDL* session, gss_name_t name, QapNameRec* record) REQUIRES(qap_lock);

// Whether two records hold the same key; QAPERR_INTERNAL when one has none.
i32 QapPCompareXPName(const QapNameRec& a, const QapNameRec& b, bool* match);
