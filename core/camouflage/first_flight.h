#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "net/buffer.h"
#include "net/stream.h"

namespace torvale {

// What a client has said first, which the site has heard too.
struct FirstFlight {
    std::vector<uint8_t> hello;  // the message
    Buffer early;                // behind it
};

// Passes on to the site what comes from the client until its hello is whole, also where the site
// can't be reached. Absent for a client that says something else, and when the site speaks or ends
// first: `site` still has all that it said.
Task<Result<std::optional<FirstFlight>>> hear_client(Stream* client, std::unique_ptr<Stream>* site);

}  // namespace torvale
