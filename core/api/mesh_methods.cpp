#include "ipc/mesh.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "api/method.h"
#include "mesh/mesh.h"

namespace torvale {
namespace {

using ipc::ApiResult;

constexpr const char* kCapability = "mesh.tailscale";

ipc::ApiError mesh_error(const Error& error) {
    if (error.kind == ErrorKind::TimedOut) return {ipc::Timeout{}, error.text()};
    return {ipc::Unavailable{kCapability}, error.text()};
}

Result<std::shared_ptr<mesh::MeshSlot>> find_slot(const ApiContext& api) {
    if (const auto& slot = api.engine->mesh().slot()) return slot;
    return fail(ErrorKind::NotConnected, "tailscale mesh is not running");
}

ipc::MeshInfo status_of(const ApiContext& api) {
    const auto& slot = api.engine->mesh().slot();
    return slot ? slot->status() : ipc::MeshInfo{.state = ipc::MeshState::Stopped};
}

Task<ApiResult<ipc::MeshInfo>> status(ApiContext* api, ipc::MeshParams) {
    co_return status_of(*api);
}

class MeshStream final : public rpc::ItemStream {
  public:
    explicit MeshStream(ApiContext& api) : api_(api), last_(json::write(status_of(api))) {}

    std::string snapshot() const { return last_; }

    std::optional<Next> take() override {
        const ipc::MeshInfo now = status_of(api_);
        std::string text = json::write(now);
        if (text == last_) return {};
        last_ = std::move(text);
        return rpc::Item{ipc::write_item<ipc::MeshWatch>(now)};
    }
    Task<> wait() override { return api_.engine->mesh().status_changed(); }

  private:
    ApiContext& api_;
    std::string last_;
};

Task<ApiResult<rpc::Subscription>> watch(ApiContext* api, ipc::MeshWatchParams) {
    auto stream = std::make_unique<MeshStream>(*api);
    std::string first = stream->snapshot();
    co_return rpc::Subscription{std::move(stream), std::move(first)};
}

Task<ApiResult<>> log_in(ApiContext* api, ipc::MeshParams) {
    const auto slot = CO_TRY(api_result(find_slot(*api), mesh_error));
    co_return api_result(co_await slot->log_in(), mesh_error);
}

Task<ApiResult<>> log_out(ApiContext* api, ipc::MeshParams) {
    const auto slot = CO_TRY(api_result(find_slot(*api), mesh_error));
    co_return api_result(co_await slot->log_out(), mesh_error);
}

Task<ApiResult<>> choose_exit_node(ApiContext* api, ipc::MeshExitNodeParams params) {
    const auto slot = CO_TRY(api_result(find_slot(*api), mesh_error));
    co_return api_result(co_await slot->choose_exit_node(std::move(params.exit_node)), mesh_error);
}

ipc::MeshPingResult view_of(const mesh::PingReply& reply) {
    ipc::MeshPingResult result{.latency_us = uint64_t(reply.latency_ms * 1000)};
    if (!reply.endpoint.empty())
        result.path = "direct", result.via = reply.endpoint;
    else if (!reply.peer_relay.empty())
        result.path = "peer", result.via = reply.peer_relay;
    else
        result.path = "relay", result.via = reply.derp;
    return result;
}

Task<ApiResult<ipc::MeshPingResult>> ping(ApiContext* api, ipc::MeshPingParams params) {
    const auto ip = IpAddress::parse(params.addr);
    if (!ip) co_return fail(ipc::ApiError(ipc::InvalidParams{"addr"}, "not an IP address"));
    if (params.timeout_ms == 0)
        co_return fail(ipc::ApiError(ipc::InvalidParams{"timeoutMs"}, "must be positive"));
    const uint32_t limit = std::min(params.timeout_ms, 30'000u);
    const auto failed = [&](const Error& error) {
        if (error.kind == ErrorKind::TimedOut)
            return fail(ipc::ApiError(ipc::Timeout{limit}, error.text()));
        return fail(ipc::ApiError(ipc::Unavailable{params.addr}, error.text()));
    };
    const auto slot = find_slot(*api);
    if (!slot) co_return failed(slot.error());
    const auto reply = co_await (*slot)->ping(*ip, Clock::now() + std::chrono::milliseconds(limit));
    if (!reply) co_return failed(reply.error());
    co_return view_of(*reply);
}

}  // namespace

SERVE(MeshStatus, status);
SERVE(MeshWatch, watch);
SERVE(MeshSetExitNode, choose_exit_node);
SERVE(MeshLogout, log_out);
SERVE(MeshLogin, log_in);
SERVE(MeshPing, ping);

}  // namespace torvale
