/*
 * Carries calls and events over one link to a core. open() starts run() and greets the core; run()
 * reads and writes at the same time until either breaks or the connection is ended. Calls put
 * frames into outbox_ for the writer, and take() matches what is read to a Request by its id or to
 * a subscription by its number. The first reason to end is kept in reason_, and those who wait are
 * woken to see it.
 */
#include "link/core_connection.h"

#include <fmt/format.h>

#include "async/fd_io.h"
#include "async/race.h"
#include "base/number.h"
#include "link/core_stream.h"
#include "log/log.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kHelloLimit = 10s;

// Waits for so long, but counts only time in which this program got to run itself. Where the
// computer sleeps or is very busy, it's not the core's fault that it doesn't answer.
Task<> be_patient(Clock::duration time) {
    constexpr auto kStep = 250ms;
    while (time > 0s) {
        const auto start = Clock::now();
        co_await sleep(kStep);
        // A step of 250 ms counts if it took less than 500: 8 s are 32 such steps, and an hour
        // asleep within one step counts nothing.
        if (Clock::now() - start < 2 * kStep) time -= kStep;
    }
}

Error refusal_from(const json::Raw& error) {
    auto read = json::read<ipc::ApiError>(error.text);
    if (!read) return read.error().while_doing("read why the core refused");
    return {ErrorKind::Other, std::make_shared<CoreRefusal>(*std::move(read))};
}

}  // namespace

Error unreadable(const ipc::Method& method, const Error& error) {
    return Error(ErrorKind::InvalidData,
                 fmt::format("what {} gave can't be read: {}", method.name, error.text()));
}

Task<Result<std::shared_ptr<CoreConnection>>> CoreConnection::open(std::unique_ptr<Fd> link,
                                                                   TaskScope scope) {
    // Closes the connection on every early way out, such as a failed greeting or a dropped task;
    // the exchange at the end empties it, so success leaves the connection open.
    struct CloseUnlessOpen {
        std::shared_ptr<CoreConnection> core{new CoreConnection};
        ~CloseUnlessOpen() {
            if (core) core->close();
        }
    } guard;
    // Has to be started before the greeting, since it is what sends the call and reads the answer.
    scope.spawn_until_cancelled(run(guard.core, std::move(link)));
    guard.core->hello_ = CO_TRY(co_await guard.core->call<ipc::CoreHello>(
        {.protocol = {1, 1}, .client = {"vorpane", ""}}, kHelloLimit));
    co_return std::exchange(guard.core, {});
}

Task<Error> CoreConnection::ended() {
    while (!reason_)
        co_await ended_.wait();
    co_return *reason_;
}

Task<> CoreConnection::silent(Clock::duration often, Clock::duration patience) {
    for (;;) {
        co_await sleep(often);
        // Whatever the call gives, even an error, leads to another round; only lost patience ends
        // this.
        const auto answer = co_await race(call<ipc::CoreLastWarnings>(), be_patient(patience));
        if (answer.index() == 1) co_return;
    }
}

void CoreConnection::end(Error reason) {
    // A later reason is ignored, so all hear the first.
    if (reason_) return;
    reason_ = std::move(reason);
    for (const auto& [id, request] : requests_)
        request->arrived_.wake_all();
    for (const auto& [number, subscription] : subscriptions_)
        subscription->arrived_.wake_all();
    ended_.wake_all();
}

// requests_ holds plain pointers, so a request takes itself out. If it was sent and not answered,
// as after a timeout, the core is told to cancel it.
CoreConnection::Request::~Request() {
    core_->requests_.erase(id_);
    if (is_open_)
        core_->notify(ipc::kCancel, json::write(ipc::CancelParams{json::Value(int64_t(id_))}));
}

Task<Result<std::string>> CoreConnection::Request::answer(std::optional<json::Raw> params,
                                                          Clock::duration limit) {
    if (core_->reason_) co_return fail(*core_->reason_);
    id_ = ++core_->last_id_;
    // A refused send leaves is_open_ false, so no cancel follows. Registering after it is early
    // enough, as nothing is awaited in between and no answer can be read before.
    CO_TRY(core_->send({.id = id_, .method = std::string(method_), .params = std::move(params)}));
    is_open_ = true;
    core_->requests_[id_] = this;
    if (!co_await timeout(limit, answered()))
        co_return fail(ErrorKind::TimedOut, fmt::format("the core didn't answer {}", method_));
    if (!answer_) co_return fail(*core_->reason_);
    is_open_ = false;
    co_return *std::move(answer_);
}

