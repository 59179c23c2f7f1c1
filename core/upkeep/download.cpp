#include "upkeep/download.h"

#include <fmt/format.h>

#include <utility>

#include "http/server.h"

namespace torvale {

Task<Result<FetchResponse>> download(std::shared_ptr<ResourceFetcher> fetcher, FetchRequest request,
                                     std::move_only_function<Task<Result<>>(Buffer)> sink) {
    if (!fetcher) co_return fail(ErrorKind::Unsupported, "nothing can be downloaded yet");
    co_return co_await fetcher->fetch(std::move(request), std::move(sink));
}

Result<> expect_success(const FetchResponse& response) {
    const uint16_t status = response.status;
    if (status / 100 == 2) return {};
    return fail(ErrorKind::Other, fmt::format("{} {}", status, http::reason_of(status)));
}

}  // namespace torvale
