#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/address.h"
#include "base/ip_range_set.h"
#include "options/general_settings.h"

namespace torvale {

using UserTable = std::map<std::string, std::string, std::less<>>;  // name to password

UserTable user_table(const std::vector<Credential>& users);  // of two equal names the last counts

// Who may use the proxy ports and who has to log in, as the general settings say. Immutable and
// shared: changed settings make a new one.
struct AccessPolicy {
    AccessPolicy(const GeneralSettings& settings, std::optional<Credential> host_program);

    bool admits(const IpAddress& client) const;

    UserTable users;  // empty: nobody has to log in
    IpRangeSet skip_login;
    IpRangeSet allowed;
    IpRangeSet disallowed;

    // Whoever runs the core on this machine can always log in with it, and is known by it.
    std::optional<Credential> host_program;
};

// Who a client has shown to be.
struct Identity {
    std::string user;  // empty: unknown
    bool is_host_program = false;
    bool has_logged_in = false;  // otherwise anybody may say so

    bool operator==(const Identity&) const = default;
};

// What one client of a proxy port has to prove. The tables must outlive it.
class Login {
  public:
    // By the general settings, or by the port's own users, which may be none.
    Login(const AccessPolicy& policy, const IpAddress& client);
    explicit Login(const UserTable& own_users);

    bool is_required() const { return users_ != nullptr; }

    // Absent when this is no user. Without users, everybody is who he says.
    std::optional<Identity> check(std::string_view user, std::string_view password) const;

  private:
    const UserTable* users_;
    const Credential* host_program_ = nullptr;
};

}  // namespace torvale