Task<> CoreConnection::Request::answered() {
    while (!answer_ && !core_->reason_)
        co_await arrived_.wait();
}

Result<> CoreConnection::send(const ipc::Call& message) {
    std::string frame = ipc::frame_of(message);
    // The four bytes in front of a message don't count: with a limit of 1000, a frame of 1004
    // passes and one of 1005 doesn't.
    if (const size_t size = frame.size() - 4; size > hello_.limits.max_message)
        return fail(ErrorKind::InvalidInput,
                    fmt::format("{} is {} bytes, more than the {} that the core takes",
                                message.method, size, hello_.limits.max_message));
    outbox_.push_back(std::move(frame));
    written_.wake_one();
    return {};
}

void CoreConnection::notify(std::string_view method, std::string params) {
    if (!reason_) (void)send({.method = std::string(method), .params = {{std::move(params)}}});
}

Task<> CoreConnection::run(std::shared_ptr<CoreConnection> self, std::unique_ptr<Fd> link) {
    struct End {
        CoreConnection& core;
        ~End() { core.close(); }  // also when the program ends
    } end{*self};
    auto broken = race(self->read_all(link.get()), self->write_all(link.get()));
    // ended() is in the race so that an end from elsewhere stops both loops, which use `link` only
    // while this task holds it.
    auto outcome = co_await race(self->ended(), std::move(broken));
    if (auto* which = std::get_if<1>(&outcome))
        self->end(std::visit([](Error& error) { return std::move(error); }, *which));
}

Task<Error> CoreConnection::write_all(Fd* link) {
    for (;;) {
        while (outbox_.empty())
            co_await written_.wait();
        // Taken out before the wait, since calls may add to outbox_ meanwhile.
        const std::string frame = std::move(outbox_.front());
        outbox_.pop_front();
        if (auto sent = co_await send_all(link, as_bytes(frame)); !sent)
            co_return sent.error().while_doing("write to the core");
    }
}

Task<Error> CoreConnection::read_all(Fd* link) {
    ipc::FrameReader frames(ipc::kLargestFromCore);
    std::vector<uint8_t> room(64 << 10);
    for (;;) {
        const auto count = co_await read_some(link, room);
        if (!count) co_return count.error().while_doing("read from the core");
        if (*count == 0) co_return Error(ErrorKind::NotConnected, "the core has closed its link");
        Bytes bytes = Bytes(room).first(*count);
        while (auto frame = frames.read(bytes)) {
            auto* text = std::get_if<std::string>(&*frame);
            // Being too long ends the link, while a message that merely can't be parsed is logged
            // and skipped.
            if (!text) co_return Error(ErrorKind::InvalidData, "a message of the core is too long");
            // Those behind a long one wait for it, so that events stay in order.
            if (auto message = co_await json::read_aside<ipc::FromCore>(std::move(*text)))
                take(*std::move(message));
            else
                log_error("a message of the core can't be read: {}", message.error().text());
            // Lets other tasks run between the messages of a long burst.
            co_await Yield{};
        }
    }
}

void CoreConnection::take(ipc::FromCore message) {
    if (message.method) {
        // Events are the only calls taken from the core; others, and events for subscriptions that
        // have gone, are dropped.
        if (*message.method != ipc::kEvent || !message.params) return;
        const auto found = subscriptions_.find(message.params->sub);
        if (found == subscriptions_.end()) return;
        found->second->events_.push_back(*std::move(message.params));
        found->second->arrived_.wake_all();
        return;
    }
    const auto id = message.id ? parse_number<uint64_t>(message.id->text) : std::nullopt;
    if (!id) {
        if (message.error)
            log_warning("the core refused a message that belongs to no call: {}",
                        refusal_from(*message.error).text());
        return;
    }
    const auto found = requests_.find(*id);
    if (found == requests_.end()) return;  // nobody waits for it any more
    Request& request = *found->second;
    // Taken out first, so a second answer with this id finds nobody.
    requests_.erase(found);
    // A reply with neither error nor result counts as a JSON null.
    if (message.error)
        request.answer_ = fail(refusal_from(*message.error));
    else
        request.answer_ = message.result ? std::move(message.result->text) : "null";
    request.arrived_.wake_all();
}

}  // namespace torvale
