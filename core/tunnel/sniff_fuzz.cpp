// Client hellos and HTTP heads come from anybody. A sniffer may only ask for bytes that are still
// to come, or a connection would wait for nothing.
#include <cstdlib>

#include "tunnel/http_sniff.h"
#include "tunnel/tls_sniff.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace torvale;
    for (const auto sniff : {sniff_tls, sniff_http, server_name_of_hello}) {
        const SniffedName answer = sniff({data, size});
        const auto* more = std::get_if<NeedMore>(&answer);
        if (more && more->bytes <= size) std::abort();
    }
    return 0;
}
