#include <cstdlib>

#include "quic/disguise.h"
#include "quic/hello_reader.h"

using namespace torvale;

// What strangers send to a port: the first byte says how long the pieces are.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using Kind = quic::DisguiseOptions::Kind;
    if (size == 0) return 0;
    const size_t piece = 8 * size_t{data[0]} + 1;
    const Bytes rest(data + 1, size - 1);
    const auto cut = [&] {
        DatagramBatch batch;
        for (size_t at = 0; at < rest.size(); at += piece)
            batch.push_back({Buffer::copy_of(rest.subspan(at, std::min(piece, rest.size() - at))),
                             SocketAddress{}});
        return batch;
    };
    for (const Kind kind : {Kind::Salamander, Kind::SaltedSha256, Kind::WechatVideo, Kind::Gecko}) {
        const auto disguise = *quic::make_disguise({kind, "password"});
        DatagramBatch batch = cut();
        disguise->take_off(batch);

        // What one end puts on, the other takes off.
        const auto other = *quic::make_disguise({kind, "password"});
        DatagramBatch sent;
        sent.push_back(
            {Buffer::copy_of(rest.first(std::min<size_t>(rest.size(), 1400))), SocketAddress{}});
        if (sent[0].data.empty()) continue;
        disguise->put_on(sent);
        other->take_off(sent);
        if (sent.size() != 1 || sent[0].data.size() != std::min<size_t>(rest.size(), 1400))
            std::abort();
    }
    quic::HelloReader hello;
    for (const Datagram& datagram : cut())
        if (const auto said = hello.add(datagram.data.data());
            said && said->size() > quic::HelloReader::kLongest)
            std::abort();
    return 0;
}
