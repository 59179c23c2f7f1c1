#include <cstdlib>

#include "proxy/tuic/protocol.h"

using namespace torvale;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    FragmentTable fragments;
    for (const auto version : {tuic::Version::V4, tuic::Version::V5}) {
        auto fragment = tuic::read_datagram(version, Buffer::copy_of({data, size}));
        if (!fragment || !*fragment) continue;
        if ((*fragment)->data.size() > size) std::abort();
        (void)fragments.take(std::move(**fragment));
    }
    const auto answer = tuic::read_connect_answer({data, size});
    if (answer && *answer && **answer > size) std::abort();
    return 0;
}
