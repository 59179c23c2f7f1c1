#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/sync.h"
#include "base/address.h"
#include "dns/cache.h"
#include "dns/upstream.h"
#include "dns/upstream_dialer.h"

namespace torvale::dns {

// DNS servers on this very machine ask others in turn, and a network device brings the core what
// they ask. While the core waits for such a server, that has to get to where it was sent. One
// object lives as long as the engine.
class LocalServers {
  public:
    struct Wait {
        Question question;
        std::optional<uint32_t> seconds_to_live;  // of the answer, once it has passed by
    };

    // The core waits for as long as the result lives.
    std::shared_ptr<Wait> begin(const Question& question);

    // Whether such a server may ask this for the core's sake: the name itself, or one above it,
    // which holds the keys for its signature. Whoever wants no recursion is a server.
    bool waits_for(const Message& query) const;
    Task<> until_it_waits_for(const Message* query);

    // Servers aren't to remember what programs mustn't get from them. The core learns the time to
    // live in another way.
    void pass_by(const Question& question, Message& answer);

    // Where such questions were going when they were caught: those of a server here, and those of
    // programs that ask somebody else.
    void note_way(const Question& question, const SocketAddress& server);
    std::vector<SocketAddress> ways_of(const Question& question);  // the latest

  private:
    static constexpr size_t kKnownWays = 4096;

    std::list<std::weak_ptr<Wait>> waits_;
    WaitList begun_;
    Cache<std::string, std::vector<SocketAddress>> ways_{kKnownWays};
};

// The same server, with all of this where its address is one of this machine.
std::shared_ptr<Upstream> with_local_server(std::shared_ptr<Upstream> server,
                                            const IpAddress& address,
                                            std::shared_ptr<const DialEnvironment> environment);

// Asks the server to which a caught question was going, past the device.
Task<Result<Message>> ask_directly(std::shared_ptr<const DialEnvironment> environment,
                                   SocketAddress server, Message query, Asker asker);

}  // namespace torvale::dns
