#include "camouflage/first_flight.h"

#include <chrono>
#include <utility>
#include <variant>

#include "async/race.h"
#include "net/prefixed_stream.h"
#include "tls13/client_hello.h"

namespace torvale {

namespace {

// Any site waits for longer. One that ends before can't be reached, which must not keep members
// out.
constexpr auto kPatience = std::chrono::seconds(5);

}  // namespace

Task<Result<std::optional<FirstFlight>>> hear_client(Stream* client,
                                                     std::unique_ptr<Stream>* site) {
    const auto until = Clock::now() + kPatience;
    bool has_site = true;
    std::vector<uint8_t> heard;
    for (size_t needed = 1;;) {
        Buffer data;
        if (has_site) {
            auto first = co_await race(client->read(), (*site)->read());
            if (first.index() == 1) {
                auto answer = std::get<1>(std::move(first));
                has_site = (answer && !answer->empty()) || Clock::now() >= until;
                if (!has_site) continue;
                *site = with_prefix(CO_TRY(std::move(answer)), std::move(*site));
                co_return std::nullopt;
            }
            data = CO_TRY(std::get<0>(std::move(first)));
        } else {
            data = CO_TRY(co_await timeout(until - Clock::now(), client->read()));
        }
        if (data.empty()) co_return std::nullopt;
        has_site = has_site && co_await (*site)->write(data.data());
        heard.insert(heard.end(), data.data().begin(), data.data().end());
        if (heard.size() < needed) continue;

        auto found = find_hello(heard);
        if (std::holds_alternative<NoHello>(found)) co_return std::nullopt;
        if (const auto* unfinished = std::get_if<UnfinishedHello>(&found)) {
            needed = unfinished->bytes;
            continue;
        }
        auto& hello = std::get<FoundHello>(found);
        co_return FirstFlight{std::move(hello.message),
                              Buffer::copy_of(Bytes(heard).subspan(hello.end))};
    }
}

}  // namespace torvale
