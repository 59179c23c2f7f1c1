#include "proxy/catalogue/read_listener.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "base/number_ranges.h"
#include "base/text.h"
#include "options/section_reader.h"
#include "proxy/catalogue/kinds.h"

namespace torvale {
namespace {

const ListenerKind* find_kind(std::string_view type) {
    if (const ProxyKind* kind = find_listener_kind(type)) return &kind->listener;
    if (is_one_of(type, {"tun", "sudoku", "trusttunnel"})) return nullptr;
    throw OptionError(fmt::format("unsupport proxy type: {}", type));
}

std::vector<ListenPorts> read_ports(SectionReader& reader) {
    std::optional<IpAddress> ip;
    if (const std::string text = reader.text("listen"); !text.empty()) {
        ip = IpAddress::parse(text);
        if (!ip) throw OptionError(fmt::format("ParseAddr({}): unable to parse IP", quote(text)));
    }
    auto ranges = parse_number_ranges(reader.text("port"), std::numeric_limits<uint16_t>::max());
    if (!ranges) throw OptionError(ranges.error().text());
    std::vector<ListenPorts> ports;
    for (const auto& [first, last] : *ranges)
        ports.push_back({ip, static_cast<uint16_t>(first), static_cast<uint16_t>(last)});
    return ports;
}

// Blocks of options that this core doesn't have refuse a listener when they are in use. What
// switches one on is loose: nearly every value but a clear no.
bool is_on(const YamlValue* value) {
    if (!value || value->is_null()) return false;
    if (std::holds_alternative<double>(value->content())) return true;
    return *value != YamlValue(false) && *value != YamlValue(0);
}
bool is_missing_or_on(const YamlValue* value) {
    return !value || is_on(value);
}
bool is_no_text(const YamlValue* value) {
    return value && (std::holds_alternative<bool>(value->content()) || value->sequence() ||
                     value->mapping());
}

bool uses_res_tls(SectionReader& block) {
    const YamlValue* cover = block.find("dest");
    const YamlValue* password = block.find("password");
    return is_missing_or_on(block.find("enable")) || !cover || !password || is_no_text(cover) ||
           is_no_text(password);
}
bool uses_tls_mirror(SectionReader& block) {
    const YamlValue* key = block.find("primary-key");
    return (key && is_set(*key)) || is_no_text(block.find("dest"));
}
bool uses_mkcp(SectionReader& block) {
    const YamlValue* mtu = block.find("mtu");
    const auto number = mtu ? to_integer(*mtu) : std::nullopt;
    const bool is_odd = mtu && !mtu->is_null() &&
                        (!number || *number < 0 || *number > std::numeric_limits<uint32_t>::max());
    return is_on(block.find("enable")) || is_odd;
}
bool uses_mekya(SectionReader& block) {
    return is_on(block.find("enable"));
}
bool uses_kcp_tun(SectionReader& block) {
    return is_missing_or_on(block.find("enable"));
}

void refuse_unsupported_blocks(SectionReader& reader) {
    constexpr struct {
        std::string_view key;
        bool (*is_in_use)(SectionReader& block);
    } kBlocks[] = {{"res-tls", uses_res_tls},
                   {"tlsmirror-config", uses_tls_mirror},
                   {"mkcp-config", uses_mkcp},
                   {"mekya-config", uses_mekya},
                   {"kcp-tun", uses_kcp_tun}};
    for (const auto& [key, is_in_use] : kBlocks) {
        if (!reader.has(key)) continue;
        const YamlMapping* mapping = reader.find(key)->mapping();
        if (mapping) {
            SectionReader block = reader.inside(*mapping, std::string(key));
            if (!is_in_use(block)) continue;
        }
        throw OptionRefusal(fmt::format("option '{}' is not supported by this core", key));
    }
}

}  // namespace

ListenerEntry read_listener(const YamlMapping& entry) {
    const YamlValue* type = entry.find("type");
    if (!type || !type->text()) throw OptionError("missing type");
    const ListenerKind* kind = find_kind(*type->text());

    std::vector<OptionNote> notes;
    SectionReader reader(entry, notes, "", KeySpelling::AnyCaseOrUnderscore);
    ListenerConfig listener{.name = reader.required_text("name"), .type = *type->text()};
    try {
        listener.listen = read_ports(reader);
        listener.special_rules = reader.text("rule");
        listener.special_proxy = reader.text("proxy");
        listener.routing_mark = static_cast<uint32_t>(reader.number<int64_t>("routing-mark"));
        if (!kind)
            throw OptionRefusal(
                fmt::format("listener type '{}' is not supported by this core", listener.type));
        refuse_unsupported_blocks(reader);
        if (kind->read) listener.options = kind->read(reader);
    } catch (const OptionRefusal& refusal) {
        return {RefusedListener{listener.name, refusal.message}, {}};
    }
    reader.finish();
    return {std::move(listener), std::move(notes)};
}

}  // namespace torvale
