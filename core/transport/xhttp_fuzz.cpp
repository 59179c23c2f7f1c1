/*
 * Feeds a fuzzer's bytes to check_xhttp_request: the first byte picks a layout, the rest is parsed
 * as a request head. A broken rule ends in abort(), which the fuzzer reports, while bytes that are
 * no head just return.
 */
#include <cstdlib>

#include "transport/xhttp_check.h"

using namespace torvale;

// Whatever a head says, it asks for something that the listener allows, or gets an answer.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 1) return 0;
    const char* placements[] = {"path", "query", "header", "cookie"};
    const char* wheres[] = {"body", "auto", "header", "cookie"};
    const char* paddings[] = {"query", "header", "cookie", "queryInHeader"};
    const uint8_t choice = data[0];
    const auto layout = XhttpLayout::parse({.padding_obfuscated = choice & 1 ? true : false,
                                            .padding_key = "p",
                                            .padding_header = "X-P",
                                            .padding_placement = paddings[choice >> 6],
                                            .padding_method = choice & 2 ? "tokenish" : "",
                                            .session_placement = placements[choice >> 2 & 3],
                                            .sequence_placement = placements[choice >> 4 & 3],
                                            .uplink_data_placement = wheres[choice >> 4 & 3],
                                            .uplink_data_key = "d"});
    // The tables hold only words that parse() knows, so a refusal here is a failure in itself.
    if (!layout) std::abort();
    constexpr uint64_t kMost = 1000;
    const XhttpRules rules{.options = {.padding_bytes = {0, 100}, .max_post_bytes = {kMost, kMost}},
                           .layout = *layout,
                           .path = "/"};
    const auto head = http::parse_head<http::RequestHead>(as_text({data + 1, size - 1}));
    if (!head) return 0;
    const auto asked = check_xhttp_request(rules, *head, {});
    if (!asked ? asked.error().status == 0
               : asked->data.size() + asked->most_in_body > kMost ||
                     asked->session.empty() != (asked->kind == XhttpAsked::Kind::Both))
        std::abort();
    return 0;
}
