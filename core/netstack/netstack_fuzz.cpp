#include <algorithm>
#include <cstdlib>

#include "netstack/checksum.h"
#include "netstack/stack_stream.h"
#include "netstack/tcp_segment.h"
#include "netstack/testing.h"

using namespace torvale;
using namespace torvale::netstack;
using namespace torvale::netstack::testing;

// Packets of any kind, with right checksums, meet a stack with a connection that is in use. The
// input is a row of them: what to change of the last packet that the peer has sent, or a new one.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Wire wire(1);
    std::vector<uint8_t> last;
    wire.near.watch = [&](Bytes packet) { last.assign(packet.begin(), packet.end()); };
    auto [near, far] = wire.connect();
    (void)near.write(std::vector<uint8_t>(3000));
    (void)far.write(std::vector<uint8_t>(30'000));
    wire.run(std::chrono::milliseconds(15));

    Bytes input(data, size);
    while (input.size() >= 2) {
        const uint8_t kind = input[0];
        const size_t length = std::min<size_t>(input[1], input.size() - 2);
        const Bytes bytes = input.subspan(2, length);
        input = input.subspan(2 + length);
        std::vector<uint8_t> packet(bytes.begin(), bytes.end());
        if (kind & 1) {
            packet = last;
            for (size_t i = 0; i + 1 < bytes.size(); i += 2)
                packet[bytes[i] % packet.size()] += bytes[i + 1];
        }
        if (packet.size() >= 20 && packet[0] == 0x45) {
            packet[10] = packet[11] = 0;
            Checksum sum;
            sum.add(Bytes(packet).first(20));
            packet[10] = static_cast<uint8_t>(sum.value() >> 8);
            packet[11] = static_cast<uint8_t>(sum.value());
        }
        wire.far.stack.receive(packet, {.checksum = true}, wire.now);
        if (kind & 2) wire.run(std::chrono::milliseconds(kind));
        if (kind & 4) (void)far.read();
        if (kind & 8) (void)far.write(bytes);
    }
    wire.run(std::chrono::seconds(1));
    if (wire.far.stack.connections() > 100'000) std::abort();
    return 0;
}
