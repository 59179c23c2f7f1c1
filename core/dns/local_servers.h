#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "async/sync.h"
#include "base/address.h"
#include "base/clock.h"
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
        ResolvePurpose purpose;
        Clock::time_point begun = Clock::now();
        std::unordered_set<std::string> names = {};  // for which a server may have to ask
        std::optional<uint32_t> seconds_to_live;     // of the answer, once it has passed by
    };

    // The core waits for as long as the result lives.
    std::shared_ptr<Wait> begin(const Question& question, ResolvePurpose purpose);

    // Whether such a server may ask this for the core's sake: the name itself, those above it,
    // which hold the keys for its signature, and those to which answers have led on the way.
    // Programs have the core wait, too, where it asks such a server for them.
    bool waits_for(const Message& query, bool for_programs = true) const;
    Task<> until_it_waits_for(const Message* query);

    // Notes where the records lead: from a zone to its servers, and from an alias to its name.
    void follow(const Message& answer);

    // What a server was asked for that follows aliases itself and now asks for this name.
    std::string alias_of(const std::string& name);

    // Servers aren't to remember what programs mustn't get from them. The core learns the time to
    // live in another way.
    void pass_by(const Question& question, Message& answer);

    // Where such questions were going when they were caught: those of a server here, and those of
    // programs that ask somebody else.
    void note_way(const Question& question, const SocketAddress& server);
    std::vector<SocketAddress> ways_of(const Question& question);  // the latest

  private:
    static constexpr size_t kKnownNames = 4096;

    void add_name(Wait& wait, std::string_view name);

    std::list<std::weak_ptr<Wait>> waits_;
    WaitList changed_;
    Cache<std::string, std::vector<SocketAddress>> ways_{kKnownNames};
    Cache<std::string, std::vector<std::string>> next_{kKnownNames};  // where names lead
    Cache<std::string, std::string> aliases_{kKnownNames};            // by what they stand for
};

// How the names that programs want get to another server: by the rules, but for one on the link,
// which no node reaches.
UpstreamDialer::Way way_for_programs(const IpAddress& server);

// The same server, with all of this where its address is one of this machine.
std::shared_ptr<Upstream> with_local_server(std::shared_ptr<Upstream> server,
                                            const IpAddress& address,
                                            std::shared_ptr<const DialEnvironment> environment);

}  // namespace torvale::dns
