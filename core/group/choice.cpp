/*
 * Picks one member of a group, as a place in the list that the caller hands in. make_choice()
 * turns the configured kind and strategy into an object, whose choose() goes by a pinned name, the
 * members' health or the flow, depending on the class. Some classes remember things between calls
 * without a lock, so calls on one object mustn't overlap. The list may change between calls, so
 * what is remembered is checked against the current one.
 */
#include "group/choice.h"

#include <libpsl.h>

#include <algorithm>
#include <chrono>
#include <list>
#include <unordered_map>
#include <utility>

#include "base/clock.h"
#include "group/smart_choice.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

size_t find(std::span<const EntryPtr> members, const std::string* name) {
    // No name and an unknown name both give members.size(), which callers must test before they
    // index.
    if (!name || name->empty()) return members.size();
    return size_t(std::ranges::find(members, *name, &Entry::name) - members.begin());
}

// The first one that works; the very first when none does.
size_t first_alive(const ChoiceInput& input) {
    for (size_t i = 0; i < input.members.size(); ++i)
        if (input.members[i]->health.is_alive(input.url)) return i;
    return 0;
}

// Takes the pinned member, or the configured one when none is pinned, whether it works or not. A
// name that isn't in the list gives the first member; an unknown pin doesn't fall back to the
// default.
class ByHand final : public Choice {
  public:
    explicit ByHand(std::string first) : default_(std::move(first)) {}

    size_t choose(const ChoiceInput& input) override {
        const std::string* wanted = input.pinned ? input.pinned : &default_;
        const size_t place = find(input.members, wanted);
        return place < input.members.size() ? place : 0;
    }

  private:
    const std::string default_;
};

// The pin counts only while its member works. Nothing is remembered, so an earlier member is
// chosen again as soon as it recovers.
class InOrder final : public Choice {
  public:
    size_t choose(const ChoiceInput& input) override {
        const size_t place = find(input.members, input.pinned);
        if (place < input.members.size() && input.members[place]->health.is_alive(input.url))
            return place;
        return first_alive(input);
    }
};

// Stays with a member until another one is faster by more than the tolerance.
class ByDelay final : public Choice {
  public:
    explicit ByDelay(uint32_t tolerance) : tolerance_(tolerance) {}

    size_t choose(const ChoiceInput& input) override {
        const auto& members = input.members;
        const auto delay = [&](size_t i) { return members[i]->health.last_delay(input.url); };
        const auto is_alive = [&](size_t i) { return members[i]->health.is_alive(input.url); };

        const size_t pinned = find(members, input.pinned);
        if (pinned < members.size() && is_alive(pinned)) {
            // Remembered so that once the pin is gone the choice stays here, within the tolerance.
            current_ = members[pinned];
            return pinned;
        }
        size_t best = 0;
        for (size_t i = 1; i < members.size(); ++i)
            if (is_alive(i) && delay(i) < delay(best)) best = i;
        const auto current = current_.lock();
        const size_t now = size_t(std::ranges::find(members, current) - members.begin());
        // With a tolerance of 50 and a best delay of 100, the current member stays at 150 and
        // loses its place at 151.
        if (current && now < members.size() && is_alive(now) &&
            tolerance_ + delay(best) >= delay(now))
            return now;
        current_ = members[best];
        return best;
    }
    void forget() override { current_.reset(); }

  private:
    const uint32_t tolerance_;
    // Weak and compared by identity: it neither keeps a removed member alive nor passes to a new
    // entry of the same name.
    std::weak_ptr<Entry> current_;
};

uint64_t hash_of(std::string_view text) {
    uint64_t hash = 0xcbf29ce484222325;
    // The cast matters where char is signed: bytes from 0x80 on would otherwise set all the high
    // bits.
    for (const char c : text)
        hash = (hash ^ uint8_t(c)) * 0x100000001b3;
    hash ^= hash >> 33;
    hash *= 0xff51afd7ed558ccd;
    return hash ^ (hash >> 33);
}

// Equal keys get the same member as long as the list and its health stay as they are. Without a
// flow the key is that of an empty text, so the answer is steady too. The list mustn't be empty,
// since place 0 would be read even then.
class ByHash final : public Choice {
  public:
    explicit ByHash(bool by_user) : by_user_(by_user) {}

    size_t choose(const ChoiceInput& input) override {
        uint64_t key = hash_of("");
        if (input.flow)
            key = hash_of(by_user_ && !input.flow->user.empty() ? std::string(input.flow->user)
                                                                : destination_key(*input.flow));
        for (uint64_t tries = 0; tries < 5; ++tries) {
            const size_t place = consistent_place(key + tries, input.members.size());
            if (input.members[place]->health.is_alive(input.url)) return place;
        }
        return first_alive(input);
    }

  private:
    const bool by_user_;
};

