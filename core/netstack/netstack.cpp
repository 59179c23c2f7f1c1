#include "netstack/netstack.h"

#include <openssl/siphash.h>

#include <algorithm>
#include <array>
#include <deque>
#include <unordered_set>
#include <vector>

#include "base/big_endian.h"
#include "base/random.h"
#include "netstack/checksum.h"
#include "netstack/fragments.h"
#include "netstack/tcp_connection.h"
#include "netstack/timer_queue.h"

namespace torvale::netstack {
namespace {

using State = TcpConnection::State;

constexpr uint32_t kMostResets =
    32;  // in answer to anybody's segments, between two calls of `serve`

// A hash that nobody outside can steer or guess.
struct KeyedHash {
    std::array<uint64_t, 2> key;

    uint64_t operator()(const TcpEnds& ends) const {
        std::array<uint8_t, 36> bytes;
        std::ranges::copy(ends.own.ip.bytes, bytes.begin());
        std::ranges::copy(ends.peer.ip.bytes, bytes.begin() + 16);
        write_big_endian(ends.own.port, std::span(bytes).subspan(32, 2));
        write_big_endian(ends.peer.port, std::span(bytes).subspan(34, 2));
        return SIPHASH_24(key.data(), bytes.data(), bytes.size());
    }
};

struct ByEnds : KeyedHash {
    using is_transparent = void;

    size_t operator()(const TcpEnds& ends) const { return KeyedHash::operator()(ends); }
    size_t operator()(const TcpConnection* connection) const { return (*this)(connection->ends()); }
};

struct SameEnds {
    using is_transparent = void;

    static const TcpEnds& ends(const TcpEnds& ends) { return ends; }
    static const TcpEnds& ends(const TcpConnection* connection) { return connection->ends(); }
    bool operator()(const auto& a, const auto& b) const { return ends(a) == ends(b); }
};

KeyedHash make_hash(std::optional<uint64_t> seed, uint64_t purpose) {
    KeyedHash hash{{seed.value_or(0), purpose}};
    if (!seed) fill_random({reinterpret_cast<uint8_t*>(hash.key.data()), sizeof hash.key});
    return hash;
}

}  // namespace

class Netstack::Core final : public TcpStack {
  public:
    Core(Settings settings, Link& link, Host& host, std::optional<uint64_t> seed)
        : TcpStack(link, settings.link),
          settings_(settings),
          host_(host),
          sequence_hash_(make_hash(seed, 1)),
          by_ends_(0, ByEnds{make_hash(seed, 2)}) {}
    ~Core() {
        for (const auto& connection : all_)
            connection->leave_stack();
    }

    void receive(Bytes packet, Buffer* storage, Offload offload, Clock::time_point now) {
        is_busy_ = true;
        auto read = read_ip(packet);
        if (const auto* fragment = std::get_if<IpFragment>(&read)) {
            const Bytes whole = reassembler_.add(*fragment, now);
            if (!whole.empty()) {
                read = read_ip(whole);
                offload = {};
                storage = nullptr;
            }
        }
        if (const auto* whole = std::get_if<IpPacket>(&read))
            receive(*whole, storage, offload, now);
        refused_.packets += std::holds_alternative<Unusable>(read);
        is_busy_ = false;
    }

    std::optional<Clock::time_point> serve(Clock::time_point time);
    Result<TcpSocket> connect(const TcpEnds& ends, Clock::time_point now, Congestion congestion);
    bool has_connection(const TcpEnds& ends) const { return by_ends_.contains(ends); }
    void reset_all();

    size_t connections() const { return all_.size(); }
    const Refused& refused() const { return refused_; }

    void schedule(TcpConnection& connection) override {
        if (std::exchange(connection.is_scheduled, true)) return;
        scheduled_.push_back(connection.shared_from_this());
        if (!is_busy_ && !std::exchange(has_called_, true)) host_.has_work();
    }
    void established(TcpConnection& connection) override {
        host_.accepted(TcpSocket(connection.shared_from_this()));
    }
    void send_reset(const TcpEnds& ends, uint32_t sequence, std::optional<uint32_t> acknowledgement,
                    bool is_answer) override;

