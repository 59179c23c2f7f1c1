/*
 * Turns the words of the settings into an XhttpLayout and shapes the path to fit it. Each word is
 * looked up in a small table. An unknown one fails the parse for session, sequence and data, but
 * not for padding.
 */
#include "transport/xhttp_layout.h"

#include <array>
#include <optional>
#include <string_view>
#include <utility>

namespace torvale {
namespace {

// Compares exactly, case included, and the first match wins. An empty word passes only where the
// table lists it.
template <class T, size_t N>
Result<T> parse_word(std::string_view setting, std::string_view word,
                     const std::pair<std::string_view, T> (&words)[N]) {
    for (const auto& [known, meaning] : words)
        if (word == known) return meaning;
    return fail(ErrorKind::InvalidData,
                "unsupported xhttp " + std::string(setting) + ": " + std::string(word));
}

// Fills in a missing key by place: a session in a header falls back to X-Session, in the query or
// a cookie to x_session. The path needs no key, so none is made up there.
Result<XhttpLayout::Place> parse_place(std::string_view setting, std::string_view word,
                                       std::string key, std::string_view in_header,
                                       std::string_view elsewhere) {
    using enum XhttpLayout::In;
    constexpr std::pair<std::string_view, XhttpLayout::In> kWords[] = {
        {"", Path}, {"path", Path}, {"query", Query}, {"header", Header}, {"cookie", Cookie}};
    const auto in = TRY(parse_word(setting, word, kWords));
    if (key.empty() && in != Path) key = in == Header ? in_header : elsewhere;
    return XhttpLayout::Place{in, std::move(key)};
}

}  // namespace

Result<XhttpLayout> XhttpLayout::parse(const XhttpForm& form) {
    XhttpLayout layout;
    layout.session = TRY(parse_place("session-placement", form.session_placement, form.session_key,
                                     "X-Session", "x_session"));
    layout.sequence = TRY(
        parse_place("seq-placement", form.sequence_placement, form.sequence_key, "X-Seq", "x_seq"));
    constexpr std::pair<std::string_view, Data> kData[] = {{"", Data::Body},
                                                           {"body", Data::Body},
                                                           {"auto", Data::Auto},
                                                           {"header", Data::Header},
                                                           {"cookie", Data::Cookie}};
    layout.data = TRY(parse_word("uplink-data-placement", form.uplink_data_placement, kData));
    layout.data_key = form.uplink_data_key;
    // The other padding settings are dropped here, so the defaults of the struct stay: x_padding
    // in the query of a Referer.
    if (!form.padding_obfuscated) return layout;
    constexpr std::pair<std::string_view, Padding::In> kPadding[] = {
        {"query", Padding::In::Query},
        {"header", Padding::In::Header},
        {"cookie", Padding::In::Cookie},
        {"queryInHeader", Padding::In::QueryInHeader}};
    // An unknown or empty placement becomes Nowhere instead of an error, and XhttpRequest::pad()
    // then adds nothing.
    layout.padding = {.is_obfuscated = true,
                      .in = parse_word("x-padding-placement", form.padding_placement, kPadding)
                                .value_or(Padding::In::Nowhere),
                      .key = form.padding_key,
                      .header = form.padding_header,
                      .method = form.padding_method};
    return layout;
}

std::string xhttp_path(std::string path, const XhttpLayout& layout) {
    if (!path.starts_with('/')) path.insert(0, "/");
    // One of the two in the path is enough. With the session there "a" becomes "/a/"; with both
    // elsewhere it becomes "/a", and an empty path "/" either way.
    const bool goes_on =
        layout.session.in == XhttpLayout::In::Path || layout.sequence.in == XhttpLayout::In::Path;
    if (goes_on && !path.ends_with('/')) path += '/';
    return path;
}

}  // namespace torvale
