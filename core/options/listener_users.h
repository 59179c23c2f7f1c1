#pragma once

#include <string_view>
#include <vector>

#include "base/credential.h"
#include "crypto/uuid.h"
#include "options/section_reader.h"

// The users of a listener, which protocols write in two forms under the key `users`.
namespace torvale {

enum class Logins : uint8_t { Complete, Lenient };

// "- {username: a, password: b}". What is missing is an error, or else empty.
std::vector<Credential> read_logins(SectionReader& reader, Logins logins);

// "a: b"
std::vector<Credential> read_login_map(SectionReader& reader);

// Refuses a listener with a user who has no password, and so lets everybody in.
void check_passwords(const std::vector<Credential>& users, std::string_view protocol);

// The same where the user needs a name, too, and somebody has to be there.
void check_logins(const std::vector<Credential>& users, std::string_view protocol);

// The id of a user of a VMess or VLESS listener. An empty one, which anybody can guess, is refused.
Uuid parse_listener_user_id(std::string_view text, std::string_view protocol);

}  // namespace torvale
