/*
 * Turns a rule query into the JSON that a script is given, and reads the JSON text that a script
 * finished with into a typed answer. Both readers parse the text first and then look up keys by
 * name and type, so a key of the wrong type counts as absent. The DNS reader tries addresses
 * before servers and passes when it finds neither. Nothing is kept between calls.
 */
#include "mitm/script_services/answers.h"

#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "base/host_port.h"
#include "json/json.h"
#include "json/value.h"

namespace torvale::mitm {
namespace {

constexpr uint16_t kDnsPort = 53;

json::Value text_or_null(const std::string& text) {
    if (text.empty()) return {};
    return {text};
}

// Replaces the parser's own error, so that scripts see one message for empty text and for broken
// JSON.
Result<json::Value> read_value(std::string_view text) {
    auto value = json::read<json::Value>(text);
    if (!value) return fail(ErrorKind::InvalidData, "$done was given nothing readable");
    return value;
}

// What stands under `one` as a text, or else under `many` as a list. Absent: neither.
std::optional<std::vector<std::string>> texts_of(const json::Value& value, std::string_view one,
                                                 std::string_view many) {
    if (const auto* text = value.find<std::string>(one)) return {{*text}};
    const auto* list = value.find<json::Value::Array>(many);
    if (!list) return {};
    std::vector<std::string> texts;
    for (const json::Value& item : *list) {
        // An item that is no string becomes an empty text instead of being dropped, so [1] fails
        // in read_all and isn't mistaken for an empty list.
        const auto* text = item.as<std::string>();
        texts.push_back(text ? *text : "");
    }
    return texts;
}

std::optional<IpAddress> read_address(const std::string& text) {
    return IpAddress::parse(text);
}

// A bare address is tried first, as IPv6 has colons of its own: "::2" becomes [::2]:53, while
// "[::1]:5353" falls through and keeps its port.
std::optional<SocketAddress> read_server(const std::string& text) {
    if (const auto ip = IpAddress::parse(text)) return SocketAddress{*ip, kDnsPort};
    return parse_socket_address(text);
}

// texts[0] stands only inside decltype and is never evaluated, so an empty list is fine. One
// unreadable text fails the whole list.
template <class Read>
auto read_all(const std::vector<std::string>& texts, Read read)
    -> Result<std::vector<typename decltype(read(texts[0]))::value_type>> {
    std::vector<typename decltype(read(texts[0]))::value_type> values;
    for (const std::string& text : texts) {
        const auto value = read(text);
        if (!value) return fail(ErrorKind::InvalidData, "an answer that is not an address");
        values.push_back(*value);
    }
    return values;
}

std::optional<std::chrono::seconds> read_ttl(const json::Value& value) {
    constexpr double kLongest = 1e9;
    double seconds = 0;
    if (const auto* whole = value.find<int64_t>("ttl")) seconds = double(*whole);
    if (const auto* real = value.find<double>("ttl")) seconds = *real;
    // The negated comparison also catches NaN and an absent ttl, still 0 here. The bound must come
    // before the cast, as 1e300 doesn't fit into an int64_t.
    if (!(seconds > 0) || seconds > kLongest) return {};
    // Rounding up keeps 0.5 from becoming 0.
    return std::chrono::seconds(int64_t(std::ceil(seconds)));
}

}  // namespace

std::string to_script(const RuleScriptQuery& query) {
    json::Value rule;
    rule["hostname"] = text_or_null(query.host);
    rule["destPort"] = {int64_t(query.destination_port)};
    rule["protocol"] = {query.protocol};
    // Indexing creates the key even if nothing is assigned, so what is unknown is written as null
    // and not left out.
    json::Value& source_ip = rule["sourceIP"];
    if (query.source) source_ip = {query.source->ip.text()};
    json::Value& source_port = rule["sourcePort"];
    if (query.source) source_port = {int64_t(query.source->port)};
    json::Value& listen_port = rule["listenPort"];
    if (query.listen_port) listen_port = {int64_t(*query.listen_port)};
    rule["processPath"] = text_or_null(query.process_path);
    rule["userAgent"] = text_or_null(query.user_agent);
    rule["url"] = text_or_null(query.url);
    json::Value& result = rule["dnsResult"];
    if (query.dns_result) {
        json::Value::Array v4, v6;
        for (const IpAddress& ip : *query.dns_result)
            (ip.is_v4() ? v4 : v6).push_back({ip.text()});
        result["v4Addresses"] = {std::move(v4)};
        result["v6Addresses"] = {std::move(v6)};
    }
    return json::write(rule);
}

Result<bool> read_rule_answer(std::string_view text) {
    const json::Value value = TRY(read_value(text));
    const auto* matched = value.find<bool>("matched");
    if (!matched) return fail(ErrorKind::InvalidData, "$done has no matched boolean");
    return *matched;
}

Result<DnsScriptAnswer> read_dns_answer(std::string_view text) {
    const json::Value value = TRY(read_value(text));
    if (const auto texts = texts_of(value, "address", "addresses")) {
        ScriptAddresses found{.addresses = TRY(read_all(*texts, read_address))};
        // An empty list ends the search: servers beside it aren't looked at.
        if (found.addresses.empty()) return ScriptPass();
        found.ttl = read_ttl(value);
        return found;
    }
    if (const auto texts = texts_of(value, "server", "servers")) {
        ScriptServers found{TRY(read_all(*texts, read_server))};
        if (found.servers.empty()) return ScriptPass();
        return found;
    }
    return ScriptPass();
}

}  // namespace torvale::mitm
