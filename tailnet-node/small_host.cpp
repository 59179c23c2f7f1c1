#include "tailnet-node/small_host.h"

#include <algorithm>
#include <array>
#include <stdexcept>
#include <utility>

namespace torvale::tailnet {
namespace {

SmallHost* self(void* context) {
    return static_cast<SmallHost*>(context);
}

ptrdiff_t resolve(void*, const char*, size_t, uint32_t, char* lines, size_t capacity) {
    constexpr std::string_view kLoopback = "127.0.0.1\n";  // for "localhost"
    return std::string_view(lines, kLoopback.copy(lines, capacity)).size();
}

// What the ring's reader needs of the library.
constexpr mesh::NodeLibrary kLibrary{.rx_ring_release = tts_rx_ring_release,
                                     .rx_space = tts_rx_space};

}  // namespace

SmallHost::SmallHost(const Settings& settings, Hear hear)
    : loop_(Loop::here()), alive_(std::make_shared<char>()), hear_(std::move(hear)) {
    callbacks_ = {
        .ctx = this,
        .rx_ready =
            [](void* host) { self(host)->post([host] { self(host)->packets_.wake_all(); }); },
        .tx_ready = [](void* host) { self(host)->post([host] { self(host)->room_.wake_all(); }); },
        .prepare_socket = [](void*, uint64_t, uint32_t, uint32_t, const char*,
                             size_t) { return 0; },
        .event =
            [](void* host, uint32_t kind, const char* text, size_t length) {
                self(host)->post([host, kind, text = std::string(text, length)] {
                    self(host)->hear_(NodeEvent(kind), text);
                });
            },
        .reply =
            [](void* host, uint64_t number, const uint8_t* data, size_t length, const char* error,
               size_t error_length) {
                const std::string_view answer = as_text({data, length});
                self(host)->answer(
                    number, error_length > 0,
                    error_length > 0 ? std::string_view(error, error_length) : answer);
            },
        .resolve = resolve,
        .debug_enabled = [](void*) { return 0; },
        .via_dial = [](void*, uint32_t, const char*, size_t, int64_t) { return uint64_t{0}; },
        .request_done = [](void* host, uint64_t number, int32_t status, const char* text,
                           size_t length) { self(host)->answer(number, status, {text, length}); },
    };
    const std::string text = json::write(settings);
    std::array<char, 512> error;
    size_t length = error.size();
    node_ = tts_start(text.data(), text.size(), &callbacks_, error.data(), &length);
    if (node_ <= 0) throw std::runtime_error(std::string(error.data(), length));
    ring_.emplace(kLibrary, node_, tts_rx_ring_acquire(node_));
}

SmallHost::~SmallHost() {
    tts_stop(node_);
}

void SmallHost::post(std::function<void()> function) const {
    loop_.post([alive = std::weak_ptr(alive_), function = std::move(function)] {
        if (alive.lock()) function();
    });
}

Task<> SmallHost::receive(std::function<void(Bytes)> deliver) {
    while (!ring_->drain(deliver)) {
        if (!ring_->park()) continue;
        co_await packets_.wait();
        ring_->unpark();
    }
}

Task<> SmallHost::send(std::vector<Buffer> packets, uint16_t segment_size) {
    for (size_t done = 0; done < packets.size();) {
        std::array<const uint8_t*, kRxBatch> data;
        std::array<size_t, kRxBatch> lengths;
        std::array<uint16_t, kRxBatch> segment_sizes;
        segment_sizes.fill(segment_size);
        const size_t count = std::min<size_t>(packets.size() - done, kRxBatch);
        for (size_t i = 0; i < count; ++i) {
            data[i] = packets[done + i].data().data();
            lengths[i] = packets[done + i].size();
        }
        const size_t taken =
            tts_send(node_, data.data(), lengths.data(), segment_sizes.data(), count);
        done += taken;
        if (taken == 0) co_await room_.wait();
    }
}

void SmallHost::answer(uint64_t number, int32_t status, std::string_view text) {
    post([this, number, answer = Answer{status, std::string(text)}] {
        const auto found = waiting_.find(number);
        if (found == waiting_.end()) return;
        found->second->answer = answer;
        found->second->is_there.open();
    });
}

Task<SmallHost::Answer> SmallHost::wait_for(std::function<void(uint64_t)> ask) {
    struct Place {
        std::map<uint64_t, Waiting*>& all;
        uint64_t number;
        ~Place() { all.erase(number); }
    };
    Waiting waiting;
    const Place place{waiting_, ++last_number_};
    waiting_[place.number] = &waiting;
    ask(place.number);
    co_await waiting.is_there;
    co_return waiting.answer;
}

Task<SmallHost::Answer> SmallHost::request(std::string text) {
    co_return co_await wait_for(
        [&](uint64_t number) { tts_control(node_, number, text.data(), text.size()); });
}

Task<SmallHost::Answer> SmallHost::query(std::vector<uint8_t> message) {
    co_return co_await wait_for(
        [&](uint64_t number) { tts_query_dns(node_, number, message.data(), message.size()); });
}

}  // namespace torvale::tailnet
