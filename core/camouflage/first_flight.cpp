#include "camouflage/first_flight.h"

#include <utility>
#include <variant>

#include "async/race.h"
#include "net/prefixed_stream.h"
#include "tls13/client_hello.h"

namespace torvale {

Task<Result<std::optional<FirstFlight>>> hear_client(Stream* client,
                                                     std::unique_ptr<Stream>* site) {
    std::vector<uint8_t> heard;
    for (size_t needed = 1;;) {
        auto first = co_await race(client->read(), (*site)->read());
        if (first.index() == 1) {
            Buffer answer = CO_TRY(std::get<1>(std::move(first)));
            *site = with_prefix(std::move(answer), std::move(*site));
            co_return std::nullopt;
        }
        const Buffer data = CO_TRY(std::get<0>(std::move(first)));
        if (data.empty()) co_return std::nullopt;
        CO_TRY(co_await (*site)->write(data.data()));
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
