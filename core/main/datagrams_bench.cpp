// What it costs to carry datagrams to a server and the answers back: the core as a SOCKS5 proxy
// beside a forwarder that takes and sends each datagram with a call of its own. The time is the
// processor time of the forwarding process alone; the client and the server run in this one.
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <netinet/udp.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <thread>

namespace torvale {
namespace {

constexpr size_t kPayload = 1200;
constexpr int kBurst = 100;
constexpr int kMostUnderWay = 4 * kBurst;
constexpr int kMostSegments = 50;  // that fit in one message
constexpr int kRoom = 8 << 20;

template <class T>
T check(T result, const char* what) {
    if (result < 0) throw std::system_error(errno, std::generic_category(), what);
    return result;
}

class Socket {
  public:
    explicit Socket(int type) : fd_(check(socket(AF_INET, type | SOCK_CLOEXEC, 0), "socket")) {}
    Socket(const Socket&) = delete;
    ~Socket() { close(fd_); }

    int get() const { return fd_; }

    void set(int level, int option, int value) {
        check(setsockopt(fd_, level, option, &value, sizeof value), "setsockopt");
    }

    uint16_t bind() {
        sockaddr_in own{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof own;
        check(::bind(fd_, reinterpret_cast<sockaddr*>(&own), size), "bind");
        getsockname(fd_, reinterpret_cast<sockaddr*>(&own), &size);
        return ntohs(own.sin_port);
    }

    bool connect(uint16_t port) {
        const sockaddr_in peer{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
        return ::connect(fd_, reinterpret_cast<const sockaddr*>(&peer), sizeof peer) == 0;
    }

  private:
    int fd_;
};

// One end of the traffic, with or without the system's help for many datagrams at once.
class End : public Socket {
  public:
    explicit End(bool offload) : Socket(SOCK_DGRAM), offload_(offload) {
        set(SOL_SOCKET, SO_RCVBUFFORCE, kRoom);
        set(SOL_SOCKET, SO_SNDBUFFORCE, kRoom);
        if (offload) set(SOL_UDP, UDP_GRO, 1);
    }

    // How many datagrams came at once; `peer` is who sent them.
    int receive(sockaddr_in& peer) {
        iovec whole{data_, sizeof data_};
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))];
        msghdr message{&peer, sizeof peer, &whole, 1, control, sizeof control, 0};
        const ssize_t size = check(recvmsg(get(), &message, 0), "receive");
        segment_ = int(size);
        for (cmsghdr* note = CMSG_FIRSTHDR(&message); note; note = CMSG_NXTHDR(&message, note))
            std::memcpy(&segment_, CMSG_DATA(note), sizeof segment_);
        return size == 0 ? 0 : int(size) / segment_;
    }

    // Those received last, or as many like the first one.
    void send(int count, const sockaddr_in* peer) {
        const int at_once = offload_ ? kMostSegments : 1;
        for (int sent = 0; sent < count; sent += at_once) {
            const int now = std::min(at_once, count - sent);
            iovec whole{data_, size_t(now * segment_)};
            alignas(cmsghdr) char control[CMSG_SPACE(sizeof(uint16_t))]{};
            msghdr message{.msg_iov = &whole, .msg_iovlen = 1};
            if (peer) message.msg_name = const_cast<sockaddr_in*>(peer);
            if (peer) message.msg_namelen = sizeof *peer;
            if (now > 1) {
                message.msg_control = control;
                message.msg_controllen = sizeof control;
                auto* note = CMSG_FIRSTHDR(&message);
                *note = {CMSG_LEN(sizeof(uint16_t)), SOL_UDP, UDP_SEGMENT};
                const auto segment = uint16_t(segment_);
                std::memcpy(CMSG_DATA(note), &segment, sizeof segment);
            }
            check(sendmsg(get(), &message, 0), "send");
        }
    }

    // The next ones to send are all alike: a header and zeros.
    void fill(const std::string& header) {
        segment_ = int(header.size() + kPayload);
        for (int i = 0; i < kMostSegments; ++i)
            std::ranges::copy(header, data_ + i * segment_);
    }

  private:
    const bool offload_;
    int segment_ = 0;
    char data_[65535]{};
};

// Sends everything back, until it gets an empty datagram.
class Echo {
  public:
    explicit Echo(bool offload) : end_(offload), port_(end_.bind()), thread_([this] { run(); }) {}
    ~Echo() {
        Socket last(SOCK_DGRAM);
        last.connect(port_);
        send(last.get(), "", 0, 0);
        thread_.join();
    }

