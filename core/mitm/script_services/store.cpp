#include "mitm/script_services/store.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "async/runtime.h"
#include "log/log.h"

namespace torvale::mitm {
namespace {

using namespace std::chrono_literals;

constexpr uint64_t kMost = 8 << 20;

}  // namespace

Task<> ScriptStore::open() {
    if (!map_) (void)co_await opening_.join([this] { return load(); });
}

Task<bool> ScriptStore::load() {
    auto map = co_await run_blocking(
        [home = home_] { return StringMap::load(home, "mitm/store.json", kMost); });
    if (map)
        map_ = std::move(*map);
    else
        log_warning("[MITM] opening the script store: {}", map.error().text());
    co_return map.has_value();
}

// What can't be read now may be readable when the next script asks.
bool ScriptStore::is_open() {
    if (!map_ && !opening_.is_running())
        scope_.spawn_until_cancelled(holding(shared_from_this(), open()));
    return map_ != nullptr;
}

std::optional<std::string> ScriptStore::read(const std::string& key) {
    if (!is_open()) return {};
    const std::string* value = map_->get(key);
    return value ? std::optional(*value) : std::nullopt;
}

bool ScriptStore::write(const std::string& key, std::optional<std::string> value) {
    if (!is_open()) return false;
    if (!map_->set(key, std::move(value))) {
        log_warning("[MITM] the script store is full at {} MB", kMost >> 20);
        return false;
    }
    if (!saves_ && map_->has_changed())
        saves_ = scope_.spawn_until_cancelled(keep_saved(shared_from_this()));
    return true;
}

Task<bool> ScriptStore::save() {
    const auto saved = co_await map_->save();
    if (!saved) log_warning("[MITM] saving the script store: {}", saved.error().text());
    co_return saved.has_value();
}

// Until all changes are on disk: several at once, as they come, and later and later while it fails.
Task<> ScriptStore::keep_saved(std::shared_ptr<ScriptStore> self) {
    constexpr Clock::duration kSoon = 10ms;
    constexpr Clock::duration kLatest = 1min;
    Clock::duration pause = kSoon;
    while (self->map_->has_changed()) {
        co_await sleep(pause);
        pause = co_await self->save() ? kSoon : std::clamp<Clock::duration>(pause * 4, 1s, kLatest);
    }
    self->saves_ = false;
}

Task<> ScriptStore::close() {
    if (map_) (void)co_await save();
}

}  // namespace torvale::mitm
