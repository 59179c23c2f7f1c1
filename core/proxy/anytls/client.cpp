#include "proxy/anytls/client.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <limits>
#include <utility>

#include "base/addr_codec.h"
#include "base/text.h"
#include "base/utf8.h"
#include "crypto/hash.h"
#include "datagram/over_stream.h"
#include "log/log.h"
#include "outbound/node_stack.h"
#include "proxy/anytls/node.h"
#include "proxy/anytls/session.h"
#include "proxy/anytls/settings.h"

namespace torvale {
namespace {

using namespace anytls;
using namespace std::chrono_literals;

class ClientSession;

// Sessions whose stream is over wait here for the next one.
class Pool {
  public:
    Pool(bool reuses, size_t least_idle) : reuses_(reuses), least_idle_(least_idle) {}
    Pool(const Pool&) = delete;
    ~Pool();  // those that are in use end with their streams

    std::shared_ptr<ClientSession> take_newest();
    void add(std::shared_ptr<ClientSession> session);  // one that has just begun
    void put_back(std::shared_ptr<ClientSession> session);

    // One of them has heard nothing since then, though it has asked.
    void note_silence(Clock::time_point since);

    void close_all();
    unsigned generation() const { return generation_; }  // changes with that

    // Until the pool is gone.
    static Task<> close_idle_ones(std::weak_ptr<Pool> pool, Clock::duration interval,
                                  Clock::duration longest);

  private:
    struct Idle {
        std::shared_ptr<ClientSession> session;
        Clock::time_point since;
    };

    const bool reuses_;
    const size_t least_idle_;
    std::vector<Idle> idle_;
    std::vector<std::weak_ptr<ClientSession>> all_;
    std::optional<Clock::time_point> silent_since_;  // one of them
    unsigned generation_ = 0;
};

class ClientSession final : public Session {
  public:
    // Without a pool it serves one stream.
    ClientSession(std::unique_ptr<Stream> connection, TaskScope scope,
                  std::shared_ptr<CurrentScheme> scheme, std::string_view metadata,
                  std::weak_ptr<Pool> pool, uint64_t n)
        : Session(std::move(connection), std::move(scope), std::move(scheme), true),
          number(n),
          pool_(std::move(pool)) {
        const std::string settings =
            "v=2\nclient=" + std::string(metadata) + "\npadding-md5=" + scheme_->scheme->digest();
        add_frames(Command::Settings, 0, as_bytes(settings), held_back_);
    }

    // The first one goes along with the settings.
    std::unique_ptr<Stream> open(Bytes destination) {
        const uint32_t id = ++last_id_;
        auto stream = add_stream(id);
        std::vector<uint8_t> frames = std::exchange(held_back_, {});
        add_frames(Command::Open, id, {}, frames);
        if (id > 1 && is_padded()) send(std::exchange(frames, {}));
        add_frames(Command::Data, id, destination, frames);
        send(std::move(frames));
        if (id > 1 && server_version_ >= 2)
            scope_.spawn_until_cancelled(holding(shared_from_this(), expect_answer(Clock::now())));
        return stream;
    }

    void end_soon() { scope_.spawn_until_cancelled(holding(shared_from_this(), end_when_sent())); }

    Clock::time_point last_heard() const { return last_heard_; }

    const uint64_t number;  // higher than those of older ones
    const Clock::time_point begun = Clock::now();

  private:
    // A connection that has died while nobody used it would cost its user a long time.
    Task<> expect_answer(Clock::time_point asked) {
        co_await sleep(3s);
        if (last_heard_ >= asked) co_return;
        close();
        if (const auto pool = pool_.lock()) pool->note_silence(asked);
    }

    Task<Result<>> take(FrameHead head, Bytes payload) override {
        const std::string_view text = as_text(payload);
        if (head.command == Command::PaddingScheme) {
            if (auto scheme = PaddingScheme::parse(text)) scheme_->scheme = std::move(scheme);
        } else if (head.command == Command::Opened && !text.empty()) {
            co_await drop_stream(
                head.stream, Error(ErrorKind::Other,
                                   "remote: " + escape_controls(repair_utf8(std::string(text)))));
        } else if (head.command == Command::ServerSettings) {
            server_version_ = version_in(text);
        }
        co_return Result<>{};
    }

    void note_alert(const std::string& text) override {
        log_debug("anytls: alert from server alert={}", text);
    }

    void on_stream_end() override {
        const auto self = std::static_pointer_cast<ClientSession>(shared_from_this());
        const auto pool = pool_.lock();
        if (pool && last_id_ < std::numeric_limits<uint32_t>::max())
            pool->put_back(self);
        else
            end_soon();
    }

    Task<> end_when_sent() {
        co_await sent();
        close();
    }

