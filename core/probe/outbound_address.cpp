#include "probe/outbound_address.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "async/race.h"
#include "async/task_set.h"
#include "base/address.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kPatience = 800ms;
constexpr size_t kMostBytes = 4096;

bool is_public(const IpAddress& ip) {
    static const IpNetwork kShared = *IpNetwork::parse("100.64.0.0/10");
    static const IpAddress kEverybody = *IpAddress::parse("255.255.255.255");
    return !ip.is_local_network() && !kShared.contains(ip) && ip != kEverybody;
}

Task<std::optional<AddressPage>> ask_page(const AskWeb* ask, std::string url) {
    WebAnswer answer = co_await (*ask)({.url = url, .most = kMostBytes});
    if (answer.status != 200 || !tells_public_address(answer.body)) co_return std::nullopt;
    co_return AddressPage{std::move(url), std::move(answer)};
}

}  // namespace

bool tells_public_address(std::string_view text) {
    constexpr std::string_view kLetters =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789.:";
    for (size_t at = text.find_first_of(kLetters); at != text.npos;) {
        const size_t end = std::min(text.find_first_not_of(kLetters, at), text.size());
        const auto ip = IpAddress::parse(text.substr(at, end - at));
        if (ip && is_public(*ip)) return true;
        at = text.find_first_of(kLetters, end);
    }
    return false;
}

Task<Result<AddressPage>> find_outbound_address(std::vector<std::string> urls, AskWeb ask) {
    TaskSet<std::optional<AddressPage>> asked;
    auto next = urls.begin();
    const auto ask_next = [&] {
        if (next != urls.end()) asked.start(ask_page(&ask, std::move(*next++)));
    };
    ask_next();
    for (auto due = Clock::now() + kPatience; asked.is_owed(); ask_next()) {
        auto outcome = co_await race(asked.next(), sleep(due - Clock::now()));
        if (outcome.index() == 1)
            due += kPatience;
        else if (auto& found = std::get<0>(outcome).second)
            co_return *std::move(found);
    }
    co_return fail(ErrorKind::NotFound, "no page tells the address");
}

}  // namespace torvale
