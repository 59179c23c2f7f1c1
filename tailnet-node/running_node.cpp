#include "tailnet-node/running_node.h"

#include <utility>

namespace torvale::tailnet {

RunningNode::RunningNode(const Settings& settings, const http::Url& coordinator,
                         const Identity& identity, const TsnetCallbacks& callbacks)
    : host_(callbacks),
      outbox_([this] { post([](Node& node) { node.has_packets(); }); }),
      ring_([this] { host_.wake_receiver(); }),
      parts_{settings, coordinator, identity, host_, outbox_, ring_},
      loop_(runtime_.next_worker()) {
    const TaskScope scope(loop_, std::make_shared<TaskTracker>(), Token());
    scope.spawn(live(scope));
}

Task<> RunningNode::live(TaskScope scope) {
    struct Shown {
        Node*& node;
        ~Shown() { node = nullptr; }
    };
    Node node(parts_, std::move(scope));
    node_ = &node;
    const Shown shown{node_};
    co_await node.run();
}

void RunningNode::post(std::move_only_function<void(Node&)> function) {
    loop_.post([this, function = std::move(function)]() mutable {
        if (node_) function(*node_);
    });
}

}  // namespace torvale::tailnet
