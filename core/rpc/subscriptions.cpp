#include "rpc/subscriptions.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <utility>
#include <vector>

namespace torvale::rpc {
namespace {

constexpr uint64_t kMostCredit = (uint64_t{1} << 61) - 1;
constexpr uint32_t kBatchWindow = 16;  // ms
constexpr uint32_t kBatchBytes = 51'200;

// The longest that items may get together, with a comma each, for the event to fit a frame.
size_t room_for_items(uint64_t number) {
    constexpr uint64_t kLongest = std::numeric_limits<uint64_t>::max();
    const ipc::EventNotification widest{
        {.sub = number, .seq = kLongest, .data = std::vector<json::Raw>(), .dropped = kLongest}};
    return ipc::kLargestFromCore - json::size(widest);
}

struct Batch {
    std::vector<json::Raw> items;
    size_t bytes = 0;
    uint64_t dropped = 0;

    bool is_empty() const { return items.empty() && dropped == 0; }

    // False: it belongs into the next batch. An item too long for any counts as dropped.
    bool add(Item& item, size_t room) {
        const size_t size = item.json.size() + 1;
        if (bytes + size > room) {
            if (!items.empty()) return false;
            dropped += item.lost + 1;
            return true;
        }
        bytes += size;
        dropped += item.lost;
        items.push_back({std::move(item.json)});
        return true;
    }
};

}  // namespace

Task<> Credit::spend() {
    while (units_ == 0)
        co_await added_.wait();
    --units_;
}

void Credit::add(uint64_t units) {
    units_ += std::min(units, kMostCredit - std::min(units_, kMostCredit));
    added_.wake_one();
}

Subscriptions::Entry::Entry(Subscriptions& all, uint64_t units)
    : number(++all.last_), credit(units), all_(all) {
    all_.credits_[number] = &credit;
}

void Subscriptions::add_credit(uint64_t number, uint64_t units) {
    if (const auto found = credits_.find(number); found != credits_.end())
        found->second->add(units);
}

Task<> pump(uint64_t number, Credit* credit, Subscription* subscription,
            std::shared_ptr<Outbox> outbox) {
    const ipc::StreamCredit& wishes = subscription->credit;
    const auto window = std::chrono::milliseconds(wishes.max_batch_ms.value_or(kBatchWindow));
    const uint32_t wanted =
        std::clamp(wishes.max_batch_bytes.value_or(kBatchBytes), uint32_t{1}, kBatchBytes);
    const size_t room = room_for_items(number);
    ItemStream& items = *subscription->items;
    std::optional<ItemStream::Next> next;
    uint64_t sent = 0;

    for (;;) {
        co_await credit->spend();
        Batch batch;
        while (batch.bytes < wanted) {
            if (!next) next = items.take();
            if (!next && !batch.is_empty()) break;
            if (!next) {
                co_await items.wait();
                continue;
            }
            auto* item = std::get_if<Item>(&*next);
            if (!item || !batch.add(*item, room)) break;
            next.reset();
            if (batch.items.size() == 1 && window.count() > 0) co_await sleep(window);
        }

        if (batch.is_empty()) {
            credit->give_back();
        } else {
            const ipc::EventNotification event{{.sub = number,
                                                .seq = ++sent,
                                                .data = std::move(batch.items),
                                                .dropped = batch.dropped}};
            if (!co_await outbox->send(ipc::frame_of(event))) co_return;
        }
        if (next && std::holds_alternative<Resync>(*next)) {
            const ipc::EventNotification event{{.sub = number, .seq = ++sent, .resync = true}};
            (void)co_await outbox->send(ipc::frame_of(event));
            co_return;
        }
        if (next && std::holds_alternative<End>(*next)) co_return;
    }
}

}  // namespace torvale::rpc
