#include "proxy/snell/listener.h"

#include <fmt/format.h>

namespace torvale {
namespace {

ObfsDisguise parse_obfuscation(std::string_view mode) {
    if (mode.empty()) return ObfsDisguise::None;
    if (mode == "tls") return ObfsDisguise::Tls;
    if (mode == "http") return ObfsDisguise::Http;
    throw OptionRefusal(fmt::format("snell inbound obfs mode error: {}", mode));
}

}  // namespace

std::shared_ptr<const ListenerOptions> read_snell_listener(SectionReader& reader) {
    SnellListenerOptions options;
    options.psk = reader.required_text("psk");
    if (options.psk.empty()) throw OptionError("snell inbound requires psk");
    const auto version = reader.lenient_number<int32_t>("version");
    if (version < 0 || version > 6)
        throw OptionRefusal(fmt::format("snell inbound version {} is not supported", version));
    if (version != 0) options.version = static_cast<uint8_t>(version);
    const std::string mode = reader.text("mode");
    if (options.version != 6 && !mode.empty())
        throw OptionRefusal("snell inbound mode is only supported on version 6");
    options.udp = reader.optional_flag("udp").value_or(true);

    std::string obfuscation;
    if (auto block = reader.section("obfs-opts")) {
        obfuscation = block->text("mode");
        options.obfuscation_host = block->text("host");
        options.obfuscation = parse_obfuscation(obfuscation);
    }
    if (options.version == 6) {
        if (options.obfuscation != ObfsDisguise::None)
            throw OptionRefusal(
                fmt::format("snell inbound version 6 does not support obfs mode {}", obfuscation));
        auto parsed = parse_snell_mode(options.psk, mode);
        if (!parsed) throw OptionRefusal(parsed.error().text());
        options.mode = *parsed;
    }
    options.security = read_listener_security(reader, SecurityBlocks::Camouflage);
    return std::make_shared<SnellListenerOptions>(std::move(options));
}

}  // namespace torvale
