/*
 * Polls a set of files: each look gathers their facts through run_blocking, next compares them
 * with the known ones, and a change is reported once two looks in a row agree.
 */
#include "platform/file_watch.h"

#include <utility>

#include "async/runtime.h"

namespace torvale {

using namespace std::chrono_literals;

// known_ has to stay declared behind home_ and files_, which it is made from.
FileWatch::FileWatch(std::shared_ptr<const Home> home, std::vector<HomePath> files)
    : home_(std::move(home)), files_(std::move(files)), known_(look(*home_, files_)) {}

FileWatch::Facts FileWatch::look(const Home& home, const std::vector<HomePath>& files) {
    Facts facts;
    for (const HomePath& file : files) {
        const auto found = home.inspect(file);
        facts.push_back(found ? std::optional(*found) : std::nullopt);
    }
    return facts;
}

Task<FileWatch::Facts> FileWatch::look_again() const {
    return run_blocking([home = home_, files = files_] { return look(*home, files); });
}

Task<> FileWatch::next() {
    for (;;) {
        co_await sleep(2s);
        Facts now = co_await look_again();
        bool has_changed = false;
        // A missing file is passed over and keeps its known facts, so if it comes back just as it
        // was, that alone is no change.
        for (size_t i = 0; i < now.size(); ++i)
            has_changed |= now[i] && now[i] != known_[i];
        if (!has_changed) continue;
        for (Facts before; before != now;) {
            before = std::exchange(now, {});
            co_await sleep(100ms);
            now = co_await look_again();
        }
        known_ = std::move(now);
        co_return;
    }
}

}  // namespace torvale
