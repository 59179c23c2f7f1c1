#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/clock.h"
#include "group/choice.h"
#include "group/config.h"
#include "outbound/entry.h"
#include "outbound/probe.h"

namespace torvale {

class HealthCheck;
class ProxyProvider;
class SmartBook;
class SmartChoice;

// A group of the profile at work: its members, and what somebody has chosen by hand.
class Group {
  public:
    struct Settings {
        Probe probe;  // which decides about members, at the group's own address or the default
        EntryPtr empty_fallback;
        std::vector<EntryPtr> named;                             // members that the profile names
        std::shared_ptr<const std::set<std::string>> set_aside;  // its nodes that can't be built
        std::vector<std::shared_ptr<ProxyProvider>> providers;
        std::shared_ptr<HealthCheck> check;              // of the named ones; null: none to test
        std::shared_ptr<const uint64_t> health_version;  // rises with every test of anything
        std::shared_ptr<HealthCheck> sweep;              // of all members; smart groups have it
        std::function<void()> choice_lost;  // the group gave up the chosen member; may be empty
    };

    Group(GroupConfig config, Settings settings);

    const GroupConfig& config() const { return config_; }
    const Probe& probe() const { return settings_.probe; }
    const std::string& url() const { return settings_.probe.url; }
    const EntryPtr& empty_fallback() const { return settings_.empty_fallback; }
    const std::vector<EntryPtr>& members() const;
    bool has(const EntryPtr& member) const;
    uint64_t content_version() const;  // another one means other members

    // The member that a connection takes now; without members the empty fallback. Fails when there
    // is a refusal.
    Result<EntryPtr> choose(const FlowKey* flow);

    // Why nothing goes through the group, if so: a node that this core can't build is the chosen
    // one, or there are no others.
    struct Refusal {
        std::string node;
        std::string message;
    };
    std::optional<Refusal> refusal() const;

    // Of a smart group: its book, and whom to try after these, the most promising first. A member
    // that somebody has chosen is never passed over.
    SmartBook* book() const;
    std::vector<EntryPtr> others_than(const std::vector<std::string>& tried);
    const std::shared_ptr<HealthCheck>& sweep() const { return settings_.sweep; }

    bool can_be_pinned() const;  // chosen by hand at all
    const std::optional<std::string>& pinned() const { return pinned_; }
    EntryPtr pinned_member() const;  // null: nobody has chosen, or there is none of that name
    void pin(std::optional<std::string> member);

    // Of one that takes its members in order: the chosen member, as long as it has failed.
    EntryPtr failed_choice() const;

    // Without a network, all fail. So it stays the one that the group uses until another one has
    // answered since it began to fail, and the chosen one until it has failed after that, too.
    bool is_choice_in_doubt() const;
    EntryPtr first_alive() const;  // null: none is
    void give_up_choice();

    // What dials through it show. After several failures its members are tested at once.
    void used();
    void dial_failed();
    void dial_succeeded() { failures_ = 0; }
    void test_now();

  private:
    ChoiceInput input(const FlowKey* flow) const;
    void collect_members() const;
    void warn_of_missing_nodes();
    bool is_sweep_due();

    const GroupConfig config_;
    const Settings settings_;

    struct Source {
        std::shared_ptr<ProxyProvider> provider;
        size_t wanted;                   // its list of them
        std::optional<size_t> excluded;  // absent: none
    };
    std::vector<Source> sources_;
    std::vector<EntryPtr> excluded_;  // of the named members
    mutable std::vector<EntryPtr> members_;
    mutable std::vector<EntryPtr> usable_;
    mutable std::vector<EntryPtr> by_address_;   // the members, to find one
    mutable std::optional<uint64_t> collected_;  // from which content of the providers
    std::unique_ptr<Choice> choice_;
    SmartChoice* const smart_;  // the same, or null
    std::optional<std::string> pinned_;

    // Choices that only health and people decide stay for as long as neither changes.
    struct Settled {
        uint64_t health;
        uint64_t content;
        EntryPtr member;
    };
    std::optional<Settled> settled_;
    struct Sweep {
        uint64_t content;
        Clock::time_point start;
    };
    std::optional<Sweep> last_sweep_;
    bool is_told_empty_ = false;
    uint32_t failures_ = 0;
    Clock::time_point first_failure_;
};

}  // namespace torvale
