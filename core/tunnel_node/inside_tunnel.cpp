#include "tunnel_node/inside_tunnel.h"

#include <chrono>
#include <utility>

#include "async/race.h"
#include "tunnel_node/session_stream.h"

namespace torvale {
namespace {

using SessionPtr = std::shared_ptr<TunnelSession>;

class TunnelFlow final : public PacketSession {
  public:
    TunnelFlow(std::unique_ptr<PacketSession> below, SessionPtr session)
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
    return std::make_unique<TunnelFlow>(std::move(flow), std::move(session));
}

}  // namespace torvale
