#include "realm/shared_port.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "async/race.h"
#include "log/log.h"
#include "realm/punch.h"
#include "realm/stun.h"

namespace torvale::realm {
namespace {

constexpr auto kAfterwards = std::chrono::seconds(5);

}  // namespace

Task<Result<DatagramBatch>> SharedPort::Answers::receive() {
    DatagramBatch batch;
    batch.push_back(std::move(*co_await arrived.receive()));
    co_return batch;
}

void SharedPort::take_out(DatagramBatch& batch) {
    std::erase_if(batch, [this](Datagram& datagram) { return take(datagram); });
}

bool SharedPort::take(Datagram& datagram) {
    const Bytes bytes = datagram.data.data();
    if (is_stun_message(bytes)) {
        answers_.arrived.try_send(std::move(datagram));
        return true;
    }
    for (Meeting& meeting : meetings_)
        if (read_punch(bytes, meeting.secret)) {
            meeting.arrived.try_send(std::move(datagram));
            return true;
        }
    return false;
}

Task<Result<std::vector<SocketAddress>>> SharedPort::ask_stun_servers(
    std::vector<SocketAddress> servers) {
    const auto turn = co_await asking_.lock();
    while (answers_.arrived.try_receive()) {
    }
    co_return co_await realm::ask_stun_servers(&answers_, std::move(servers));
}

Task<Result<>> SharedPort::hear_peer(Meeting* meeting, bool* is_reached) {
    for (;;) {
        const Datagram punch = std::move(*co_await meeting->arrived.receive());
        silent_.erase(punch.peer.socket()->ip);
        if (!std::exchange(*is_reached, true))
            log_debug("hysteria2 realm punch succeeded with {}", punch.peer.text());
        if (read_punch(punch.data.data(), meeting->secret) != Punch::Probe) continue;
        DatagramBatch answer;
        answer.push_back({make_punch(Punch::Answer, meeting->secret), punch.peer});
        CO_TRY(co_await answers_.send_batch(std::move(answer)));
    }
}

Task<> SharedPort::punch(std::vector<SocketAddress> targets, PunchSecret secret,
                         Clock::duration limit) {
    if (targets.empty()) co_return;
    const auto meeting = meetings_.emplace(meetings_.end(), secret);
    const struct Registered {
        ~Registered() { all->erase(place); }

        std::list<Meeting>* all;
        std::list<Meeting>::iterator place;
    } registered{&meetings_, meeting};

    bool is_reached = false;
    (void)co_await race(hear_peer(&*meeting, &is_reached),
                        probe(std::move(targets), secret, limit, &is_reached));
}

bool SharedPort::may_probe(const IpAddress& ip) {
    static constexpr auto kRemembered = std::chrono::minutes(1);
    constexpr int kMostProbes = 40;  // enough for each port that a NAT may have given
    std::erase_if(silent_, [](const auto& probed) {
        return Clock::now() - probed.second.since >= kRemembered;
    });
    return silent_[ip].count++ < kMostProbes;
}

// One probe opens the way; the others keep it open, and hardly ever have to do more.
Task<> SharedPort::probe(std::vector<SocketAddress> targets, PunchSecret secret,
                         Clock::duration limit, const bool* is_reached) {
    const auto end = Clock::now() + limit;
    for (Clock::duration pause = kProbeInterval; !*is_reached && Clock::now() < end; pause *= 2) {
        std::vector<SocketAddress> few;
        std::ranges::copy_if(targets, std::back_inserter(few),
                             [this](const SocketAddress& target) { return may_probe(target.ip); });
        if (!few.empty() && !co_await answers_.send_batch(make_probes(few, secret))) co_return;
        co_await sleep(std::min(pause, end - Clock::now()));
    }
    if (*is_reached) co_await sleep(kAfterwards);
}

}  // namespace torvale::realm
