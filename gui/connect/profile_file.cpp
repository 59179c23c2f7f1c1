#include "connect/profile_file.h"

#include <atomic>
#include <cstdint>
#include <mutex>
#include <utility>

#include "async/runtime.h"
#include "base/bytes.h"

namespace torvale {
namespace {

constexpr const char* kFile = "config.yaml";

}  // namespace

struct ProfileFile::State {
    explicit State(std::shared_ptr<const Home> h) : home(std::move(h)) {}

    const std::shared_ptr<const Home> home;
    std::mutex changing;
    std::atomic<uint64_t> newest = 0;
};

ProfileFile::ProfileFile(std::shared_ptr<const Home> home)
    : state_(std::make_shared<State>(std::move(home))) {}

// For the blocking pool. Without a text there is no file.
auto ProfileFile::change(std::optional<std::string> text) const {
    return [state = state_, number = ++state_->newest, text = std::move(text)]() -> Result<> {
        const std::lock_guard lock(state->changing);
        if (number != state->newest) return {};
        if (!text) return state->home->remove_file(kFile);
        TRY(state->home->save(kFile, as_bytes(*text)));
        return {};
    };
}

Task<Result<>> ProfileFile::save(std::string text) const {
    return run_blocking(change(std::move(text)));
}

void ProfileFile::remove() const {
    Loop::here().runtime().blocking_pool().post(
        [remove = change(std::nullopt)] { (void)remove(); });
}

}  // namespace torvale
