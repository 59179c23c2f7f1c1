#include <cstdlib>

#include "base/text.h"
#include "realm/control_client.h"
#include "realm/events.h"
#include "realm/messages.h"
#include "realm/punch.h"
#include "realm/stun.h"

using namespace torvale;

// What the service, STUN servers and strangers say to a client or a server.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const Bytes all(data, size);
    if (const auto peer = realm::read_peer(as_text(all), realm::BadAddresses::Skip))
        if (realm::punch_targets(peer->addresses).size() > 8 * 33) std::abort();
    (void)realm::read_stun_answer(all);
    (void)realm::read_punch(all, {});
    (void)realm::ControlFailure(400, as_text(all)).text();
    realm::EventReader reader;
    for (size_t at = 0; at < size; at += 16)
        if (!reader.add(all.subspan(at, std::min<size_t>(16, size - at)))) break;
    return 0;
}
