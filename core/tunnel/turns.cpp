#include "tunnel/turns.h"

#include <algorithm>

#include "async/loop.h"

namespace torvale {
namespace {

// With more, each round takes longer, and a connection needs some twenty until it stands.
constexpr size_t kMostInRound = 8;

// So many have begun within some 20 ms.
constexpr size_t kCrowd = 128;

// Counts a coroutine for as long as it is there.
struct Counted {
    size_t& count;
    explicit Counted(size_t& c) : count(c) { ++count; }
    ~Counted() { --count; }
};

}  // namespace

Task<bool> Turns::is_free() {
    if (is_calling_ || begun_ >= kMostInRound) co_return false;
    const Counted begun(begun_);
    co_await Yield{};
    co_return true;
}

Task<> Turns::wait_for(std::string program) {
    auto line = std::ranges::find(lines_, program, &Line::program);
    if (line == lines_.end())
        line = lines_.insert(line, {std::move(program), std::make_shared<WaitList>()});
    const auto waiting = line->waiting;  // outlives those who wait
    if (!std::exchange(is_calling_, true))
        scope_.spawn_until_cancelled(call_out(shared_from_this()));
    const Counted counted(waiting_);
    if (waiting_ >= kCrowd) is_crowded_ = true;
    co_await waiting->wait();
}

Task<> Turns::call_out(std::shared_ptr<Turns> turns) {
    auto& lines = turns->lines_;
    for (size_t called = 1; !lines.empty(); ++called) {
        Line line = std::move(lines.front());
        lines.pop_front();
        line.waiting->wake_one();
        if (!line.waiting->is_empty()) lines.push_back(std::move(line));
        if (called % kMostInRound == 0) co_await Yield{};
    }
    turns->is_calling_ = turns->is_crowded_ = false;
}

}  // namespace torvale
