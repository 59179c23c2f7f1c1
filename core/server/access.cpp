#include "server/access.h"

#include <utility>

#include "base/utf8.h"

namespace torvale {
namespace {

IpRangeSet range_set(const std::vector<IpNetwork>& networks) {
    IpRanges ranges;
    for (const IpNetwork& network : networks)
        ranges.add(network);
    return IpRangeSet(std::move(ranges));
}

const UserTable* unless_empty(const UserTable& users) {
    return users.empty() ? nullptr : &users;
}

}  // namespace

UserTable user_table(const std::vector<Credential>& users) {
    UserTable table;
    for (const auto& [user, password] : users)
        table.insert_or_assign(user, password);
    return table;
}

AccessPolicy::AccessPolicy(const GeneralSettings& settings, std::optional<Credential> host)
    : users(user_table(settings.authentication)),
      skip_login(range_set(settings.skip_auth_prefixes)),
      allowed(range_set(settings.lan_allowed_ips)),
      disallowed(range_set(settings.lan_disallowed_ips)) {
    if (host && !host->user.empty() && !host->password.empty()) host_program = std::move(host);
}

bool AccessPolicy::admits(const IpAddress& client) const {
    return allowed.matches(client) && !disallowed.matches(client);
}

Login::Login(const AccessPolicy& policy, const IpAddress& client)
    : users_(policy.skip_login.matches(client) ? nullptr : unless_empty(policy.users)),
      host_program_(policy.host_program && client.is_loopback() ? &*policy.host_program : nullptr) {
}

Login::Login(const UserTable& own_users) : users_(unless_empty(own_users)) {}

std::optional<Identity> Login::check(std::string_view user, std::string_view password) const {
    if (host_program_ && user == host_program_->user && password == host_program_->password)
        return Identity{.is_host_program = true};
    if (!users_) return Identity{repair_utf8(std::string(user))};
    const auto found = users_->find(user);
    if (found == users_->end() || found->second != password) return {};
    return Identity{.user = found->first, .has_logged_in = true};
}

}  // namespace torvale
