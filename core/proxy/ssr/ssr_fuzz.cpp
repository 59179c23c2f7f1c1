#include <algorithm>
#include <cstdlib>

#include "proxy/ssr/parts.h"

using namespace torvale;
using namespace torvale::ssr;

namespace {

// What any frame may hold that a peer with the right key has sealed.
std::vector<uint8_t> seal(const Account& account, Bytes body) {
    std::vector<uint8_t> frame;
    const auto key = frame_key(account, 1);
    add_number(frame, uint32_t(body.size() + 8), 2);
    add(frame, Bytes(hmac_of(Hash::Md5, key, frame)).first(2));
    add(frame, body);
    add(frame, Bytes(hmac_of(Hash::Md5, key, frame)).first(4));
    return frame;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const Bytes said{data, std::min<size_t>(size, 500)};
    for (const Protocol protocol :
         {Protocol::AuthSha1, Protocol::AuthAesMd5, Protocol::AuthChainA, Protocol::AuthChainB}) {
        const auto account = std::make_shared<const Account>(
            Account{protocol, {}, std::vector<uint8_t>(16), std::vector<uint8_t>(16), 4});
        const auto frames = protocol == Protocol::AuthAesMd5
                                ? seal(*account, said)
                                : std::vector<uint8_t>(said.begin(), said.end());
        const auto framing = make_framing(account, {});
        std::vector<uint8_t> out;
        framing->begin(std::vector<uint8_t>(7), out);
        out.clear();
        for (size_t end = 0; end <= frames.size(); ++end) {  // a byte at a time
            const auto taken = framing->take(Bytes(frames).first(end), out);
            if (!taken || *taken > end || out.size() > end) break;
            if (*taken == 0 && !out.empty()) std::abort();
            if (*taken != 0) break;
        }
        std::vector<uint8_t> packet(said.begin(), said.end());
        if (take_suffix(*account, packet) && packet.size() > said.size()) std::abort();
    }
    return 0;
}
