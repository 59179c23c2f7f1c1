#include "net/write_for.h"

#include <utility>

#include "async/race.h"

namespace torvale {
namespace {

Task<> until_left(Stream* client) {
    constexpr auto kBetweenLooks = std::chrono::seconds(30);
    constexpr auto kForTheRest = std::chrono::seconds(60);  // a slow destination may still take it
    do
        co_await sleep(kBetweenLooks);
    while (!co_await client->has_left());
    co_await sleep(kForTheRest);
}

Task<Result<>> finish(Stream* client, Task<Result<>> write) {
    auto outcome = co_await race(std::move(write), until_left(client));
    if (outcome.index() == 1) co_return fail(ErrorKind::ConnectionReset);
    co_return std::get<0>(std::move(outcome));
}

}  // namespace

Task<Result<>> write_for(Stream& client, Task<Result<>> write) {
    if (write.await_ready()) return write;
    return finish(&client, std::move(write));
}

}  // namespace torvale
