#include "vpn/connect_inside.h"

#include <chrono>
#include <utility>

#include "async/race.h"
#include "vpn/session_stream.h"

namespace torvale {
namespace {

using SessionPtr = std::shared_ptr<VpnSession>;

class VpnFlow final : public PacketSession {
  public:
    VpnFlow(std::unique_ptr<PacketSession> below, SessionPtr session)
        : session_(std::move(session)), below_(std::move(below)) {}

    Task<Result<>> send(DatagramBatch batch) override { return below_->send(std::move(batch)); }
    Task<Result<DatagramBatch>> receive() override { return below_->receive(); }

  private:
    const SessionPtr session_;
    const std::unique_ptr<PacketSession> below_;
};

Task<> doubt_later(SessionPtr session) {
    constexpr auto kPatience = std::chrono::seconds(2);
    co_await sleep(kPatience);
    if (const auto carrier = session->carrier()) carrier->doubt();
    co_await Token().wait();
}

}  // namespace

Task<Result<std::unique_ptr<Stream>>> connect_inside(SessionPtr session, SocketAddress to) {
    auto outcome =
        co_await race(session->stack().connect(to, session->congestion()), doubt_later(session));
    auto stream = CO_TRY(std::get<0>(std::move(outcome)));
    co_return std::make_unique<SessionStream>(std::move(stream), std::move(session));
}

Result<std::unique_ptr<PacketSession>> open_udp_inside(SessionPtr session) {
    auto flow = TRY(session->stack().open_udp());
    return std::make_unique<VpnFlow>(std::move(flow), std::move(session));
}

}  // namespace torvale
