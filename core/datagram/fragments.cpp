#include "datagram/fragments.h"

#include <algorithm>

namespace torvale {
namespace {

constexpr size_t kMostPartials = 128;
constexpr size_t kMostBytes = 512 * 1024;
constexpr size_t kPieceCost = 80;  // beside its bytes
constexpr auto kPatience = std::chrono::seconds(10);

}  // namespace

std::optional<Datagram> FragmentTable::take(Fragment fragment) {
    if (fragment.count < 2) {
        if (!fragment.peer) return {};
        return Datagram{std::move(fragment.data), std::move(*fragment.peer)};
    }
    if (fragment.index >= fragment.count) return {};
    const Key key{fragment.flow, fragment.number};
    auto found = partials_.find(key);
    const auto now = Clock::now();
    if (found != partials_.end() && (found->second.pieces.size() != fragment.count ||
                                     now - found->second.touched >= kPatience)) {
        forget(found);  // it was another datagram of that number
        found = partials_.end();
    }
    if (found == partials_.end()) {
        const auto place = order_.insert(order_.end(), key);
        found = partials_
                    .try_emplace(key, std::vector<std::optional<Buffer>>(fragment.count),
                                 size_t(fragment.count), place)
                    .first;
    }
    Partial& whole = found->second;
    whole.touched = now;
    order_.splice(order_.end(), order_, whole.place);
    if (whole.pieces[fragment.index]) return {};
    if (fragment.index == 0) whole.peer = std::move(fragment.peer);
    whole.size += fragment.data.size();
    size_ += fragment.data.size() + kPieceCost;
    whole.pieces[fragment.index] = std::move(fragment.data);
    if (--whole.missing > 0) {
        make_room();
        return {};
    }
    std::optional<Datagram> datagram;
    if (whole.size <= Buffer::kMaxDatagram && whole.peer) {
        Buffer data = Buffer::take(whole.size, Buffer::kDatagramHeadRoom);
        for (const auto& piece : whole.pieces)
            std::ranges::copy(piece->data(), data.append(piece->size()).begin());
        datagram = {std::move(data), std::move(*whole.peer)};
    }
    forget(found);
    return datagram;
}

void FragmentTable::end(uint32_t flow) {
    for (auto partial = partials_.lower_bound({flow, 0});
         partial != partials_.end() && partial->first.first == flow;)
        forget(partial++);
}

void FragmentTable::forget(Partials::iterator partial) {
    const Partial& old = partial->second;
    size_ -= old.size + kPieceCost * (old.pieces.size() - old.missing);
    order_.erase(old.place);
    partials_.erase(partial);
}

void FragmentTable::make_room() {
    while (partials_.size() > kMostPartials || size_ > kMostBytes)
        forget(partials_.find(order_.front()));
}

}  // namespace torvale
