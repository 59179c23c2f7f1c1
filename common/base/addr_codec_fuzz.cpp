#include <cstdlib>

#include "base/addr_codec.h"

using namespace torvale;

// What was read must be written back as the same address, and never longer than it was.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    for (const AddrCodec& codec :
         {kSocksAddrCodec, kVmessAddrCodec, kTuicAddrCodec, kIpOnlyAddrCodec}) {
        const auto decoded = codec.decode({data, size});
        if (!decoded || !*decoded) continue;
        std::vector<uint8_t> written;
        const auto length = codec.append((*decoded)->address, written);
        if (!length || *length > (*decoded)->length || (*decoded)->length > size) std::abort();
        const auto again = codec.decode(written);
        if ((*again)->address != (*decoded)->address) std::abort();
    }
    return 0;
}
