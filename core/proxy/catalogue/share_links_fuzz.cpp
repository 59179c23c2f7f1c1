#include <cstdlib>

#include "options/section_reader.h"
#include "proxy/catalogue/read_node.h"
#include "proxy/catalogue/share_links.h"

using namespace torvale;

namespace {

// The first node that comes back from the node's link; null without a link.
YamlValue there_and_back(const YamlValue& node) {
    const auto subscription = decode_subscription(encode_share_link(*node.mapping()));
    if (!subscription) return {};
    YamlMapping back = *subscription->nodes.at(0).mapping();
    back.set("name", "n");  // some links add to it each time
    return back;
}

}  // namespace

// Any text is a subscription, and each node of it can be read or refused. Links add defaults to
// nodes, but a node that has been in a link stays as it is.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto subscription = decode_subscription({reinterpret_cast<const char*>(data), size});
    if (!subscription) return 0;
    for (const YamlValue& node : subscription->nodes) {
        try {
            (void)read_node(*node.mapping());
        } catch (const OptionError&) {
        }
        const YamlValue linked = there_and_back(node);
        if (linked.is_null()) continue;
        const YamlValue again = there_and_back(linked);
        if (!again.is_null() && again != linked) std::abort();
    }
    return 0;
}
