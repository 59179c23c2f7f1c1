#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "async/sync.h"
#include "async/task.h"
#include "rpc/api.h"
#include "rpc/outbox.h"

namespace torvale::rpc {

// How many events a client still takes from one subscription.
class Credit {
  public:
    explicit Credit(uint64_t units) : units_(units) {}

    Task<> spend();  // waits for a unit
    void give_back() { add(1); }
    void add(uint64_t units);

  private:
    uint64_t units_;
    WaitList added_;
};

// The live subscriptions of one connection, by the numbers that the client knows them by.
class Subscriptions {
  public:
    // Listed while it lives.
    class Entry {
      public:
        Entry(Subscriptions& all, uint64_t credit);
        Entry(const Entry&) = delete;
        ~Entry() { all_.entries_.erase(number); }

        const uint64_t number;
        Credit credit;
        uint64_t sent = 0;
        WaitList has_lost;  // an event

      private:
        Subscriptions& all_;
    };

    void add_credit(uint64_t number, uint64_t units);
    void lost_event(uint64_t number);

  private:
    uint64_t last_ = 0;
    std::map<uint64_t, Entry*> entries_;
};

// Sends what a subscription gives, in batches, each for one unit of credit, until its end.
Task<> pump(Subscriptions::Entry* entry, std::optional<ipc::StreamClass> what,
            Subscription* subscription, std::shared_ptr<Outbox> outbox);

}  // namespace torvale::rpc
