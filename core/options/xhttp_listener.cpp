#include "options/xhttp_listener.h"

#include <fmt/format.h>

namespace torvale {
namespace {

constexpr Limit kBufferedPosts{.most = 256};  // of one client

XhttpListener::Mode parse_mode(std::string_view word) {
    using enum XhttpListener::Mode;
    if (word.empty() || word == "auto") return Auto;
    if (word == "stream-up") return StreamUp;
    if (word == "stream-one") return StreamOne;
    if (word == "packet-up") return PacketUp;
    throw OptionRefusal("unsupported xhttp mode");
}

ValueRange parse_range(std::string_view key, std::string_view text, ValueRange fallback) {
    auto range = parse_value_range(text, fallback);
    if (!range) throw OptionRefusal(fmt::format("invalid {}: {}", key, range.error().text()));
    return *range;
}

ValueRange parse_positive_range(std::string_view key, std::string_view text, uint64_t fallback) {
    const ValueRange range = parse_range(key, text, {fallback, fallback});
    if (range.high == 0)
        throw OptionRefusal(fmt::format("invalid {}: must be greater than zero", key));
    return range;
}

}  // namespace

std::optional<XhttpListener> read_xhttp_listener(SectionReader& node) {
    auto reader = node.section("xhttp-config");
    if (!reader) return {};
    XhttpListener xhttp;
    xhttp.path = reader->text("path");
    xhttp.host = reader->text("host");
    const std::string mode = reader->text("mode");
    const std::string padding_bytes = reader->limited_range("x-padding-bytes", kPaddingBytes);
    xhttp.form = read_xhttp_form(*reader);
    (void)reader->text("uplink-chunk-size");  // checked, but without effect
    xhttp.no_sse_header = reader->flag("no-sse-header");
    const std::string stream_up_seconds = reader->text("sc-stream-up-server-secs");
    const std::string max_buffered_posts =
        reader->limited_range("sc-max-buffered-posts", kBufferedPosts);
    const std::string max_post_bytes = reader->limited_range("sc-max-each-post-bytes", kPostBytes);

    xhttp.mode = parse_mode(mode);
    if (xhttp.path.empty() && xhttp.host.empty() && mode.empty()) return {};
    xhttp.padding_bytes = parse_range("x-padding-bytes", padding_bytes, {100, 1000});
    xhttp.max_post_bytes =
        parse_positive_range("sc-max-each-post-bytes", max_post_bytes, 1'000'000);
    xhttp.stream_up_seconds = parse_range("sc-stream-up-server-secs", stream_up_seconds, {20, 80});
    xhttp.max_buffered_posts =
        parse_positive_range("sc-max-buffered-posts", max_buffered_posts, 30);
    return xhttp;
}

}  // namespace torvale
