#include "proxy/vless/tickets.h"

namespace torvale {
namespace {

constexpr size_t kMost = 16'384;  // tickets, and uses of all of them

}  // namespace

void Tickets::drop_oldest() {
    const auto oldest = entries_.find(in_order_.front());
    uses_ -= oldest->second.uses.size();
    entries_.erase(oldest);
    in_order_.pop_front();
}

// All live equally long, so the oldest goes first.
void Tickets::drop_expired() {
    while (!in_order_.empty() && entries_.at(in_order_.front()).expires <= Clock::now())
        drop_oldest();
}

void Tickets::add(const Number& number, const Secret<64>& secret, Clock::duration lifetime) {
    drop_expired();
    if (entries_.size() == kMost) drop_oldest();
    if (entries_.emplace(number, Entry{secret, Clock::now() + lifetime, {}}).second)
        in_order_.push_back(number);
}

std::variant<Secret<64>, Tickets::Refusal> Tickets::take(const Number& number,
                                                         const Secret<32>& use) {
    drop_expired();
    while (uses_ >= kMost)
        drop_oldest();
    const auto found = entries_.find(number);
    if (found == entries_.end()) return Refusal::Unknown;
    if (!found->second.uses.insert(use).second) return Refusal::Repeated;
    ++uses_;
    return found->second.secret;
}

}  // namespace torvale
