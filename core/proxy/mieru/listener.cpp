#include "proxy/mieru/listener.h"

#include "base/number_ranges.h"
#include "options/duration.h"
#include "options/listener_users.h"

namespace torvale {
namespace {

Network read_transport(SectionReader& reader) {
    const std::string transport = reader.text("transport");
    if (transport == "TCP") return Network::Tcp;
    if (transport == "UDP") return Network::Udp;
    throw OptionRefusal("transport must be TCP or UDP");
}

bool has_port(SectionReader& reader) {
    auto ports = parse_number_ranges(reader.text("port"), 65535);
    return ports && !ports->empty();
}

void check_users(const std::vector<Credential>& users) {
    if (users.empty()) throw OptionRefusal("users is empty");
    for (const auto& [name, password] : users) {
        if (name.empty()) throw OptionRefusal("username is empty");
        if (password.empty()) throw OptionRefusal("password is empty");
        if (name.size() > 64) throw OptionRefusal("user name exceeds 64 bytes");
        if (password.size() > 64) throw OptionRefusal("user password exceeds 64 bytes");
    }
}

}  // namespace

std::shared_ptr<const ListenerOptions> read_mieru_listener(SectionReader& reader) {
    constexpr std::string_view kShortTimeout =
        "invalid TCP idle timeout: minimum supported value is 60";
    for (auto key : {"transport", "users"})
        reader.require(key);
    reader.finish();
    MieruListenerOptions options;
    options.transport = read_transport(reader);
    options.users = read_login_map(reader);
    options.traffic_pattern = reader.text("traffic-pattern");
    options.requires_user_hint = reader.flag("user-hint-is-mandatory");
    const auto timeout = reader.lenient_number<int64_t>("tcp-idle-timeout");
    if (!has_port(reader)) throw OptionRefusal("port is not set");
    if (timeout < 0) throw OptionRefusal(std::string(kShortTimeout));
    check_users(options.users);
    if (timeout > 0 && timeout < 60) throw OptionRefusal(std::string(kShortTimeout));
    options.tcp_idle_timeout = to_duration<std::chrono::seconds>(timeout);
    return std::make_shared<MieruListenerOptions>(std::move(options));
}

}  // namespace torvale
