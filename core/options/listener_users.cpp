#include "options/listener_users.h"

#include <fmt/format.h>

namespace torvale {

std::vector<Credential> read_logins(SectionReader& reader, Logins logins) {
    std::vector<Credential> users;
    reader.each_section("users", [&](SectionReader& user) {
        if (logins == Logins::Complete)
            for (auto key : {"username", "password"})
                user.require(key);
        users.push_back({user.text("username"), user.text("password")});
        user.finish();
    });
    return users;
}

std::vector<Credential> read_login_map(SectionReader& reader) {
    std::vector<Credential> users;
    for (auto& [name, password] : reader.text_map("users"))
        users.push_back({std::move(name), std::move(password)});
    return users;
}

void check_passwords(const std::vector<Credential>& users, std::string_view protocol) {
    for (const Credential& user : users)
        if (user.password.empty())
            throw OptionRefusal(fmt::format("{}: password is required", protocol));
}

void check_logins(const std::vector<Credential>& users, std::string_view protocol) {
    if (users.empty())
        throw OptionRefusal(fmt::format("{}: at least one user is required", protocol));
    for (const Credential& user : users) {
        if (user.user.empty())
            throw OptionRefusal(fmt::format("{}: username is required", protocol));
        if (user.password.empty())
            throw OptionRefusal(fmt::format("{}: password is required", protocol));
    }
}

Uuid parse_listener_user_id(std::string_view text, std::string_view protocol) {
    if (text.empty()) throw OptionRefusal(fmt::format("{}: uuid is required", protocol));
    return Uuid::from_user_text(text);
}

}  // namespace torvale
