#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "async/sync.h"
#include "base/clock.h"
#include "base/error.h"
#include "realm/events.h"
#include "realm/messages.h"

namespace torvale::realm {

// The servers that are registered with the service, and the clients that wait to meet them. It
// reads no clock and belongs to one loop. Every error is a `Refusal`.
class Directory {
  public:
    using Time = Clock::time_point;
    using Texts = std::vector<std::string>;
    using Events = Channel<Event>;

    // A client's wait for a server. Dropping it ends the wait.
    struct Wait {
        std::optional<Texts> answer;  // the server's addresses of the moment
        bool is_over = false;         // the server has left
        WaitList changed;
    };
    struct Attempt {
        Texts registered;  // the server's addresses, for when it doesn't answer
        std::shared_ptr<Wait> wait;
    };

    struct Limits {
        uint64_t realms = 0;  // 0: none, as with the next one
        uint64_t realms_of_ip = 0;
    };

    explicit Directory(Limits limits) : limits_(limits) {}

    // Gives the session, which proves from then on who the server is.
    Result<std::string> enter(std::string realm, Texts addresses, std::string ip, Time now);

    Result<> check(const std::string& realm, std::string_view session, Time now);
    Result<> renew(const std::string& realm, std::string_view session,
                   std::optional<Texts> addresses, Time now);
    Result<> leave(const std::string& realm, std::string_view session, Time now);
    void drop_expired(Time now);
    void clear() { entries_.clear(); }
    bool is_empty() const { return entries_.empty(); }

    // What the server has to hear. Whoever asks last gets all that comes from now on, and what
    // nobody has heard yet.
    Result<std::shared_ptr<Events>> events(const std::string& realm, std::string_view session,
                                           Time now);

    Result<Attempt> call(const std::string& realm, Meeting client, Time now);
    Result<> answer(const std::string& realm, std::string_view session, const std::string& nonce,
                    Texts addresses);

  private:
    struct Entry {
        ~Entry();

        std::string session;
        Texts addresses;
        std::string ip;
        Time expires;
        std::shared_ptr<Events> events = new_events();
        std::map<std::string, std::weak_ptr<Wait>> waits;  // by nonce
    };

    static std::shared_ptr<Events> new_events();
    Entry* find(const std::string& realm, std::string_view session);
    Result<Entry*> find_valid(const std::string& realm, std::string_view session, Time now);

    const Limits limits_;
    std::map<std::string, std::unique_ptr<Entry>> entries_;
};

}  // namespace torvale::realm