class InTurn final : public Choice {
  public:
    size_t choose(const ChoiceInput& input) override {
        const size_t count = input.members.size();
        for (size_t i = 0; i < count; ++i) {
            const size_t place = (next_ + i) % count;
            if (!input.members[place]->health.is_alive(input.url)) continue;
            // Asking without a flow doesn't use up a turn. Of three members with next_ at 2 and
            // that one dead, place 0 is returned and next_ becomes 1.
            if (input.flow) next_ = (place + 1) % count;
            return place;
        }
        return 0;
    }

  private:
    size_t next_ = 0;
};

// Keeps a client's connections to one service on one member, for ten minutes at a time.
class Sticky final : public Choice {
  public:
    explicit Sticky(bool by_user) : by_user_(by_user) {}

    size_t choose(const ChoiceInput& input) override {
        if (!input.flow) return first_alive(input);
        const FlowKey& flow = *input.flow;
        const uint64_t key =
            hash_of(by_user_ && !flow.user.empty() ? std::string(flow.user)
                                                   : flow.source_ip.text() + destination_key(flow));
        const auto now = Clock::now();
        const auto draw = [&] {
            // The counter makes draws differ within one tick of the clock.
            const auto time = uint64_t(Clock::wall().time_since_epoch().count()) + draws_++;
            return consistent_place(time + key, input.members.size());
        };
        std::optional<Kept> known;
        // A copy, because keep() erases the list node.
        if (const auto found = places_.find(key); found != places_.end()) known = *found->second;
        // Measured from when the member was drawn, not last used, so even a busy client is drawn
        // anew after ten minutes.
        if (known && now - known->since >= 600s) known.reset();
        size_t place = known ? known->place : draw();
        // The kept place is tried first, then up to three new draws. The size check covers a list
        // that has shrunk.
        for (int tries = 0; tries < 4; ++tries, place = draw())
            if (place < input.members.size() && input.members[place]->health.is_alive(input.url))
                return keep({key, place, known && known->place == place ? known->since : now});
        return keep({key, 0, now});
    }

  private:
    struct Kept {
        uint64_t key;
        size_t place;
        Clock::time_point since;
    };

    size_t keep(Kept one) {
        constexpr size_t kMost = 1000;
        if (const auto known = places_.find(one.key); known != places_.end()) {
            by_use_.erase(known->second);
            places_.erase(known);
        } else if (places_.size() == kMost) {
            places_.erase(by_use_.front().key);
            by_use_.pop_front();
        }
        by_use_.push_back(one);
        // List iterators stay valid while other nodes come and go, so the map can hold them.
        places_[one.key] = std::prev(by_use_.end());
        return one.place;
    }

    const bool by_user_;
    uint64_t draws_ = 0;
    std::list<Kept> by_use_;  // the longest unused first
    std::unordered_map<uint64_t, std::list<Kept>::iterator> places_;
};

}  // namespace

std::string destination_key(const FlowKey& flow) {
    const std::string host(flow.host);
    const std::string address = flow.destination_ip ? flow.destination_ip->text() : "";
    if (host.empty() || IpAddress::parse(host)) return host.empty() ? address : host;
    // Brings the hosts of one site together: a.example.com and b.example.com both give
    // example.com. A public suffix by itself has no such domain and falls back to the address.
    const char* domain = psl_registrable_domain(psl_builtin(), host.c_str());
    return domain ? domain : address;
}

size_t consistent_place(uint64_t key, size_t count) {
    int64_t place = 0;
    int64_t next = 0;
    // Each key has its own rising series of places, and the count only tells where to stop. In a
    // series of 0, 2, 7, a count of 5 gives 2 and a count of 8 gives 7, so a longer list moves a
    // key only to an added place. The factor is at least 1, so next grows and the loop ends.
    while (next < int64_t(count)) {
        place = next;
        key = key * 2862933555777941757 + 1;
        next = int64_t(double(place + 1) * (2147483648.0 / double((key >> 33) + 1)));
    }
    return size_t(place);
}

std::unique_ptr<Choice> make_choice(const GroupConfig& config) {
    const bool by_user = config.hash_key == "in-user";
    switch (config.kind) {
        case GroupConfig::Kind::Select:
            return std::make_unique<ByHand>(config.default_selected);
        case GroupConfig::Kind::UrlTest:
            return std::make_unique<ByDelay>(config.tolerance);
        case GroupConfig::Kind::Smart:
            return std::make_unique<SmartChoice>(config);
        case GroupConfig::Kind::Fallback:
            return std::make_unique<InOrder>();
        case GroupConfig::Kind::LoadBalance:
            break;
    }
    switch (config.strategy) {
        case GroupConfig::Strategy::ConsistentHashing:
            return std::make_unique<ByHash>(by_user);
        case GroupConfig::Strategy::RoundRobin:
            return std::make_unique<InTurn>();
        case GroupConfig::Strategy::StickySessions:
            return std::make_unique<Sticky>(by_user);
    }
    return nullptr;
}

}  // namespace torvale
