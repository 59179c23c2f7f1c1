#include "tunnel/process_cache.h"

#include <chrono>

namespace torvale {
namespace {

constexpr auto kLifetime = std::chrono::milliseconds(200);
constexpr size_t kMostAnswers = 256;

}  // namespace

Task<std::shared_ptr<const ProcessInfo>> ProcessCache::find(
    Network network, SocketAddress source, std::optional<SocketAddress> counterpart) {
    while (!answers_.empty() && Clock::now() - answers_.front().at >= kLifetime)
        answers_.pop_front();
    for (const Answer& known : answers_)
        if (known.source == source && known.network == network && known.counterpart == counterpart)
            co_return known.process;
    auto process = co_await finder_->find(network, source, counterpart);
    answers_.push_back({network, source, counterpart, process, Clock::now()});
    if (answers_.size() > kMostAnswers) answers_.pop_front();
    co_return process;
}

}  // namespace torvale
