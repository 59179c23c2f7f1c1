#include "engine/selections.h"

#include <optional>
#include <utility>

#include "async/runtime.h"
#include "group/profile_outbounds.h"
#include "log/log.h"

namespace torvale {

Task<> Selections::remember(bool on) {
    is_on_ = on;
    if (!on || file_) co_return;
    auto file =
        co_await run_blocking([home = home_] { return StringMap::load(home, "selected.bin"); });
    if (file)
        file_ = std::move(*file);
    else
        log_warning("opening the selection store: {}", file.error().text());
}

void Selections::restore(ProfileOutbounds& proxies,
                         const std::map<std::string, std::string>& wanted) const {
    const auto restore_all = [&](const StringMap::Entries& choices) {
        for (const auto& [group, member] : choices)
            if (!member.empty()) proxies.restore(group, member);
    };
    if (file_ && is_on_) restore_all(file_->entries());
    restore_all(wanted);
}

Task<> Selections::set(std::string group, std::string member) {
    if (!file_ || !is_on_) co_return;
    const bool is_cleared = member.empty();
    file_->set(group, is_cleared ? std::nullopt : std::optional(std::move(member)));
    co_await save();
}

Task<> Selections::save() {
    if (!file_) co_return;
    if (const auto saved = co_await file_->save(); !saved)
        log_warning("saving group selections: {}", saved.error().text());
}

}  // namespace torvale
