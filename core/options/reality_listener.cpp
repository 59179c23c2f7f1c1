#include "options/reality_listener.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/base64.h"
#include "base/hex.h"
#include "base/host_port.h"
#include "base/text.h"

namespace torvale {
namespace {

FallbackLimit read_limit(SectionReader& node, std::string_view key) {
    auto reader = node.section(key);
    if (!reader) return {};
    return {reader->number<uint64_t>("after-bytes"), reader->number<uint64_t>("bytes-per-sec"),
            reader->number<uint64_t>("burst-bytes-per-sec")};
}

std::array<uint8_t, 32> parse_private_key(std::string_view text) {
    auto key = from_base64(text, Base64::UrlSafe, Base64Form::Unpadded);
    if (!key) throw OptionRefusal("decode private key: " + key.error().text());
    if (key->size() != 32) throw OptionRefusal("invalid private key");
    std::array<uint8_t, 32> bytes;
    std::ranges::copy(*key, bytes.begin());
    return bytes;
}

std::array<uint8_t, 8> parse_short_id(std::string_view text, size_t index) {
    if (text.size() > 17) throw OptionRefusal(fmt::format("invalid short_id[{}]: {}", index, text));
    auto digits = from_hex(text);
    if (!digits)
        throw OptionRefusal(
            fmt::format("decode short_id[{}] '{}': {}", index, text, digits.error().text()));
    std::array<uint8_t, 8> id{};
    std::ranges::copy(*digits, id.begin());
    return id;
}

void check_limit(const FallbackLimit& limit, std::string_view direction) {
    constexpr uint64_t kEnd = uint64_t{1} << 63;
    if (limit.after >= kEnd || limit.per_second >= kEnd || limit.burst_per_second >= kEnd)
        throw OptionRefusal(
            fmt::format("reality: limit-fallback-{} takes values below 2^63", direction));
}

}  // namespace

std::optional<Address> parse_cover_site(std::string_view text) {
    const auto parts = parse_listen_address(text);
    if (!parts || parts->host.empty() || parts->port == 0 || text.starts_with('[')) return {};
    return Address::from_host_port(parts->host, parts->port);
}

std::optional<RealityListener> read_reality_listener(SectionReader& node) {
    auto reader = node.section("reality-config");
    if (!reader) return {};
    const std::string cover = reader->text("dest");
    const std::string private_key = reader->text("private-key");
    const std::vector<std::string> short_ids = reader->texts("short-id");
    RealityListener reality;
    reality.server_names = reader->texts("server-names");
    reality.max_time_difference =
        std::chrono::microseconds(reader->lenient_number<int64_t>("max-time-difference"));
    reality.cover_proxy = reader->text("proxy");
    reality.upload = read_limit(*reader, "limit-fallback-upload");
    reality.download = read_limit(*reader, "limit-fallback-download");
    if (private_key.empty()) return {};

    reality.private_key = parse_private_key(private_key);
    for (const std::string& id : short_ids)
        reality.short_ids.push_back(parse_short_id(id, reality.short_ids.size()));
    if (reality.max_time_difference.count() < 0)
        throw OptionRefusal("reality: a negative max-time-difference lets no client in");
    check_limit(reality.upload, "upload");
    check_limit(reality.download, "download");
    auto site = parse_cover_site(cover);
    if (!site) throw OptionRefusal("reality: invalid dest address " + quote(cover));
    reality.cover = std::move(*site);
    return reality;
}

}  // namespace torvale
