#include "datagram/flow_inboxes.h"

#include <algorithm>
#include <iterator>

namespace torvale {

std::unique_ptr<FlowInboxes::Inbox> FlowInboxes::open(std::shared_ptr<FlowInboxes> self,
                                                      uint32_t flow) {
    if (self->inboxes_.contains(flow)) return nullptr;
    auto inbox = std::make_unique<Inbox>(self, flow);
    self->inboxes_[flow] = inbox.get();
    return inbox;
}

std::unique_ptr<FlowInboxes::Inbox> FlowInboxes::take_over(std::shared_ptr<FlowInboxes> self,
                                                           uint32_t flow) {
    if (const auto found = self->inboxes_.find(flow); found != self->inboxes_.end()) {
        found->second->is_over_ = true;
        found->second->arrived_.wake_all();
        self->inboxes_.erase(found);
    }
    return open(std::move(self), flow);
}

Task<Result<DatagramBatch>> FlowInboxes::Inbox::receive() {
    while (waiting_.empty()) {
        if (is_over_ || all_->is_closed_) co_return fail(ErrorKind::BrokenPipe);
        co_await arrived_.wait();
    }
    DatagramBatch batch(std::make_move_iterator(waiting_.begin()),
                        std::make_move_iterator(waiting_.end()));
    waiting_.clear();
    co_return batch;
}

void FlowInboxes::deliver(uint32_t flow, Datagram datagram) {
    constexpr size_t kMostWaiting = 1024;
    const auto found = inboxes_.find(flow);
    if (found == inboxes_.end() || found->second->waiting_.size() >= kMostWaiting) return;
    found->second->waiting_.push_back(std::move(datagram));
    found->second->arrived_.wake_one();
}

void FlowInboxes::close() {
    is_closed_ = true;
    for (const auto& [flow, inbox] : inboxes_)
        inbox->arrived_.wake_all();
}

Task<> sort_datagrams(std::shared_ptr<quic::Connection> connection,
                      std::shared_ptr<FlowInboxes> flows, Result<Fragment> (*read)(Buffer)) {
    FragmentTable fragments;
    for (;;) {
        auto datagrams = co_await connection->receive_datagrams();
        if (!datagrams) co_return flows->close();
        for (Buffer& datagram : *datagrams) {
            auto fragment = read(std::move(datagram));
            if (!fragment) continue;
            const uint32_t flow = fragment->flow;
            if (auto whole = fragments.take(std::move(*fragment)))
                flows->deliver(flow, std::move(*whole));
        }
        co_await Yield{};
    }
}

}  // namespace torvale