  private:
    // The clock starts a day after zero, so that nothing lies before it.
    Time since_start(Clock::time_point time) {
        if (!start_) start_ = time;
        return 86400 * kSecond +
               static_cast<Time>(
                   std::chrono::duration_cast<std::chrono::microseconds>(time - *start_).count());
    }

    void receive(const IpPacket& packet, Buffer* storage, Offload offload, Clock::time_point now);
    void receive_tcp(const IpPacket& packet, Buffer* storage, Offload offload, Time now);
    void receive_first(const IpPacket& packet, const TcpEnds& ends, const TcpSegment& segment,
                       Time now);
    void receive_icmp(const IpPacket& packet);

    TcpConnection& add(const TcpEnds& ends, Congestion congestion, const TcpSegment* syn,
                       uint8_t dscp, Time now);
    void remove(TcpConnection& connection);
    bool make_room();
    void update_timer(TcpConnection& connection);

    const Settings settings_;
    Host& host_;
    const KeyedHash sequence_hash_;
    std::optional<Clock::time_point> start_;

    std::vector<std::shared_ptr<TcpConnection>> all_;
    std::unordered_set<TcpConnection*, ByEnds, SameEnds> by_ends_;
    TimerQueue timers_;
    std::vector<std::shared_ptr<TcpConnection>> scheduled_;
    std::vector<std::shared_ptr<TcpConnection>> serving_;
    std::deque<std::shared_ptr<TcpConnection>> unanswered_;  // opened by peers
    size_t next_to_look_at_ = 0;                             // when room must be made

