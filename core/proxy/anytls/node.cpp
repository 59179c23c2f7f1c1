#include "proxy/anytls/node.h"

#include "options/unencrypted.h"

namespace torvale {
namespace {

constexpr Limit kIdleSessions{.most = 64};  // each is a connection that stays

}  // namespace

std::shared_ptr<const NodeOptions> read_anytls_options(SectionReader& reader) {
    using std::chrono::seconds;
    AnyTlsOptions options;
    options.server = read_endpoint(reader);
    options.password = reader.required_text("password");
    (void)reader.find("username");  // nodes from links have one
    reader.not_applied("reality-opts", "this type does not use REALITY");
    options.tls = read_node_tls(reader, "sni");
    options.tls.enabled = true;
    options.tls.jls = read_jls(reader);
    options.tls.shadow_tls = read_shadow_tls(reader);
    if (options.tls.shadow_tls) remark_on_shadow_tls(reader);
    options.idle_check_interval = seconds(reader.clamped_number("idle-session-check-interval"));
    options.idle_timeout = seconds(reader.clamped_number("idle-session-timeout"));
    options.min_idle_sessions = reader.clamped_number("min-idle-session", kIdleSessions);
    options.client_metadata = reader.text("client-metadata");
    options.reuse = !reader.flag("disable-reuse");
    return std::make_shared<AnyTlsOptions>(std::move(options));
}

}  // namespace torvale
