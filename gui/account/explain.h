#pragma once

#include <string>
#include <string_view>

#include "base/error.h"

namespace torvale {

// A sentence for the user on why something with his account failed.
std::string explain_account(const Error& error);

// The service can't be reached, or has troubles of its own: asking again may do.
bool may_pass(const Error& error);

// What is wrong with what somebody typed into a form; empty: nothing.
std::string find_email_error(std::string_view email);
std::string find_code_error(std::string_view code);          // of six digits, from a mail
std::string find_password_error(std::string_view password);  // that is to be a new one

}  // namespace torvale
