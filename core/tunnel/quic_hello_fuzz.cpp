// Anybody can send a first datagram, and encrypt what is in it.
#include "tunnel/quic_hello.h"
#include "tunnel/quic_testing.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace torvale;
    const Bytes input{data, size};
    QuicHello outside(std::make_shared<DatagramSpace>(1'000'000));
    (void)outside.add(input);

    QuicHello inside(std::make_shared<DatagramSpace>(1'000'000));
    const auto& version = testing::kQuicVersions[0];
    const std::string packet = testing::quic_packet(version, std::string(as_text(input)));
    (void)inside.add(as_bytes(packet));
    return 0;
}
