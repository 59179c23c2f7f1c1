#include "proxy/trojan/node.h"

namespace torvale {
namespace {

std::optional<TrojanCipher> read_cipher(SectionReader& reader) {
    auto block = reader.section("ss-opts");
    if (!block) return {};
    const bool enabled = block->flag("enabled");
    TrojanCipher cipher{block->text("method"), block->text("password")};
    if (!enabled) return {};
    return cipher;
}

}  // namespace

std::shared_ptr<const NodeOptions> read_trojan_options(SectionReader& reader) {
    TrojanOptions options;
    options.server = read_endpoint(reader);
    options.password = reader.required_text("password");
    options.tls = read_camouflaged_tls(reader, "sni");
    options.tls.enabled = true;
    options.transport = read_transport(reader, options.server, options.tls);
    options.cipher = read_cipher(reader);
    return std::make_shared<TrojanOptions>(std::move(options));
}

}  // namespace torvale
