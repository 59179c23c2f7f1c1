#include "mesh/library_node.h"

#include <algorithm>
#include <array>
#include <future>
#include <utility>

#include "async/race.h"
#include "async/runtime.h"
#include "base/utf8.h"
#include "log/log.h"

namespace torvale::mesh {
namespace {

using namespace std::chrono_literals;

// What isn't UTF-8 is nothing.
std::string_view text_at(const char* text, size_t length) {
    const std::string_view found(text ? text : "", text ? length : 0);
    return is_utf8(found) ? found : std::string_view();
}

std::string lines_of(const std::vector<IpAddress>& addresses, size_t capacity) {
    std::string lines;
    for (const IpAddress& ip : addresses) {
        const std::string line = ip.text() + "\n";
        if (lines.size() + line.size() > capacity) break;
        lines += line;
    }
    return lines;
}

// The table that the library gets. Nothing is thrown into it.
template <auto function, auto on_failure>
struct Guarded;

template <class R, class... Args, R (*function)(NodeHost&, Args...), auto on_failure>
struct Guarded<function, on_failure> {
    static R call(void* host, Args... args) {
        try {
            return function(*static_cast<NodeHost*>(host), args...);
        } catch (...) {
            return R(on_failure);
        }
    }
};

void rx_ready(NodeHost& host) {
    host.tell([](NodeListener& node) { node.packets_came(); });
}

void tx_ready(NodeHost& host) {
    host.tell([](NodeListener& node) { node.room_came(); });
}

int32_t prepare_socket(NodeHost& host, uint64_t socket, uint32_t, uint32_t, const char* address,
                       size_t length) {
    return host.prepare_socket(int(socket), text_at(address, length));
}

void event(NodeHost& host, uint32_t kind, const char* text, size_t length) {
    if (kind < uint32_t(NodeEvent::State) || kind > uint32_t(NodeEvent::Netmap)) return;
    host.tell([kind, told = std::string(text_at(text, length))](NodeListener& node) mutable {
        node.told(NodeEvent(kind), std::move(told));
    });
}

void reply(NodeHost& host, uint64_t query, const uint8_t* data, size_t length, const char* error,
           size_t error_length) {
    if (!error_length && !data) return;
    Result<std::string> answer = std::string(as_text({data, data ? length : 0}));
    if (error_length) answer = fail(ErrorKind::Other, std::string(text_at(error, error_length)));
    host.tell([query, answer = std::move(answer)](NodeListener& node) mutable {
        node.query_answered(query, std::move(answer));
    });
}

ptrdiff_t resolve(NodeHost& host, const char* name, size_t length, uint32_t family, char* out,
                  size_t capacity) {
    if (family != 0 && family != 4 && family != 6) return -1;
    const auto found =
        host.resolve(std::string(text_at(name, length)), family == 4   ? IpStrategy::Ipv4
                                                         : family == 6 ? IpStrategy::Ipv6
                                                                       : IpStrategy::Dual);
    if (found.empty()) return -1;
    return ptrdiff_t(out ? lines_of(found, capacity).copy(out, capacity) : 0);
}

int32_t debug_enabled(NodeHost&) {
    return Log::wants(LogLevel::Debug);
}

uint64_t via_dial(NodeHost& host, uint32_t flags, const char* address, size_t length,
                  int64_t limit) {
    return host.via().dial(
        flags, text_at(address, length),
        limit < 0 ? std::nullopt : std::optional(std::chrono::milliseconds(limit)));
}

ptrdiff_t via_poll_ready(NodeHost& host, uint64_t connection) {
    const auto pipe = host.via().find(connection);
    return pipe ? pipe->poll_ready() : kViaClosed;
}

ptrdiff_t via_read(NodeHost& host, uint64_t connection, uint8_t* data, size_t capacity,
                   char* address, size_t* address_length) {
    size_t none = 0;
    size_t& length = address_length ? *address_length : none;
    const std::span<char> sender(address, address ? length : 0);
    length = 0;
    const auto pipe = host.via().find(connection);
    return pipe ? pipe->read({data, data ? capacity : 0}, sender, length) : kViaClosed;
}

ptrdiff_t via_write(NodeHost& host, uint64_t connection, const uint8_t* data, size_t length,
                    const char* address, size_t address_length) {
    const auto pipe = host.via().find(connection);
    return pipe ? pipe->write({data, data ? length : 0}, text_at(address, address_length))
                : kViaClosed;
}

void via_close(NodeHost& host, uint64_t connection) {
    host.via().close(connection);
}

void request_done(NodeHost& host, uint64_t request, int32_t status, const char* text,
                  size_t length) {
    Result<std::string> answer = std::string(text_at(text, length));
    if (status != kRequestDone)
        answer = fail(status == kRequestTimedOut ? ErrorKind::TimedOut : ErrorKind::Other, *answer);
    host.tell([request, answer = std::move(answer)](NodeListener& node) mutable {
        node.request_done(request, std::move(answer));
    });
}

TsnetCallbacks callbacks_of(NodeHost* host) {
    return {.ctx = host,
            .rx_ready = Guarded<&rx_ready, 0>::call,
            .tx_ready = Guarded<&tx_ready, 0>::call,
            .prepare_socket = Guarded<&prepare_socket, -1>::call,
            .event = Guarded<&event, 0>::call,
            .reply = Guarded<&reply, 0>::call,
            .resolve = Guarded<&resolve, -1>::call,
            .debug_enabled = Guarded<&debug_enabled, 0>::call,
            .via_dial = Guarded<&via_dial, 0>::call,
            .via_poll_ready = Guarded<&via_poll_ready, kViaFailed>::call,
            .via_read = Guarded<&via_read, kViaFailed>::call,
            .via_write = Guarded<&via_write, kViaFailed>::call,
            .via_close = Guarded<&via_close, 0>::call,
            .request_done = Guarded<&request_done, 0>::call};
}

using Addresses = std::vector<IpAddress>;

Task<> answer(NodeHost::Resolver resolver, std::string name, IpStrategy family,
              std::promise<Result<Addresses>> found) {
    constexpr auto kLimit = 5s;
    const auto resolves = resolver();
    if (!resolves) co_return found.set_value(fail(ErrorKind::NotConnected));
    const auto answer = co_await timeout(kLimit, resolves->resolve_host(name, family, {}));
    if (!answer) co_return found.set_value(fail(answer.error()));
    Addresses all = answer->v4;
    std::ranges::copy(answer->v6, std::back_inserter(all));
    found.set_value(std::move(all));
}

Task<> hold(const OwnSocketSettings* sockets, int socket, std::optional<IpAddress> toward,
            std::promise<Result<>> done) {
    done.set_value(sockets->factory->hold(socket, toward, sockets->options));
    co_return;
}

}  // namespace

NodeHost::NodeHost(TaskScope scope, std::weak_ptr<NodeListener> listener, Resolver resolver,
                   std::shared_ptr<ViaService> via, OwnSocketSettings sockets)
    : scope_(std::move(scope)),
      listener_(std::move(listener)),
      resolver_(std::move(resolver)),
      via_(std::move(via)),
      callbacks_(callbacks_of(this)),
      sockets_(std::move(sockets)) {}

void NodeHost::tell(Tell tell) const {
    scope_.loop().post([listener = listener_, tell = std::move(tell)]() mutable {
        if (const auto node = listener.lock()) tell(*node);
    });
}

int32_t NodeHost::prepare_socket(int socket, std::string_view address) const {
    auto toward = IpAddress::parse(address);
    if (toward && toward->is_unspecified()) toward.reset();
    std::promise<Result<>> promise;
    auto future = promise.get_future();
    scope_.spawn(hold(&sockets_, socket, toward, std::move(promise)));
    const auto held = future.get();  // throws when the core ends
    if (held) return 0;
    log_warning("[Tailscale](TAILSCALE) preparing a socket failed: {}", held.error().text());
    return -1;
}

std::vector<IpAddress> NodeHost::resolve(std::string name, IpStrategy family) const {
    std::promise<Result<Addresses>> promise;
    auto future = promise.get_future();
    scope_.spawn(answer(resolver_, name, family, std::move(promise)));
    auto found = future.get();  // throws when the core ends
    if (found) return std::move(*found);
    log_warning("[Tailscale](TAILSCALE) resolving {} failed: {}", name, found.error().text());
    return {};
}

Result<std::shared_ptr<LibraryNode>> LibraryNode::start(const NodeLibrary& library,
                                                        const std::string& settings,
                                                        std::unique_ptr<NodeHost> host,
                                                        std::shared_ptr<const void> directory,
                                                        BlockingPool& pool) {
    std::array<char, 512> reason{};
    size_t length = reason.size();
    const int64_t handle =
        library.start(settings.data(), settings.size(), &host->callbacks(), reason.data(), &length);
    if (handle <= 0)
        return fail(ErrorKind::Other,
                    "the Tailscale library refused the node: " +
                        repair_utf8({reason.data(), length > reason.size() ? 0 : length}));
    return std::shared_ptr<LibraryNode>(
        new LibraryNode(library, handle, std::move(host), std::move(directory)),
        [&pool](LibraryNode* node) {
            pool.post([owned = std::unique_ptr<LibraryNode>(node)]() mutable { owned.reset(); });
        });
}

LibraryNode::LibraryNode(const NodeLibrary& library, int64_t handle, std::unique_ptr<NodeHost> host,
                         std::shared_ptr<const void> directory)
    : directory_(std::move(directory)), library_(library), handle_(handle), host_(std::move(host)) {
    if (RxRing* ring = library.rx_ring_acquire(handle))
        ring_ = std::make_unique<RxRingReader>(library, handle, ring);
}

LibraryNode::~LibraryNode() {
    ring_.reset();
    host_->via().shut_down();
    library_.stop(handle_);
}

size_t LibraryNode::send(std::span<const Buffer> packets) const {
    std::array<const uint8_t*, kRxBatch> data;
    std::array<size_t, kRxBatch> lengths;
    constexpr std::array<uint16_t, kRxBatch> kWhole{};
    const size_t count = std::min<size_t>(packets.size(), kRxBatch);
    for (size_t i = 0; i < count; ++i) {
        data[i] = packets[i].data().data();
        lengths[i] = packets[i].size();
    }
    return library_.send(handle_, data.data(), lengths.data(), kWhole.data(), count);
}

Result<> LibraryNode::query_dns(uint64_t number, Bytes query) const {
    if (library_.query_dns(handle_, number, query.data(), query.size()) == 0) return {};
    return fail(ErrorKind::BrokenPipe);
}

Result<> LibraryNode::request(uint64_t number, std::string_view text) const {
    if (library_.control(handle_, number, text.data(), text.size()) == 0) return {};
    return fail(ErrorKind::BrokenPipe);
}

void LibraryNode::serve(std::unique_ptr<Stream> stream, SocketAddress own,
                        SocketAddress peer) const {
    const uint64_t connection = host_->via().take(std::move(stream));
    const std::string from = own.text(), to = peer.text();
    if (connection && library_.serve_peerapi(handle_, connection, from.data(), from.size(),
                                             to.data(), to.size()) != 0)
        host_->via().close(connection);
}

}  // namespace torvale::mesh
