#include "api/server_arguments.h"

#include <optional>

#include "api/partner_names.h"
#include "base/protection_keywords.h"
#include "core/gateway_services.h"
#include "security/protection_quality.h"
#include "text/text_case.h"

namespace {

// Without a value: the option was not written. Null: it was, as the last argument and alone.
using Option = std::optional<const VEM_UC*>;

struct RegistrationOptions {
  Option program_id, gateway_host, gateway_service;
  Option own_name, quality, library;
  bool trace = false;

  Option* of_letter(VEM_UC letter) {
    // clang-format off
    switch (letter) {
      case u'a': return &program_id;
      case u'g': return &gateway_host;
      case u'x': return &gateway_service;
      case u'S': return &own_name;
      case u'Q': return &quality;
      case u'L': return &library;
      default:   return nullptr;
    }
    // clang-format on
  }
  bool is_secure() const { return own_name || quality || library; }
  bool any() const { return program_id || gateway_host || gateway_service || trace || is_secure(); }
};

bool has_text(const Option& option) { return option.value_or(nullptr) != nullptr; }
TextView text_of_option(const Option& option) { return text_or_empty(option.value_or(nullptr)); }

RegistrationOptions read_options(Arguments arguments, bool beside_destination = false) {
  RegistrationOptions options;
  for (std::size_t index = 0; index < arguments.size(); ++index) {
    if (arguments[index][0] != u'-') continue;
    if (beside_destination && !asks_for_protection(arguments[index])) continue;
    const VEM_UC letter = arguments[index][1];
    options.trace |= letter == u't';
    if (Option* option = options.of_letter(letter)) *option = take_option_value(arguments, &index);
  }
  return options;
}

// Of an argument "KEYWORD=value", whose keyword may have any case; empty for others.
TextView value_in(const VEM_UC* argument, TextView keyword) {
  const bool is_that = strncasecmpU16(argument, keyword.data(), keyword.size()) == 0;
  return is_that ? argument + keyword.size() : TextView();
}

// Of the first such argument that has one.
TextView value_of(Arguments arguments, TextView keyword) {
  for (const VEM_UC* argument : arguments) {
    if (const TextView value = value_in(argument, keyword); !value.empty()) return value;
  }
  return {};
}

const VEM_UC* first_missing(const RegistrationOptions& options) {
  if (!has_text(options.program_id)) return u"-a<Program ID>";
  if (!has_text(options.gateway_host)) return u"-g<Gateway host name>";
  if (!has_text(options.gateway_service)) return u"-x<Gateway service>";
  return nullptr;
}

bool fill(ZopRegistration& record, const RegistrationOptions& options) {
  record.trace = options.trace ? u'X' : u' ';
  return take_name(record.program_id, text_of_option(options.program_id), u"-a") &&
         take_name(record.gateway_host, text_of_option(options.gateway_host), u"-g") &&
         take_name(record.gateway_service, text_of_option(options.gateway_service), u"-x");
}

}  // namespace

Arguments arguments_of(const VEM_UC* const* argv) {
  std::size_t count = 0;
  while (argv != nullptr && argv[count] != nullptr) ++count;
  return {argv, count};
}

AcceptKind zop_accept_check_argv(const VEM_UC* const* argv, ZopRegistration* registration) {
  const Arguments arguments = arguments_of(argv);
  const RegistrationOptions options = read_options(arguments);
  if (!options.any() && arguments.size() > 1) return kStartedByGateway;
  ProtectionWish wish;
  if (!take_wish(arguments, &wish, false) ||
      !take_protection(wish, {u"Missing -L<QAP library>"}, *registration)) {
    return kWrongOption;
  }
  if (const VEM_UC* missing = first_missing(options)) {
    zop_set_message(u"Missing %s", missing);
    return kWrongOption;
  }
  return fill(*registration, options) ? kToRegister : kWrongOption;
}

bool take_wish(Arguments arguments, ProtectionWish* wish, bool beside_destination) {
  const RegistrationOptions options = read_options(arguments, beside_destination);
  if (options.own_name && !has_text(options.own_name)) {
    return fail_with(u"Missing -S<QAP own name>");
  }
  if (options.quality && !has_text(options.quality)) {
    return fail_with(u"Missing -Q<QAP quality of protection>");
  }
  bool is_asked_for = options.is_secure();
  i32 quality = quality_in(text_of_option(options.quality));
  for (const VEM_UC* argument : arguments) {  // the strictest of several counts
    const TextView mode = without_trailing_blanks(value_in(argument, u"QAP_MODE="));
    if (!mode.empty() && mode != u"0" && mode != u"1") {
      return fail_with(u"QAP_MODE value invalid. Valid are only 1 and 0");
    }
    is_asked_for |= mode == u"1";
    quality = stronger_qop(quality, quality_in(value_in(argument, u"QAP_QOP=")), true);
  }
  const auto value = [&](const Option& option, TextView keyword) {
    return has_text(option) ? *option : value_of(arguments, keyword);
  };
  *wish = {.is_asked_for = is_asked_for,
           .quality = quality,
           .library = value(options.library, u"QAP_LIB="),
           .own_name = value(options.own_name, u"QAP_MYNAME=")};
  return true;
}

const VEM_UC* take_option_value(Arguments arguments, std::size_t* index) {
  const VEM_UC* const rest = arguments[*index] + 2;
  if (*rest != 0) return rest;
  return *index + 1 < arguments.size() ? arguments[++*index] : nullptr;
}

OwnArguments OwnArguments::for_gateway(Arguments arguments) {
  constexpr TextView kKeyword = u"GWSERV=";
  OwnArguments own;
  own.texts_.emplace_back(arguments.front());
  for (const VEM_UC* argument : arguments.subspan(1)) {
    if (argument[0] == u'-') continue;
    std::u16string& text = own.texts_.emplace_back(argument);
    if (protection_in_line(argument)) strnuprU16(text.data(), text.find(u'='));
    turn_service_into_port(text.data() + (text.starts_with(kKeyword) ? kKeyword.size() : 0));
  }
  return own;
}

OwnArguments OwnArguments::of_command_line(TextView line) {
  if (line.starts_with(u'\uFEFF')) line.remove_prefix(1);  // as some editors begin a text
  OwnArguments own;
  own.texts_.emplace_back(u"Dummy");
  bool in_quotes = false;
  bool in_piece = false;
  for (std::size_t at = 0; at < line.size(); ++at) {
    const VEM_UC unit = line[at];
    if (unit == u'"') {
      in_quotes = !in_quotes && line.find(u'"', at + 1) != TextView::npos;
    } else if (unit == u'\t' || (unit == u' ' && !in_quotes)) {
      in_piece = false;
    } else {
      if (!in_piece) own.texts_.emplace_back();
      in_piece = true;
      own.texts_.back() += unit;
    }
  }
  return own;
}

VEM_UC** OwnArguments::argv() {
  vector_.clear();
  for (std::u16string& text : texts_) vector_.push_back(text.data());
  vector_.push_back(nullptr);
  return vector_.data();
}
