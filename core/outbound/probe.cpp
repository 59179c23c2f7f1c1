#include "outbound/probe.h"

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "http/client.h"
#include "log/log.h"

namespace torvale {
namespace {

using Millis = std::chrono::milliseconds;

Task<Result<uint16_t>> ask(http::Client* client) {
    http::Headers headers;
    headers.add("User-Agent", "Go-http-client/1.1");
    co_return CO_TRY(co_await client->ask("HEAD", std::move(headers))).status;
}

Task<Result<Health::Measured>> run(std::shared_ptr<Outbound> outbound, DialContext context,
                                   std::shared_ptr<TlsConnectors> tls, Probe probe) {
    const http::Url url = CO_TRY(http::Url::parse(probe.url));
    auto start = Clock::now();
    auto stream = CO_TRY(co_await outbound->dial_tcp(context, url.address()));
    const auto client =
        CO_TRY(co_await http::Client::connect(std::move(stream), url, {std::move(tls)}, context));
    uint16_t status = CO_TRY(co_await ask(client.get()));
    if (probe.unified) {
        const auto second_start = Clock::now();
        if (const auto second = co_await ask(client.get())) {
            status = *second;
            start = second_start;
        } else if (!url.tls) {
            log_warning(
                "{} failed to get the second response from {}: {}; HTTPS is more reliable "
                "for health checks",
                *outbound->node_info().name, probe.url, second.error().text());
        }
    }
    const auto elapsed = std::chrono::duration_cast<Millis>(Clock::now() - start);
    const bool accepted = probe.expected.empty() || contains(probe.expected, status);
    co_return Health::Measured{std::clamp(elapsed, Millis(1), Millis(65535)), accepted};
}

}  // namespace

Task<Result<Health::Measured>> measure_delay(std::shared_ptr<Outbound> outbound,
                                             std::shared_ptr<const DialServices> services,
                                             std::shared_ptr<TlsConnectors> tls, Probe probe) {
    const auto limit = probe.timeout;
    const auto deadline = Clock::now() + limit;
    DialContext context{.services = std::move(services),
                        .through_stranger = probe.through_stranger,
                        .deadline = deadline};
    auto result = co_await timeout(
        limit, run(std::move(outbound), std::move(context), std::move(tls), std::move(probe)));
    if (!result && Clock::now() >= deadline) co_return fail(ErrorKind::TimedOut);
    co_return result;
}

}  // namespace torvale
