#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "base/error.h"
#include "dns/script_hooks.h"

// What scripts for rules and for DNS are given, and what they answer.
namespace torvale::mitm {

std::string to_script(const RuleScriptQuery& query);  // JSON

// Of the JSON text that the script has finished with. The error tells what is wrong with it.
Result<bool> read_rule_answer(std::string_view value);
Result<DnsScriptAnswer> read_dns_answer(std::string_view value);

}  // namespace torvale::mitm
