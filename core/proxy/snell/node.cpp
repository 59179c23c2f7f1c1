#include "proxy/snell/node.h"

namespace torvale {
namespace {

std::variant<SimpleObfs, NodeTls> read_obfuscation(SectionReader& reader,
                                                   const std::string& hello) {
    auto block = reader.section("obfs-opts");
    if (!block) return SimpleObfs();
    const std::string mode = block->text("mode");
    if (mode != "shadow-tls" && mode != "jls") return read_simple_obfs(*block);
    NodeTls tls = mode == "jls" ? read_jls_plugin(*block) : read_shadow_tls_plugin(*block);
    tls.hello = hello;
    return tls;
}

}  // namespace

std::shared_ptr<const NodeOptions> read_snell_options(SectionReader& reader) {
    SnellOptions options;
    options.server = read_endpoint(reader);
    options.psk = reader.required_text("psk");
    options.version = reader.number<uint32_t>("version");
    options.reuse = reader.flag("reuse");
    const std::string hello = read_hello(reader);
    if (options.version == 6) {
        options.mode = reader.text("mode");
        options.user_key = reader.text("userkey");
        if (options.user_key.size() > 255)
            throw OptionRefusal("snell userkey must be at most 255 bytes");
    } else {
        for (auto key : {"userkey", "mode"})
            reader.not_applied(key, "only snell version 6 reads it");
    }
    options.obfuscation = read_obfuscation(reader, hello);
    return std::make_shared<SnellOptions>(std::move(options));
}

}  // namespace torvale