    const std::weak_ptr<Pool> pool_;
    std::vector<uint8_t> held_back_;
    uint32_t last_id_ = 0;
    int64_t server_version_ = 0;
};

Pool::~Pool() {
    for (const Idle& idle : idle_)
        idle.session->close();
}

std::shared_ptr<ClientSession> Pool::take_newest() {
    std::erase_if(idle_, [this](const Idle& idle) {
        if (idle.session->last_heard() < silent_since_) idle.session->close();
        return idle.session->is_closed();
    });
    const auto newest =
        std::ranges::max_element(idle_, {}, [](const Idle& idle) { return idle.session->number; });
    if (newest == idle_.end()) return nullptr;
    auto session = std::move(newest->session);
    idle_.erase(newest);
    return session;
}

void Pool::add(std::shared_ptr<ClientSession> session) {
    std::erase_if(all_, [](const auto& known) { return known.expired(); });
    all_.push_back(std::move(session));
}

void Pool::put_back(std::shared_ptr<ClientSession> session) {
    if (!reuses_) return session->end_soon();
    if (!session->is_closed()) idle_.push_back({std::move(session), Clock::now()});
}

// The others may be dead as well. But as long as one of them is heard, it is only a destination
// that doesn't answer.
void Pool::note_silence(Clock::time_point since) {
    const bool is_alive = std::ranges::any_of(all_, [since](const auto& known) {
        const auto session = known.lock();
        return session && session->begun < since && session->last_heard() >= since;
    });
    if (!is_alive) silent_since_ = std::max(silent_since_, std::optional(since));
}

void Pool::close_all() {
    ++generation_;
    idle_.clear();
    for (const auto& known : std::exchange(all_, {}))
        if (const auto session = known.lock()) session->close();
}

Task<> Pool::close_idle_ones(std::weak_ptr<Pool> weak, Clock::duration interval,
                             Clock::duration longest) {
    for (;;) {
        co_await sleep(interval);
        const auto pool = weak.lock();
        if (!pool) co_return;
        const auto now = Clock::now();
        std::erase_if(pool->idle_, [](const Idle& idle) { return idle.session->is_closed(); });
        std::ranges::sort(pool->idle_, std::greater(),
                          [](const Idle& idle) { return idle.session->number; });
        size_t place = 0;
        std::erase_if(pool->idle_, [&](Idle& idle) {
            const bool is_wanted = place++ < pool->least_idle_;
            if (now - idle.since < longest) return false;
            if (is_wanted)
                idle.since = now;
            else
                idle.session->close();
            return !is_wanted;
        });
    }
}

class AnyTlsOutbound final : public Outbound {
  public:
    AnyTlsOutbound(const NodeConfig& node, NodeStack stack, const AnyTlsOptions& options,
                   TaskScope scope)
        : stack_(std::move(stack)),
          info_(node_info_of(node, stack_, node.udp)),
          proof_(hash_of(Hash::Sha256, as_bytes(options.password))),
          metadata_(options.client_metadata),
          scope_(std::move(scope)),
          pool_(std::make_shared<Pool>(options.reuse, options.min_idle_sessions)),
          check_interval_(at_least_some(options.idle_check_interval)),
          longest_idle_(at_least_some(options.idle_timeout)) {}

    const NodeInfo& node_info() const override { return info_; }

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(DialContext context, Address to) override {
        std::vector<uint8_t> destination;
        CO_TRY(kSocksAddrCodec.append(to, destination));
        const bool is_shared = !context.barred_node;
        auto session = is_shared ? pool_->take_newest() : nullptr;
        if (!session) session = CO_TRY(co_await begin(std::move(context), is_shared));
        co_return session->open(destination);
    }

    Task<Result<std::unique_ptr<PacketSession>>> open_udp(DialContext context,
                                                          Address first) override {
        constexpr uint8_t kVersion = 2;
        auto stream =
            CO_TRY(co_await dial_tcp(std::move(context), datagram_stream_destination(kVersion)));
        co_return send_datagrams_over(std::move(stream), kVersion, first);
    }

    void on_network_changed() override {
        pool_->close_all();
        stack_.reset();
    }

  private:
    static Clock::duration at_least_some(std::chrono::seconds time) {
        return time < 6s ? 30s : time;
    }

    Task<Result<std::shared_ptr<ClientSession>>> begin(DialContext context, bool is_shared) {
        const unsigned generation = pool_->generation();
        auto stream = CO_TRY(co_await stack_.open(std::move(context)));
        const Bytes proof = proof_;
        std::vector<uint8_t> first(proof.begin(), proof.end());
        const auto sizes = scheme_->scheme->sizes(0);
        const size_t padding = sizes.empty() ? 0 : sizes[0];
        first.push_back(uint8_t(padding >> 8));
        first.push_back(uint8_t(padding));
        first.resize(first.size() + padding);
        CO_TRY(co_await stream->write(first));
        if (is_shared && generation != pool_->generation())
            co_return fail(ErrorKind::ConnectionReset, "the network changed while connecting");
        auto session = std::make_shared<ClientSession>(
            std::move(stream), scope_, scheme_, metadata_,
            is_shared ? std::weak_ptr(pool_) : std::weak_ptr<Pool>(), ++last_number_);
        session->start();
        if (is_shared) pool_->add(session);
        if (is_shared && !std::exchange(is_swept_, true))
            scope_.spawn_until_cancelled(
                Pool::close_idle_ones(pool_, check_interval_, longest_idle_));
        co_return session;
    }

    const NodeStack stack_;
    const NodeInfo info_;
    const Digest proof_;
    const std::string metadata_;
    const TaskScope scope_;
    const std::shared_ptr<Pool> pool_;
    const Clock::duration check_interval_;
    const Clock::duration longest_idle_;
    const std::shared_ptr<CurrentScheme> scheme_ = std::make_shared<CurrentScheme>(
        CurrentScheme{PaddingScheme::parse(PaddingScheme::kDefault)});
    uint64_t last_number_ = 0;
    bool is_swept_ = false;
};

}  // namespace

Result<std::shared_ptr<Outbound>> build_anytls(const NodeConfig& node,
                                               const NodeSupplies& supplies) {
    const auto& options = static_cast<const AnyTlsOptions&>(*node.options);
    NodeStack stack = TRY(build_stack(node, options.server, options.tls, supplies));
    return std::make_shared<AnyTlsOutbound>(node, std::move(stack), options, supplies.scope);
}

}  // namespace torvale
