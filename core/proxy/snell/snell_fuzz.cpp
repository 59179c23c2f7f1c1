#include <algorithm>
#include <cstdlib>

#include "proxy/snell/datagrams.h"
#include "proxy/snell/request.h"

using namespace torvale;
using namespace torvale::snell;

// Bytes of a stranger, and text of one who knows the key, a byte at a time. What the first input
// byte says comes first.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 1) return 0;
    static const Keys all[] = {{"known to both ends", 1},
                               {"known to both ends", 4},
                               {"known to both ends", 6},
                               {"known to both ends", 6, SnellMode::Unshaped},
                               {"known to both ends", 6, SnellMode::UnsafeRaw}};
    const Keys& keys = all[data[0] % std::size(all)];
    const Bytes said{data + 1, std::min<size_t>(size - 1, 2000)};
    std::vector<uint8_t> frames;
    if (data[0] & 0x80)
        make_framing(keys)->add_whole(said, frames);
    else
        frames.assign(said.begin(), said.end());
    for (const auto make : {+[](std::unique_ptr<Framing> framing) {
                                return frame_as_client(std::move(framing), true);
                            },
                            frame_as_server}) {
        const auto datagrams = make(make_framing(keys));
        Bytes left = frames;
        for (size_t end = 0; end <= left.size(); ++end) {
            const auto frame = datagrams->take(left.first(end));
            if (!frame) break;
            if (!*frame) continue;
            if ((*frame)->length > end) std::abort();
            if ((*frame)->datagram && (*frame)->datagram->data.size() > said.size()) std::abort();
            left = left.subspan((*frame)->length);
            end = 0;
        }
    }
    if (const auto answer = read_answer(said); answer && *answer && **answer > said.size())
        std::abort();
    return 0;
}
