#include "group/group.h"

#include <algorithm>
#include <utility>

namespace torvale {

Group::Group(GroupConfig config, Settings settings)
    : config_(std::move(config)), settings_(std::move(settings)), choice_(make_choice(config_)) {
    for (const EntryPtr& member : settings_.members)
        if (!member->unsupported()) usable_.push_back(member);
}

Result<EntryPtr> Group::choose(const FlowKey* flow) {
    if (pinned_ && config_.kind == GroupConfig::Kind::Select) {
        const auto chosen = std::ranges::find(settings_.members, *pinned_, &Entry::name);
        if (chosen != settings_.members.end() && (*chosen)->unsupported())
            return fail(ErrorKind::Unsupported,
                        "the selected node " + *pinned_ + " is not supported by this core");
    }
    if (usable_.empty() && !settings_.members.empty())
        return fail(ErrorKind::Unsupported,
                    "every node of group " + config_.name + " is not supported by this core");
    if (usable_.empty()) return settings_.empty_fallback;
    return usable_[choice_->choose({.members = usable_,
                                    .url = settings_.url,
                                    .pinned = pinned_ ? &*pinned_ : nullptr,
                                    .flow = flow})];
}

bool Group::can_be_pinned() const {
    return config_.kind != GroupConfig::Kind::LoadBalance;
}

void Group::pin(std::optional<std::string> member) {
    pinned_ = std::move(member);
    choice_->forget();
}

std::string_view name_of(GroupConfig::Kind kind) {
    switch (kind) {
        case GroupConfig::Kind::Select:
            return "Selector";
        case GroupConfig::Kind::UrlTest:
            return "URLTest";
        case GroupConfig::Kind::Fallback:
            return "Fallback";
        case GroupConfig::Kind::LoadBalance:
            return "LoadBalance";
        case GroupConfig::Kind::Smart:
            return "Smart";
    }
    return "";
}

}  // namespace torvale
