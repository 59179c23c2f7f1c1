#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "net/stream.h"
#include "tls13/certificate.h"
#include "tls13/key_schedule.h"
#include "tls13/record_stream.h"

namespace torvale {

struct ServerIdentity {
    std::vector<uint8_t> certificate;  // DER
    uint16_t algorithm;
    evp_pkey_st* key;
};

// What a server says behind its hello: four messages, of which the last ends its part. They become
// part of the schedule.
std::vector<std::vector<uint8_t>> write_server_flight(KeySchedule* keys, Bytes extensions,
                                                      const ServerIdentity& identity);

// Waits for the client's end of the handshake and carries on. `early` was read behind its hello,
// and `sending` seals what the server says next. A client that gets it wrong is told so.
Task<Result<std::unique_ptr<RecordStream>>> finish_handshake(std::unique_ptr<Stream> client,
                                                             Buffer early, KeySchedule keys,
                                                             RecordProtection sending);

}  // namespace torvale
