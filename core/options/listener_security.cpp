#include "options/listener_security.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "options/unencrypted.h"

namespace torvale {

ListenerSecurity read_listener_security(SectionReader& reader, SecurityBlocks blocks) {
    std::optional<ListenerTls> tls;
    if (blocks != SecurityBlocks::Camouflage) tls = read_listener_tls(reader);

    // A block that is refused is in use all the same.
    std::optional<RealityListener> reality;
    std::optional<OptionRefusal> reality_refusal;
    if (blocks == SecurityBlocks::All) try {
            reality = read_reality_listener(reader);
        } catch (const OptionRefusal& refusal) {
            reality_refusal = refusal;
        }
    std::optional<JlsListener> jls = read_jls_listener(reader);
    std::optional<ShadowTlsListener> shadow_tls = read_shadow_tls_listener(reader);

    std::vector<std::string_view> used;
    if (tls) used.push_back("certificate");
    if (reality || reality_refusal) used.push_back("reality");
    if (shadow_tls) used.push_back("shadow-tls");
    if (jls) used.push_back("jls");
    if (used.size() > 1)
        throw OptionError(
            fmt::format("security modes are mutually exclusive: {}", fmt::join(used, ", ")));
    if (reality_refusal) throw *reality_refusal;
    if (tls) return std::move(*tls);
    if (reality) return std::move(*reality);
    if (shadow_tls) return std::move(*shadow_tls);
    if (jls) return std::move(*jls);
    return {};
}

void require_security(SectionReader& reader, const ListenerSecurity& security,
                      std::string_view refusal) {
    if (std::holds_alternative<ShadowTlsListener>(security)) remark_on_shadow_tls(reader);
    const bool has_none = std::holds_alternative<std::monostate>(security);
    if (has_none && !reader.flag("allow-insecure")) throw OptionRefusal(std::string(refusal));
}

}  // namespace torvale
