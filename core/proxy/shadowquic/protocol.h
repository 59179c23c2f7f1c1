#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

#include "base/address.h"
#include "base/error.h"
#include "net/buffer.h"
#include "net/stream_reader.h"
#include "quic/connection.h"

// What both ends of ShadowQUIC have in common. The handshake itself has shown who the client is, so
// each of his streams begins with what he wants.
namespace torvale::shadowquic {

enum class Command : uint8_t {
    Connect = 1,
    Datagrams = 3,          // the stream goes with datagrams of QUIC, and their addresses
    StreamedDatagrams = 4,  // with a one-way stream for each address instead
    Extension = 0xff,       // a number of 8 bytes says which
};

enum class Extension : uint64_t {
    Statistics = 1,
    Reserved = 2,
    Rates = 0x74'61'6c'76'6f'6b'00'01,  // how fast each end may send
};

Result<Buffer> request(Command command, const Address& to);

// One end's word on rates: what it takes, in bytes a second. The server's also says whether it
// sends at a fixed rate from now on.
struct RateWord {
    uint64_t rate = 0;  // 0: it doesn't say
    bool declines = false;
};
std::vector<uint8_t> write_rates(RateWord word);
Task<Result<RateWord>> read_rates(StreamReader* reader);
inline constexpr auto kRatesLimit = std::chrono::seconds(10);  // to hear the other end's

}  // namespace torvale::shadowquic
