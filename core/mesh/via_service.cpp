#include "mesh/via_service.h"

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "base/host_port.h"
#include "base/random.h"
#include "dial/context.h"
#include "dial/refusal.h"
#include "log/log.h"
#include "mesh/node_abi.h"
#include "vpn/session.h"

namespace torvale::mesh {
namespace {

using namespace std::chrono_literals;
using Millis = std::chrono::milliseconds;

constexpr Millis kDialLimit = 5s;
constexpr size_t kProxyDatagrams = 128;  // that may wait
constexpr size_t kTailnetDatagrams = 4;

Task<Result<>> receive_stream(ViaPipe* pipe, Stream* stream) {
    while (co_await pipe->wait_for_room()) {
        Buffer data = CO_TRY(co_await stream->read());
        if (data.empty()) {
            pipe->end_receiving();
            break;
        }
        pipe->receive({std::move(data), {}});
    }
    co_return Result<>{};
}

Task<Result<>> until_over(ViaPipe* pipe, Task<Result<>> task) {
    auto outcome = co_await race(std::move(task), pipe->over().wait());
    co_return outcome.index() == 0 ? std::get<0>(std::move(outcome)) : Result<>{};
}

// Goes on when the library has closed the connection, until all has left.
Task<Result<>> send_stream(ViaPipe* pipe, Stream* stream) {
    while (auto piece = co_await pipe->next_to_send()) {
        CO_TRY(co_await stream->write_buffer(std::move(piece->data)));
        pipe->sent();
    }
    co_return co_await stream->shutdown();
}

Task<Result<>> receive_datagrams(ViaPipe* pipe, PacketSession* session, bool* any) {
    for (;;) {
        for (Datagram& datagram : CO_TRY(co_await session->receive())) {
            const SocketAddress* sender = datagram.peer.socket();
            if (!sender || datagram.data.size() > ViaPipe::kMostBytes) continue;
            if (!co_await pipe->wait_for_room()) co_return Result<>{};
            pipe->receive({std::move(datagram.data), *sender});
            *any = true;
        }
    }
}

Task<Result<>> send_datagrams(ViaPipe* pipe, PacketSession* session) {
    while (auto piece = co_await pipe->next_to_send()) {
        DatagramBatch batch;
        batch.push_back({std::move(piece->data), *piece->address});
        CO_TRY(co_await session->send(std::move(batch)));
        pipe->sent();
    }
    co_return Result<>{};
}

// Until either side ends. Returns whether anything was received.
Task<bool> relay(ViaPipe* pipe, PacketSession* session) {
    bool any = false;
    (void)co_await until_over(
        pipe, try_both(receive_datagrams(pipe, session, &any), send_datagrams(pipe, session)));
    co_return any;
}

}  // namespace

ViaService::ViaService(const TaskScope& scope, Wake wake, std::string proxy,
                       std::function<DialContext()> context)
    : closed_(scope.token().child()),
      scope_(scope.with_token(closed_)),
      wake_(wake),
      proxy_(std::move(proxy)),
      context_(std::move(context)) {}

uint64_t ViaService::dial(uint32_t flags, std::string_view address, std::optional<Millis> limit) {
    const bool is_inside = flags & kViaTailnet;
    const bool is_datagrams = flags & kViaDatagrams;
    const auto to = parse_host_port(address);
    if (!to || (is_inside ? !has_session_ : proxy_.empty())) return 0;
    const auto [number, pipe] = add(is_datagrams, !is_datagrams ? 1
                                                  : is_inside   ? kTailnetDatagrams
                                                                : kProxyDatagrams);
    if (!number) return 0;
    Job job{pipe, is_inside, Address::from_host_port(to->host, to->port),
            limit.value_or(kDialLimit)};
    start(pipe, is_datagrams ? carry_datagrams(std::move(job)) : carry_stream(std::move(job)));
    return number;
}

uint64_t ViaService::take(std::unique_ptr<Stream> stream) {
    const auto [number, pipe] = add(false, 1);
    if (!number) return 0;
    pipe->connected();
    start(pipe, [](std::shared_ptr<ViaPipe> own, std::unique_ptr<Stream> peer) -> Task<> {
        (void)co_await try_both(until_over(own.get(), receive_stream(own.get(), peer.get())),
                                send_stream(own.get(), peer.get()));
    }(pipe, std::move(stream)));
    return number;
}

std::pair<uint64_t, std::shared_ptr<ViaPipe>> ViaService::add(bool is_datagrams, size_t room) {
    static std::atomic<uint64_t> last = 0;
    const uint64_t number = ++last;
    auto pipe = std::make_shared<ViaPipe>(
        scope_.loop(), is_datagrams, room,
        [wake = wake_, number](uint32_t events) { wake(number, events); });
    std::lock_guard lock(mutex_);
    if (closed_.is_cancelled()) return {};
    pipes_.emplace(number, pipe);
    return {number, pipe};
}

// Whatever ends the work, the library learns of it.
bool ViaService::start(const std::shared_ptr<ViaPipe>& pipe, Task<> work) {
    struct End {
        std::shared_ptr<ViaPipe> pipe;
        End(std::shared_ptr<ViaPipe> p) : pipe(std::move(p)) {}
        End(End&&) = default;
        ~End() {
            if (pipe) pipe->fail();
        }
    };
    return scope_.spawn_until_cancelled([](End, std::shared_ptr<ViaService>, Task<> job) -> Task<> {
        co_await std::move(job);
    }(End(pipe), shared_from_this(), std::move(work)));
}

std::shared_ptr<ViaPipe> ViaService::find(uint64_t connection) {
    std::lock_guard lock(mutex_);
    const auto found = pipes_.find(connection);
    return found == pipes_.end() ? nullptr : found->second;
}

void ViaService::close(uint64_t connection) {
    std::shared_ptr<ViaPipe> pipe;
    {
        std::lock_guard lock(mutex_);
        if (auto node = pipes_.extract(connection)) pipe = std::move(node.mapped());
    }
    if (pipe) pipe->close();
}

void ViaService::shut_down() {
    std::unordered_map<uint64_t, std::shared_ptr<ViaPipe>> pipes;
    {
        std::lock_guard lock(mutex_);
        closed_.cancel();
        pipes.swap(pipes_);
    }
    for (const auto& [number, pipe] : pipes)
        pipe->close();
}

void ViaService::use_session(const std::shared_ptr<VpnSession>& session) {
    session_ = session;
    has_session_ = session != nullptr;
}

Task<Result<std::unique_ptr<Stream>>> ViaService::connect(const Job* job) {
    if (job->is_inside) {
        const auto session = session_.lock();
        if (!session) co_return fail(ErrorKind::NotConnected);
        if (!job->to.socket()) co_return fail(ErrorKind::InvalidInput);
        co_return co_await session->stack().connect(*job->to.socket());
    }
    DialContext context = context_();
    if (!context.services) co_return fail(ErrorKind::NotConnected);
    const auto outbounds = context.services->outbounds;
    co_return co_await outbounds->dial_tcp(proxy_, std::move(context), job->to);
}

Task<Result<std::unique_ptr<PacketSession>>> ViaService::open(const Job* job) {
    if (job->is_inside) {
        const auto session = session_.lock();
        if (!session) co_return fail(ErrorKind::NotConnected);
        co_return session->stack().open_udp();
    }
    DialContext context = context_();
    if (!context.services) co_return fail(ErrorKind::NotConnected);
    const auto outbounds = context.services->outbounds;
    co_return co_await outbounds->open_udp(proxy_, std::move(context), job->to);
}

void ViaService::log_failure(const Job& job, const Error& error) const {
    if (job.pipe->over().is_cancelled()) return;
    if (job.is_inside)
        log_debug("[Tailscale](TAILSCALE) dialing {} in the tailnet failed: {}", job.to.text(),
                  error.text());
    else
        log_warning("[Tailscale](TAILSCALE) dialing {} through a dialer-proxy failed: {}",
                    job.to.text(), error.text());
}

Task<> ViaService::carry_stream(Job job) {
    ViaPipe* const pipe = job.pipe.get();
    auto outcome = co_await race(timeout(job.limit, connect(&job)), pipe->over().wait());
    if (outcome.index() == 1) co_return;
    auto stream = std::get<0>(std::move(outcome));
    if (!stream) co_return log_failure(job, stream.error());
    pipe->connected();
    (void)co_await try_both(until_over(pipe, receive_stream(pipe, stream->get())),
                            send_stream(pipe, stream->get()));
}

Task<> ViaService::carry_datagrams(Job job) {
    ViaPipe* const pipe = job.pipe.get();
    auto outcome = co_await race(timeout(job.limit, open(&job)), pipe->over().wait());
    if (outcome.index() == 1) co_return;
    auto session = std::get<0>(std::move(outcome));
    if (!session) {
        const auto* refusal = session.error().find<DialRefusal>();
        if (job.is_inside || !refusal || refusal->reason != DialRefusal::Reason::UdpUnsupported)
            co_return log_failure(job, session.error());
        // To the library that is a network where nothing arrives, not one that is broken.
        pipe->swallow(true);
        pipe->connected();
        co_return co_await pipe->over().wait();
    }
    pipe->connected();
    for (uint32_t attempts = 0;;) {
        if (co_await relay(pipe, session->get())) attempts = 0;
        if (job.is_inside || pipe->over().is_cancelled()) co_return;
        session->reset();
        pipe->swallow(true);
        log_warning(
            "[Tailscale](TAILSCALE) dialer-proxy UDP session ended; rebuilding association");
        auto next = co_await race(reopen(&job, &attempts), pipe->over().wait());
        if (next.index() == 1) co_return;
        session = std::get<0>(std::move(next));
        pipe->swallow(false);
        log_info("[Tailscale](TAILSCALE) dialer-proxy UDP association rebuilt");
    }
}

// Tries until it works, less and less often. Of an outage, only the first failure and the first at
// the longest interval are warnings.
Task<std::unique_ptr<PacketSession>> ViaService::reopen(const Job* job, uint32_t* attempts) {
    constexpr Millis kFirst = 10ms, kLongest = 5s;
    bool has_warned = false, has_warned_late = false;
    for (;;) {
        *attempts = std::min<uint32_t>(*attempts + 1, 1000);
        const Millis due = kFirst * *attempts * *attempts;
        const bool is_late = due >= kLongest;
        const double spread = 0.5 + double(random_below(1001)) / 1000;
        co_await sleep(
            std::chrono::duration_cast<Clock::duration>(std::min(due, kLongest) * spread));
        auto session = co_await timeout(job->limit, open(job));
        if (session) co_return std::move(*session);
        const bool is_news = !has_warned || (is_late && !has_warned_late);
        has_warned = true;
        has_warned_late |= is_late;
        const std::string message =
            "[Tailscale](TAILSCALE) rebuilding dialer-proxy UDP association failed: " +
            session.error().text();
        if (is_news)
            log_warning("{}", message);
        else
            log_debug("{}", message);
    }
}

}  // namespace torvale::mesh
