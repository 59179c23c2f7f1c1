#pragma once

#include <optional>

#include "base/address.h"
#include "dns/message.h"
#include "tailnet-node/records.h"

namespace torvale::tailnet {

// What a node says to a question for a name: the answer, or the server inside the network that
// knows it.
struct NameAnswer {
    dns::Message message;
    std::optional<SocketAddress> ask;
};
NameAnswer answer_name(const Netmap& netmap, const dns::Message& query);

}  // namespace torvale::tailnet