    uint16_t port() const { return port_; }

  private:
    void run() {
        sockaddr_in peer;
        while (const int count = end_.receive(peer))
            end_.send(count, &peer);
    }

    End end_;
    const uint16_t port_;
    std::thread thread_;
};

// A process that forwards; its processor time is what counts.
class Forwarder {
  public:
    template <class Run>
    explicit Forwarder(Run run) : pid_(check(fork(), "fork")) {
        if (pid_ == 0) {
            run();
            _exit(1);
        }
        clock_getcpuclockid(pid_, &clock_);
    }
    ~Forwarder() {
        kill(pid_, SIGKILL);
        waitpid(pid_, nullptr, 0);
    }

    double seconds() const {
        timespec used{};
        clock_gettime(clock_, &used);
        return double(used.tv_sec) + double(used.tv_nsec) * 1e-9;
    }

  private:
    const pid_t pid_;
    clockid_t clock_{};
};

void measure(benchmark::State& state, const Forwarder& forwarder, uint16_t port,
             const std::string& header) {
    End client(state.range(0));
    if (!client.connect(port)) throw std::runtime_error("nobody there");
    sockaddr_in peer;
    int under_way = 0;
    for (auto _ : state) {
        const double before = forwarder.seconds();
        client.fill(header);
        for (; under_way <= kMostUnderWay - kBurst; under_way += kBurst)
            client.send(kBurst, nullptr);
        while (under_way > kMostUnderWay - kBurst)
            under_way -= client.receive(peer);
        state.SetIterationTime(forwarder.seconds() - before);
    }
    state.SetItemsProcessed(state.iterations() * kBurst);
}

void forward(int from, int to) {
    char data[2000];
    for (;;)
        (void)send(to, data, size_t(recv(from, data, sizeof data, 0)), 0);
}

void single_calls(benchmark::State& state) {
    const Echo server(state.range(0));
    Socket near(SOCK_DGRAM), far(SOCK_DGRAM);
    for (Socket* socket : {&near, &far})
        socket->set(SOL_SOCKET, SO_RCVBUFFORCE, kRoom);
    const uint16_t port = near.bind();
    far.connect(server.port());
    const Forwarder forwarder([&] {
        sockaddr_in client;
        socklen_t size = sizeof client;
        auto* address = reinterpret_cast<sockaddr*>(&client);
        recvfrom(near.get(), nullptr, 0, MSG_PEEK, address, &size);
        connect(near.get(), address, size);
        std::thread(forward, far.get(), near.get()).detach();
        forward(near.get(), far.get());
    });
    measure(state, forwarder, port, "");
}
BENCHMARK(single_calls)->ArgName("offload")->Arg(1)->Arg(0)->UseManualTime();

void core(benchmark::State& state) {
    const Echo server(state.range(0));
    const auto self = std::filesystem::read_symlink("/proc/self/exe");
    std::string home = std::filesystem::temp_directory_path() / "datagrams-XXXXXX";
    if (!mkdtemp(home.data())) throw std::runtime_error("no folder");
    const uint16_t port = Socket(SOCK_STREAM).bind();
    std::ofstream(home + "/profile.yaml") << fmt::format("socks-port: {}\n", port);
    {
        const Forwarder forwarder([&] {
            const std::string program = self.parent_path() / "QuillmontCore";
            const std::string profile = home + "/profile.yaml";
            dup2(open("/dev/null", O_WRONLY), STDERR_FILENO);
            execl(program.c_str(), program.c_str(), "run", "-d", home.c_str(), "-c",
                  profile.c_str(), nullptr);
        });
        Socket control(SOCK_STREAM);
        while (!control.connect(port))
            usleep(10'000);
        const std::string hello("\5\1\0\5\3\0\1\0\0\0\0\0\0", 13);
        write(control.get(), hello.data(), hello.size());
        uint8_t reply[12];
        recv(control.get(), reply, sizeof reply, MSG_WAITALL);

        std::string header("\0\0\0\1\x7f\0\0\1", 8);
        header += char(server.port() >> 8);
        header += char(server.port());
        measure(state, forwarder, uint16_t(reply[10] << 8 | reply[11]), header);
    }
    std::filesystem::remove_all(home);
}
BENCHMARK(core)->ArgName("offload")->Arg(1)->Arg(0)->UseManualTime();

}  // namespace
}  // namespace torvale
