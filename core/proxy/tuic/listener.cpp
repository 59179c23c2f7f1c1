#include "proxy/tuic/listener.h"

#include <algorithm>

#include "options/duration.h"

namespace torvale {
namespace {

std::vector<TuicListenerUser> read_users(SectionReader& reader) {
    std::vector<TuicListenerUser> users;
    for (auto& [id, password] : reader.text_map("users")) {
        auto uuid = Uuid::parse(id);
        if (!uuid) throw OptionError("invalid tuic user uuid");
        users.push_back({*uuid, std::move(password)});
    }
    return users;
}

void check_passwords(const TuicListenerOptions& options) {
    auto is_open = [](const TuicListenerUser& user) { return user.password.empty(); };
    if (std::ranges::any_of(options.users, is_open) ||
        std::ranges::any_of(options.tokens, &std::string::empty))
        throw OptionRefusal("tuic: password is required");
}

}  // namespace

std::shared_ptr<const ListenerOptions> read_tuic_listener(SectionReader& reader) {
    TuicListenerOptions options;
    options.tls = read_quic_listener_tls(reader);
    options.bbr_profile = reader.text("bbr-profile");
    options.mux = read_listener_mux(reader);
    options.users = read_users(reader);
    options.tokens = reader.texts("token");
    check_passwords(options);
    options.alpn = reader.texts("alpn");
    options.congestion_controller = reader.text("congestion-controller");
    options.congestion_window = reader.lenient_number<uint32_t>("cwnd", kFirstPackets);
    options.max_idle_time =
        to_duration<std::chrono::milliseconds>(reader.lenient_number<uint64_t>("max-idle-time"));
    options.authentication_timeout = to_duration<std::chrono::milliseconds>(
        reader.lenient_number<uint64_t>("authentication-timeout"));
    options.max_udp_packet = reader.lenient_number<uint64_t>("max-udp-relay-packet-size");
    return std::make_shared<TuicListenerOptions>(std::move(options));
}

}  // namespace torvale
