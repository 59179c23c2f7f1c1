#include "tunnel/process_cache.h"

#include <algorithm>
#include <chrono>

namespace torvale {
namespace {

constexpr auto kLifetime = std::chrono::milliseconds(200);
constexpr size_t kMostAnswers = 256;

}  // namespace

Task<std::shared_ptr<const ProcessInfo>> ProcessCache::find(
    Network network, SocketAddress source, std::optional<SocketAddress> counterpart) {
    std::erase_if(answers_,
                  [](const Answer& known) { return Clock::now() - known.at >= kLifetime; });
    const auto known = std::ranges::find_if(answers_, [&](const Answer& one) {
        return one.source == source && one.network == network && one.counterpart == counterpart;
    });
    if (known != answers_.end()) {
        std::rotate(known, known + 1, answers_.end());
        co_return answers_.back().process;
    }
    auto process = co_await finder_->find(network, source, counterpart);
    answers_.push_back({network, source, counterpart, process, Clock::now()});
    if (answers_.size() > kMostAnswers) answers_.pop_front();
    co_return process;
}

}  // namespace torvale
