#pragma once

#include <memory>
#include <string>
#include <vector>

#include "async/task.h"
#include "base/address.h"
#include "base/error.h"
#include "dial/host_resolver.h"
#include "dns/message.h"
#include "net/stream.h"

namespace torvale::dns {

// Somebody who answers questions: a server, whatever the transport to it, or what stands in for
// one. Any number of exchanges may run at once; none of them can spoil it for the next.
class Upstream {
  public:
    virtual ~Upstream() = default;

    // The answer carries the query's id. `asker.deadline` is set; whoever asks drops the call then,
    // so that there is no need to watch it. The asker's chain goes into every dial.
    virtual Task<Result<Message>> exchange(Message query, Asker asker) = 0;

    virtual std::string name() const = 0;  // "udp://1.1.1.1:53"
    virtual void drop_connections() {}     // those kept for later: the network has changed

    // Whether nobody else of the same group is to be asked.
    virtual bool is_exclusive() const { return false; }
};

using UpstreamGroup = std::vector<std::shared_ptr<Upstream>>;

// Whether a message answers this question. Their ids are for the caller to compare.
bool is_answer_to(const Message& query, const Message& answer);

// Sends the query over a stream and reads messages until one answers it. The query needs an id that
// nobody can guess if others may write to the stream.
Task<Result<Message>> exchange_over(Stream* stream, Message query);

}  // namespace torvale::dns
