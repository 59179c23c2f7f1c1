#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "outbound/entry.h"
#include "outbound/node_supplies.h"
#include "providers/provider.h"
#include "providers/provider_content.h"

namespace torvale {

class HealthCheck;

// A source of nodes that stays up to date: a subscription, a file or a list in the profile. Lives
// on the main loop.
class ProxyProvider final : public Provider {
  public:
    ProxyProvider(StoredProvider stored, Services services, NodeSupplies supplies);

    const ProxyProviderConfig& config() const { return *config_; }
    const std::vector<EntryPtr>& entries() const { return entries_.all; }
    EntryPtr find(std::string_view name) const;    // null: there is none
    uint64_t version() const { return version_; }  // rises when the entries change
    const std::optional<SubscriptionInfo>& subscription() const { return subscription_; }

    // Keeps a list of the entries whose names match any of the patterns, or of all where there is
    // no pattern; gives its number. Trying thousands of names takes long, so it is done while new
    // entries are made, not on the main loop. Call it before the provider starts.
    size_t list_matching(std::vector<Pattern> patterns);
    const std::vector<EntryPtr>& matching(size_t list) const { return entries_.matching[list]; }

    // A node as the file has it, with the provider's settings. `NotFound` when that isn't the file
    // any more that the nodes come from.
    Task<Result<YamlMapping>> definition(std::string node) const;

    std::shared_ptr<HealthCheck> check;  // never null once the outbounds are built

  private:
    Task<Result<Install>> prepare(Reader read) override;
    Task<> take_headers(HeaderList headers) override;
    Task<> keep_subscription(std::string text);
    using Patterns = std::vector<std::vector<Pattern>>;
    struct Entries {
        std::vector<EntryPtr> all;
        std::vector<std::vector<EntryPtr>> matching;  // by the number of the list
        uint64_t size = 0;                            // as the budget counts

        Result<> add_list(const std::vector<Pattern>& patterns);
    };
    static Result<Entries> make(const std::vector<NodeEntry>& nodes,
                                const ProxyProviderConfig& config, const NodeSupplies& supplies,
                                const Patterns& patterns);
    void install(Entries entries);

    const std::shared_ptr<const ProxyProviderConfig> config_;
    const NodeSupplies supplies_;
    const std::shared_ptr<NodeBudget> budget_;
    Patterns patterns_;  // of each list
    Entries entries_;
    std::unordered_map<std::string_view, EntryPtr> by_name_;
    std::optional<SubscriptionInfo> subscription_;
    uint64_t version_ = 0;
};

}  // namespace torvale
