#include <cstdlib>

#include "proxy/hysteria/protocol.h"

using namespace torvale;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (const auto fragment = hysteria::read_message(Buffer::copy_of({data, size})))
        if (fragment->data.size() > size) std::abort();
    const auto answer = hysteria::read_answer({data, size}, nullptr);
    if (answer && *answer && **answer > size) std::abort();
    return 0;
}
