#include <utility>

#include "api/method.h"
#include "ipc/probes.h"
#include "probe/prober.h"

namespace torvale {
namespace {

using ipc::ApiResult;

Task<ApiResult<ipc::OutboundIp>> find_address(ApiContext* api, ipc::OutboundIpParams params) {
    co_return co_await api->engine->prober().find_address(std::move(params));
}

Task<ApiResult<ipc::ServiceList>> check_services(ApiContext* api, ipc::ServicesParams params) {
    co_return co_await api->engine->prober().check_services(std::move(params));
}

}  // namespace

SERVE(ProbeOutboundIp, find_address);
SERVE(ProbeServices, check_services);

}  // namespace torvale