    Refused refused_;
    Reassembler reassembler_;
    uint32_t resets_left_ = kMostResets;
    bool is_busy_ = false;
    bool has_called_ = false;
};

void Netstack::Core::receive(const IpPacket& packet, Buffer* storage, Offload offload,
                             Clock::time_point now) {
    if (packet.protocol == kTcp) return receive_tcp(packet, storage, offload, since_start(now));
    if (packet.protocol != kUdp) return receive_icmp(packet);
    const auto read = read_udp(packet, offload);
    if (const auto* datagrams = std::get_if<UdpPacket>(&read))
        host_.received(*datagrams);
    else
        ++refused_.packets;
}

void Netstack::Core::receive_tcp(const IpPacket& packet, Buffer* storage, Offload offload,
                                 Time now) {
    auto segment = TcpSegment::read(packet.payload);
    bool is_sound = segment.has_value();
    if (is_sound && !offload.checksum) {
        Checksum sum;
        sum.add_pseudo_header(packet.source, packet.destination, kTcp, packet.payload.size());
        sum.add(packet.payload);
        is_sound = sum.folded() == 0xFFFF;
    }
    if (!is_sound) {
        ++refused_.packets;
        return;
    }
    segment->storage = storage;
    const TcpEnds ends{{packet.destination, segment->destination_port},
                       {packet.source, segment->source_port}};
    if (const auto found = by_ends_.find(ends); found != by_ends_.end()) {
        TcpConnection& connection = **found;
        if (!segment->opens() || !connection.is_new_start(*segment)) {
            connection.receive(*segment, now);
            return;
        }
        connection.end();
        remove(connection);
    }
    if (segment->opens() && !segment->has(TcpSegment::Rst)) {
        receive_first(packet, ends, *segment, now);
    } else if (!segment->has(TcpSegment::Rst)) {
        if (segment->has(TcpSegment::Ack))
            send_reset(ends, segment->acknowledgement, {}, true);
        else
            send_reset(ends, 0, segment->end(), true);
    }
}

void Netstack::Core::receive_first(const IpPacket& packet, const TcpEnds& ends,
                                   const TcpSegment& segment, Time now) {
    if (all_.size() >= settings_.most_connections && !make_room()) {
        ++refused_.connections;
        return;
    }
    switch (host_.admit(ends.peer, ends.own)) {
        case Host::Admission::Accept:
            add(ends, settings_.congestion, &segment, packet.dscp, now);
            break;
        case Host::Admission::Refuse:
            send_reset(ends, 0, segment.end(), true);
            break;
        case Host::Admission::Ignore:
            break;
    }
}

void Netstack::Core::receive_icmp(const IpPacket& packet) {
    if (is_echo_request(packet)) {
        host_.received_echo_request(packet);
        return;
    }
    if (!has_right_icmp_checksum(packet)) return;
    const auto complaint = read_tcp_complaint(packet);
    if (!complaint) return;
    const auto found = by_ends_.find(TcpEnds{complaint->source, complaint->destination});
    if (found == by_ends_.end()) return;
    if (complaint->mtu)
        (*found)->path_is_narrower(*complaint->mtu, complaint->sequence);
    else
        (*found)->path_refuses(complaint->kind, complaint->sequence);
}

TcpConnection& Netstack::Core::add(const TcpEnds& ends, Congestion congestion,
                                   const TcpSegment* syn, uint8_t dscp, Time now) {
    // Grows with time, so that segments of an earlier connection don't fit (RFC
    // 6528).
    const auto first = static_cast<uint32_t>(sequence_hash_(ends) + now / 4);
    auto connection = std::make_shared<TcpConnection>(*this, ends, settings_.mtu, congestion, first,
                                                      syn, dscp, now);
    TcpConnection& added = *connection;
    added.place = all_.size();
    all_.push_back(std::move(connection));
    by_ends_.insert(&added);
    added.timer = added.next_deadline();
    timers_.add(added);
    if (syn)
        unanswered_.push_back(added.shared_from_this());
    else
        schedule(added);
    return added;
}

void Netstack::Core::remove(TcpConnection& connection) {
    by_ends_.erase(&connection);
    timers_.remove(connection);
    const size_t place = connection.place;
    const auto removed = std::exchange(all_[place], std::move(all_.back()));
    all_.pop_back();
    if (place < all_.size()) all_[place]->place = place;
    connection.leave_stack();
}

// Gives up a connection that nobody misses: one that is over, else one that has
// not begun.
bool Netstack::Core::make_room() {
    static constexpr size_t kMostLookedAt = 64;
    const auto is_over = [](State state) {
        return state == State::TimeWait || state == State::Closed;
    };
    const auto has_not_begun = [](State state) { return state == State::SynReceived; };
    const auto give_up_first = [this](auto is_right) {
        for (size_t i = 0; i < std::min(all_.size(), kMostLookedAt); ++i) {
            next_to_look_at_ = (next_to_look_at_ + 1) % all_.size();
            TcpConnection& connection = *all_[next_to_look_at_];
            if (!is_right(connection.state())) continue;
            connection.end();
            remove(connection);
            return true;
        }
        return false;
    };
    return give_up_first(is_over) || give_up_first(has_not_begun);
}

void Netstack::Core::update_timer(TcpConnection& connection) {
    const Time next = connection.next_deadline();
    if (next < connection.timer) timers_.move_forward(connection, next);
}

std::optional<Clock::time_point> Netstack::Core::serve(Clock::time_point time) {
    const Time now = since_start(time);
    is_busy_ = true;
    has_called_ = false;
    resets_left_ = kMostResets;
    while (timers_.first() <= now) {
        TcpConnection& connection = timers_.front();
        const Time next = connection.next_deadline();
        if (next <= now) schedule(connection);
        timers_.move_back(connection, next <= now ? kNever : next);
    }
    // Whoever opens thousands gets his answers by and by: else what others send would wait behind
    // all that follows them.
    constexpr size_t kMostAnswers = 32;
    for (size_t answers = 0; answers < kMostAnswers && !unanswered_.empty();) {
        TcpConnection& connection = *unanswered_.front();
        if (connection.is_in_stack()) {
            schedule(connection);
            ++answers;
        }
        unanswered_.pop_front();
    }
    // Between the turns, the answers are read to what has been sent: else they get lost, or seem to
    // have taken long.
    constexpr size_t kMost = 1024 * 1024;
    constexpr size_t kMostOfOne = 32 * 1024;  // until it stands behind the others again
    sent = 0;
    bool has_room = true;
    std::swap(scheduled_, serving_);
    std::shared_ptr<TcpConnection> filled_link;
    for (size_t i = 0; i < serving_.size(); ++i) {
        const std::shared_ptr<TcpConnection> connection = serving_[i];
        connection->is_scheduled = false;
        if (!connection->is_in_stack()) continue;
        const bool has_turn = has_room && sent < kMost;
        turn_end = sent + kMostOfOne;
        const bool wants_more = !has_turn || !connection->serve(now);
        if (connection->state() == State::Closed) {
            remove(*connection);
            continue;
        }
        if (!has_turn) {
            schedule(*connection);
        } else if (wants_more && sent >= turn_end) {
            connection->is_scheduled = true;
            serving_.push_back(connection);
        } else if (wants_more) {
            has_room = false;
            filled_link = connection;
        }
        update_timer(*connection);
    }
    if (filled_link) schedule(*filled_link);
    serving_.clear();
    is_busy_ = false;

    Time next = timers_.first();
    if (has_room && !(scheduled_.empty() && unanswered_.empty())) next = now;
    if (next == kNever) return {};
    return time + std::chrono::microseconds(next - std::min(next, now));
}

Result<TcpSocket> Netstack::Core::connect(const TcpEnds& ends, Clock::time_point now,
                                          Congestion congestion) {
    if (all_.size() >= settings_.most_connections) return fail(ErrorKind::OutOfResources);
    if (has_connection(ends)) return fail(ErrorKind::AddressInUse);
    return TcpSocket(add(ends, congestion, nullptr, 0, since_start(now)).shared_from_this());
}

void Netstack::Core::reset_all() {
    is_busy_ = true;
    while (!all_.empty()) {
        all_.back()->reset(ErrorKind::ConnectionReset);
        remove(*all_.back());
    }
    is_busy_ = false;
}

void Netstack::Core::send_reset(const TcpEnds& ends, uint32_t sequence,
                                std::optional<uint32_t> acknowledgement, bool is_answer) {
    if (is_answer && resets_left_ == 0) return;
    resets_left_ -= is_answer;
    const TcpSegment segment{
        .source_port = ends.own.port,
        .destination_port = ends.peer.port,
        .sequence = sequence,
        .acknowledgement = acknowledgement.value_or(0),
        .flags = static_cast<uint8_t>(TcpSegment::Rst | (acknowledgement ? TcpSegment::Ack : 0))};
    const size_t ip_size = ip_header_size(ends.own.ip);
    std::array<uint8_t, 40 + TcpSegment::kMostHeader> buffer;
    const std::span tcp = std::span(buffer).subspan(ip_size).first<TcpSegment::kMostHeader>();
    const size_t size = segment.write_header(tcp);
    write_ip_header(buffer, ends.own.ip, ends.peer.ip, kTcp, size);
    Checksum sum;
    sum.add_pseudo_header(ends.own.ip, ends.peer.ip, kTcp, size);
    sum.add(tcp.first(size));
    write_big_endian(sum.value(), tcp.subspan(16, 2));
    const std::array<Bytes, 1> piece{std::span(buffer).first(ip_size + size)};
    (void)link.send({piece,
                     piece[0].size(),
                     kTcp,
                     static_cast<uint8_t>(ip_size),
                     static_cast<uint8_t>(ip_size + size),
                     {}});
}

Netstack::Netstack(Settings settings, Link& link, Host& host, std::optional<uint64_t> seed)
    : core_(std::make_unique<Core>(settings, link, host, seed)) {}

Netstack::~Netstack() = default;

void Netstack::receive(Bytes packet, Offload offload, Clock::time_point now) {
    core_->receive(packet, nullptr, offload, now);
}

void Netstack::receive(Buffer& packet, Offload offload, Clock::time_point now) {
    core_->receive(packet.data(), &packet, offload, now);
}

std::optional<Clock::time_point> Netstack::serve(Clock::time_point now) {
    return core_->serve(now);
}

Result<TcpSocket> Netstack::connect(const SocketAddress& source, const SocketAddress& destination,
                                    Clock::time_point now, Congestion congestion) {
    return core_->connect({source, destination}, now, congestion);
}

bool Netstack::has_connection(const SocketAddress& own, const SocketAddress& peer) const {
    return core_->has_connection({own, peer});
}

void Netstack::reset_all() {
    core_->reset_all();
}

size_t Netstack::connections() const {
    return core_->connections();
}

const Netstack::Refused& Netstack::refused() const {
    return core_->refused();
}

}  // namespace torvale::netstack
