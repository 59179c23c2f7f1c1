#pragma once

#include <functional>
#include <map>
#include <memory>
#include <random>
#include <vector>

#include "netstack/netstack.h"

namespace torvale::netstack::testing {

// What happens to packets on their way, each by a chance between 0 and 1.
struct Weather {
    std::chrono::microseconds delay{10'000};
    double loss = 0;
    double twice = 0;
    double late = 0;  // overtaken by others
    double damage = 0;
    size_t most_waiting = SIZE_MAX;  // for a slow line, in bytes
    double bytes_per_second = 0;     // 0: any number
};

class Wire;

// One host with a stack at an end of the wire.
class End final : public Link, public Host {
  public:
    End(Wire& wire, Settings settings, uint64_t seed)
        : stack(settings, *this, *this, seed), wire_(wire) {}

    Netstack stack;
    End* other = nullptr;
    std::vector<TcpSocket> accepted_sockets;
    std::vector<std::vector<uint8_t>> datagrams;
    Admission admission = Admission::Accept;
    size_t room = SIZE_MAX;  // packets that the link takes
    size_t sent = 0;
    size_t resets = 0;
    std::function<void(Bytes)> watch;

    bool send(const OutPacket& packet) override;
    Admission admit(const SocketAddress&, const SocketAddress&) override { return admission; }
    void accepted(TcpSocket socket) override { accepted_sockets.push_back(std::move(socket)); }
    void received(const UdpPacket& packet) override {
        datagrams.emplace_back(packet.payload.begin(), packet.payload.end());
    }
    void received_echo_request(const IpPacket& request) override { answer_echo(request, *this); }
    void has_work() override;

  private:
    Wire& wire_;
};

// Two stacks and all that lies between them, in a time of its own.
class Wire {
  public:
    explicit Wire(uint64_t seed, Weather w = {}, Settings settings = {})
        : weather(w),
          settings_(settings),
          random_(seed),
          near(*this, settings, seed),
          far(*this, settings, seed + 1) {
        near.other = &far;
        far.other = &near;
    }

    // Lets time pass, with a turn for the users after each event, until they say
    // that it is enough. False: it took longer.
    bool run(std::chrono::microseconds most, const std::function<bool()>& users);
    void run(std::chrono::microseconds time) {
        run(time, [] { return false; });
    }

    std::pair<TcpSocket, TcpSocket> connect(uint16_t port = 1000);

    Clock::time_point now{std::chrono::hours(1)};
    Weather weather;

  private:
    friend class End;

    struct Packet {
        End* to;
        std::vector<uint8_t> bytes;
        Offload offload;
    };

    void carry(End* to, const OutPacket& packet);

    const Settings settings_;
    std::mt19937_64 random_;
    std::multimap<Clock::time_point, Packet> under_way_;
    Clock::time_point line_free_at_[2];
    bool has_work_ = false;

  public:
    End near;
    End far;
};

inline constexpr SocketAddress kNear{{IpAddress::Family::V4, {10, 0, 0, 1}}, 1000};
inline constexpr SocketAddress kFar{{IpAddress::Family::V4, {10, 0, 0, 2}}, 80};

}  // namespace torvale::netstack::testing
