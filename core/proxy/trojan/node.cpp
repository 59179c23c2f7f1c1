#include "proxy/trojan/node.h"

#include "options/unencrypted.h"

namespace torvale {

std::shared_ptr<const NodeOptions> read_trojan_options(SectionReader& reader) {
    TrojanOptions options;
    options.server = read_endpoint(reader);
    options.password = reader.required_text("password");
    options.tls = read_camouflaged_tls(reader, "sni");
    options.tls.enabled = true;
    options.transport = read_transport(reader, options.server, options.tls);
    options.cipher = read_trojan_cipher(reader, "ss-opts");
    if (options.tls.shadow_tls && !options.cipher) remark_on_shadow_tls(reader);
    return std::make_shared<TrojanOptions>(std::move(options));
}

}  // namespace torvale
