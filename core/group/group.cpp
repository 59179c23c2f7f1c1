#include "group/group.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "group/smart_choice.h"
#include "group/type_names.h"
#include "log/log.h"
#include "outbound/health_check.h"
#include "providers/proxy_provider.h"
#include "regex/name_filter.h"

namespace torvale {
namespace {

using Kind = GroupConfig::Kind;

bool has_excluded_type(const GroupConfig& config, const Entry& member) {
    if (config.exclude_type.empty()) return false;
    for (const std::string_view type : Split(config.exclude_type, '|'))
        if (equal_ignoring_case(type, type_name_of(member))) return true;
    return false;
}

}  // namespace

Group::Group(GroupConfig config, Settings settings)
    : config_(std::move(config)),
      settings_(std::move(settings)),
      choice_(make_choice(config_)),
      smart_(config_.kind == Kind::Smart ? static_cast<SmartChoice*>(choice_.get()) : nullptr) {
    for (const auto& provider : settings_.providers) {
        sources_.push_back({provider, provider->list_matching(config_.filter_patterns), {}});
        if (!config_.exclude_patterns.empty())
            sources_.back().excluded = provider->list_matching(config_.exclude_patterns);
    }
    NameFilter excluded(config_.exclude_patterns);
    std::ranges::copy_if(settings_.named, std::back_inserter(excluded_),
                         [&](const EntryPtr& one) { return excluded.matches(one->name); });
}

uint64_t Group::content_version() const {
    uint64_t version = 0;
    for (const auto& provider : settings_.providers)
        version += provider->version();
    return version;
}

// The named members in order, then those of the providers, unless one has a place of its own.
void Group::collect_members() const {
    members_ = settings_.named;
    std::vector<EntryPtr> excluded = excluded_;
    for (const auto& [provider, wanted, unwanted] : sources_) {
        const auto& chosen = provider->matching(wanted);
        if (unwanted)
            std::ranges::copy(provider->matching(*unwanted), std::back_inserter(excluded));
        const auto place = std::ranges::find(config_.use_position, provider->config().name,
                                             [](const auto& one) { return one.first; });
        auto at = members_.end();
        if (place != config_.use_position.end() && place->second >= 0 &&
            size_t(place->second) < members_.size())
            at = members_.begin() + place->second;
        members_.insert(at, chosen.begin(), chosen.end());
    }
    std::ranges::sort(excluded);
    std::erase_if(members_, [&](const EntryPtr& one) {
        return std::ranges::binary_search(excluded, one) || has_excluded_type(config_, *one);
    });
    by_address_ = members_;
    std::ranges::sort(by_address_);
    usable_ = members_;
    std::erase_if(usable_, [](const EntryPtr& one) { return one->unsupported(); });
}

const std::vector<EntryPtr>& Group::members() const {
    const uint64_t version = content_version();
    if (collected_ != version) {
        collect_members();
        collected_ = version;
    }
    return members_;
}

bool Group::has(const EntryPtr& member) const {
    members();
    return std::ranges::binary_search(by_address_, member);
}

std::optional<Group::Refusal> Group::refusal() const {
    const auto& members = this->members();
    if (config_.is_refused || (usable_.empty() && !members.empty()))
        return Refusal{members.empty() ? "" : members.front()->name,
                       "every node of group " + config_.name + " is not supported by this core"};
    if (config_.kind != Kind::Select) return {};
    const std::string& wanted = pinned_ ? *pinned_ : config_.default_selected;
    if (wanted.empty()) return {};
    const auto found = std::ranges::find(members, wanted, &Entry::name);
    const bool is_unsupported = found != members.end() ? (*found)->unsupported() != nullptr
                                                       : settings_.set_aside->contains(wanted);
    if (!is_unsupported) return {};
    return Refusal{wanted, "the selected node " + wanted + " is not supported by this core"};
}

void Group::warn_of_missing_nodes() {
    if (std::exchange(is_told_empty_, true) || settings_.providers.empty()) return;
    const auto outbound = settings_.empty_fallback->outbound();
    log_warning(
        "[Group] {} has no nodes: until one of its subscriptions is loaded, its traffic {} {}",
        config_.name,
        outbound && outbound->is_direct(Network::Tcp) ? "goes out directly, by" : "takes",
        settings_.empty_fallback->name);
}

Result<EntryPtr> Group::choose(const FlowKey* flow) {
    if (auto refused = refusal()) return fail(ErrorKind::Unsupported, std::move(refused->message));
    if (usable_.empty()) {
        warn_of_missing_nodes();
        return settings_.empty_fallback;
    }
    is_told_empty_ = false;

    const bool settles = config_.kind == Kind::UrlTest || config_.kind == Kind::Fallback;
    const uint64_t health = *settings_.health_version;
    if (settles && settled_ && settled_->health == health && settled_->content == *collected_)
        return settled_->member;
    const EntryPtr member =
        is_choice_in_doubt() ? pinned_member() : usable_[choice_->choose(input(flow))];
    if (settles) settled_ = {health, *collected_, member};
    return member;
}

ChoiceInput Group::input(const FlowKey* flow) const {
    return {.members = usable_,
            .url = url(),
            .pinned = pinned_ ? &*pinned_ : nullptr,
            .flow = flow,
            .version = *settings_.health_version + *collected_};
}

SmartBook* Group::book() const {
    return smart_ ? &smart_->book() : nullptr;
}

std::vector<EntryPtr> Group::others_than(const std::vector<std::string>& tried) {
    members();
    std::vector<EntryPtr> others;
    if (!smart_ || (pinned_ && std::ranges::count(usable_, *pinned_, &Entry::name))) return others;
    for (const size_t place : smart_->order_after(input(nullptr), tried))
        others.push_back(usable_[place]);
    return others;
}

bool Group::can_be_pinned() const {
    return config_.kind != Kind::LoadBalance;
}

EntryPtr Group::pinned_member() const {
    if (!pinned_) return nullptr;
    const auto found = std::ranges::find(members(), *pinned_, &Entry::name);
    return found == members_.end() ? nullptr : *found;
}

void Group::pin(std::optional<std::string> member) {
    pinned_ = std::move(member);
    settled_.reset();
    choice_->forget();
}

EntryPtr Group::failed_choice() const {
    if (config_.kind != Kind::Fallback) return nullptr;
    const auto chosen = pinned_member();
    return chosen && !chosen->unsupported() && !chosen->health.is_alive(url()) ? chosen : nullptr;
}

bool Group::is_choice_in_doubt() const {
    const auto chosen = failed_choice();
    if (!chosen) return false;
    const auto since = *chosen->health.failing_since(url());
    return std::ranges::none_of(usable_, [&](const EntryPtr& one) {
        return one != chosen && one->health.has_answered_since(since);
    });
}

EntryPtr Group::first_alive() const {
    const auto found = std::ranges::find_if(
        usable_, [&](const EntryPtr& one) { return one->health.is_alive(url()); });
    return found == usable_.end() ? nullptr : *found;
}

void Group::give_up_choice() {
    pin({});
    if (settings_.choice_lost) settings_.choice_lost();
}

void Group::used() {
    if (settings_.check) settings_.check->used();
    for (const auto& provider : settings_.providers)
        provider->check->used();
    if (smart_ && is_sweep_due()) {
        last_sweep_ = {*collected_, Clock::now()};
        settings_.sweep->run_now();
    }
}

// New members need a first delay, and when none has one, only a test tells who is back.
bool Group::is_sweep_due() {
    constexpr std::chrono::minutes kPause(1);
    members();
    if (usable_.empty()) return false;
    const auto measured = smart_->measured(input(nullptr));
    if (measured == SmartChoice::Measured::All) return false;
    if (!last_sweep_ || last_sweep_->content != *collected_) return true;
    return measured == SmartChoice::Measured::None && Clock::now() - last_sweep_->start >= kPause;
}

void Group::dial_failed() {
    const auto now = Clock::now();
    const std::chrono::milliseconds window(config_.timeout ? config_.timeout : 5000);
    if (failures_ && now - first_failure_ > window) failures_ = 0;
    if (!failures_) first_failure_ = now;
    if (++failures_ < (config_.max_failed_times ? config_.max_failed_times : 5)) return;
    failures_ = 0;
    test_now();
}

void Group::test_now() {
    if (settings_.check) settings_.check->run_now();
    for (const auto& provider : settings_.providers)
        provider->check->run_now();
}

}  // namespace torvale
