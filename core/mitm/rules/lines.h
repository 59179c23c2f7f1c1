#pragma once

#include <string_view>

#include "mitm/rules/records.h"

// Readers of the lines in which a profile writes its rules. Modules use them, too. A line is given
// without white space at its ends.
namespace torvale::mitm {

HostList read_host_list(std::string_view text);
ClientList read_client_list(std::string_view line);

Parsed<UrlRewrite> read_url_rewrite(std::string_view line);
Parsed<HeaderRewrite> read_header_rewrite(std::string_view line);
Parsed<BodyRewrite> read_body_rewrite(std::string_view line);
Parsed<Mock> read_mock(std::string_view line, Mock::Use use);
Parsed<Script> read_script(std::string_view line);

std::optional<UrlRewrite::Action> find_url_action(std::string_view word);
bool has_target(UrlRewrite::Action action);  // else the request is rejected

}  // namespace torvale::mitm
