#include <sodium.h>

#include <algorithm>
#include <exception>
#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>

#include "mesh/node_abi.h"
#include "tailnet-node/running_node.h"

// The C interface: see mesh/node_abi.h.
namespace torvale {
namespace {

using tailnet::Node;
using tailnet::RunningNode;

// Calls hold the lock for as long as they use a node, and never wait meanwhile.
struct Nodes {
    std::shared_mutex mutex;
    std::map<int64_t, std::unique_ptr<RunningNode>> running;
    int64_t last = 0;  // a number is never given twice
};

// Stays when the process ends: threads may still call.
Nodes& nodes() {
    static Nodes* const nodes = new Nodes;
    return *nodes;
}

template <class Use>
bool use(int64_t number, Use use) {
    const std::shared_lock lock(nodes().mutex);
    const auto found = nodes().running.find(number);
    if (found == nodes().running.end()) return false;
    use(*found->second);
    return true;
}

Result<int64_t> start(std::string_view text, const TsnetCallbacks& callbacks) {
    if (sodium_init() < 0) return fail(ErrorKind::Other, "there is no source of randomness");
    const auto settings = TRY(json::read<tailnet::Settings>(text));
    const auto coordinator = TRY(tailnet::check_control_url(settings.control_url));
    const auto identity = settings.state_in_memory
                              ? tailnet::Identity::make()
                              : TRY(tailnet::Identity::load_or_make(settings.state_dir));
    auto node = std::make_unique<RunningNode>(settings, coordinator, identity, callbacks);
    const std::lock_guard lock(nodes().mutex);
    nodes().running.emplace(++nodes().last, std::move(node));
    return nodes().last;
}

}  // namespace

uint32_t tts_abi_version() {
    return kNodeAbiVersion;
}

void tts_rx_ring_layout(RawRxLayout* layout) {
    *layout = kRxLayout;
}

int64_t tts_start(const char* settings, size_t length, const TsnetCallbacks* callbacks, char* error,
                  size_t* error_length) {
    std::string why;
    try {
        const auto started = start({settings, length}, *callbacks);
        if (started) return *started;
        why = started.error().text();
    } catch (const std::exception& exception) {  // the system gives no thread
        why = exception.what();
    }
    why.resize(std::min(why.size(), *error_length));
    std::ranges::copy(why, error);
    *error_length = why.size();
    return 0;
}

RxRing* tts_rx_ring_acquire(int64_t node) {
    tailnet::SharedRing* ring = nullptr;
    use(node, [&](RunningNode& running) {
        ring = running.ring();
        ring->hold();
    });
    return ring;
}

void tts_rx_ring_release(RxRing* ring) {
    if (ring) static_cast<tailnet::SharedRing*>(ring)->let_go();
}

void tts_rx_space(int64_t node) {
    use(node, [](RunningNode& running) { running.has_space(); });
}

size_t tts_send(int64_t node, const uint8_t* const* packets, const size_t* lengths,
                const uint16_t* segment_sizes, size_t count) {
    size_t taken = 0;
    use(node, [&](RunningNode& running) {
        taken = running.outbox().put(packets, lengths, segment_sizes, count);
    });
    return taken;
}

int32_t tts_query_dns(int64_t node, uint64_t request, const uint8_t* query, size_t length) {
    return use(node,
               [&](RunningNode& running) {
                   running.post([request, query = std::vector(query, query + length)](Node& node) {
                       node.answer_query(request, query);
                   });
               })
               ? 0
               : -1;
}

int32_t tts_control(int64_t node, uint64_t request, const char* text, size_t length) {
    return use(node,
               [&](RunningNode& running) {
                   running.post([request, text = std::string(text, length)](Node& node) {
                       node.answer_request(request, text);
                   });
               })
               ? 0
               : -1;
}

int32_t tts_serve_peerapi(int64_t node, uint64_t connection, const char*, size_t, const char*,
                          size_t) {
    return use(node,
               [&](RunningNode& running) {
                   running.post([connection](Node& node) { node.serve_neighbour(connection); });
               })
               ? 0
               : -1;
}

void tts_link_changed(int64_t node) {
    use(node, [](RunningNode& running) { running.post([](Node& node) { node.greet_all(); }); });
}

void tts_stop(int64_t node) {
    std::unique_ptr<RunningNode> stopped;
    const std::lock_guard lock(nodes().mutex);
    if (const auto found = nodes().running.find(node); found != nodes().running.end()) {
        stopped = std::move(found->second);
        nodes().running.erase(found);
    }
}

void tts_conn_ready(uint64_t connection, uint32_t) {
    const std::shared_lock lock(nodes().mutex);
    for (const auto& [number, running] : nodes().running)
        running->post([connection](Node& node) { node.via.is_ready(connection); });
}

}  // namespace torvale
