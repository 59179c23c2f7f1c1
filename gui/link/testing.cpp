/*
 * Plays the core's side of the link inside the test's process. Each start makes a State, shared by
 * the Process that the GUI holds, the task that serves the link and the fake itself. That task
 * connects to the GUI's socket, proves that it knows the token, and then passes each message to
 * take. Subscriptions are answered there at once, other calls by a task of their own with the
 * handler the test has set. Whatever ends the process goes through State::die, which also cancels
 * these tasks.
 */
#include "link/testing.h"

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "async/fd_io.h"
#include "async/race.h"
#include "ipc/endpoint.h"
#include "ipc/frame.h"
#include "ipc/handshake.h"
#include "ipc/methods.h"
#include "platform/local_socket.h"

namespace torvale::testing {

// One of its processes, with the link to the GUI.
struct FakeCore::State {
    struct Subscription {
        uint64_t number;
        std::string method;
    };

    FakeCore& fake;
    Token token;  // cancelled with the process
    std::optional<std::string> end;
    WaitList ended;
    std::unique_ptr<Fd> link;
    std::map<std::string, Subscription> subscriptions;  // by the ids of their requests
    uint64_t last_subscription = 0;

    // Only the first end counts. A Process dropped after a stop calls this again with "killed",
    // and neither the reason nor the count of running cores may change then. The end is set before
    // the waiters wake, as they look at it. There is no link yet if the core never connected.
    void die(std::string how) {
        if (end) return;
        end = std::move(how);
        --fake.running;
        if (link) shutdown(link->get(), SHUT_RDWR);
        token.cancel();
        ended.wake_all();
    }

    template <class Message>
    void send(const Message& message) {
        const std::string frame = ipc::frame_of(message);
        // Nothing waits for room here, so a frame must fit into the socket's buffer as a whole.
        // MSG_NOSIGNAL turns the signal for a closed link into a result of -1, which aborts as
        // well.
        if (::send(link->get(), frame.data(), frame.size(), MSG_NOSIGNAL) != ssize_t(frame.size()))
            std::abort();  // a test sends more than a socket holds
    }
};

class FakeCore::Process : public CoreProcess {
  public:
    // The owner is read before the state is moved away, because members are initialized in the
    // order of their declaration, not of this list. Keep owner_ declared first.
    explicit Process(std::shared_ptr<State> state)
        : owner_(state->fake.owner), state_(std::move(state)) {}
    ~Process() override { state_->die("killed"); }

    CoreOwner owner() const override { return owner_; }
    // The test's own pid, so a signal sent to it would hit the test.
    pid_t pid() const override { return getpid(); }
    Task<std::string> ended() override {
        while (!state_->end)
            co_await state_->ended.wait();
        co_return *state_->end;
    }
    Task<Result<>> stop() override {
        // With ignores_stop the wait goes on until something else ends the process, such as kill()
        // or FakeCore::die().
        if (!state_->fake.ignores_stop) state_->die("exit code: 0");
        (void)co_await ended();
        co_return Result<>{};
    }
    Task<Result<>> kill() override {
        state_->die("signal: 9");
        co_return Result<>{};
    }

  private:
    const CoreOwner owner_;
    const std::shared_ptr<State> state_;
};

FakeCore::FakeCore(TaskScope scope) : scope_(std::move(scope)) {
    // The GUI's side and serve both look for the socket in this folder, so the fake has to exist
    // before the Core under test starts.
    setenv("XDG_RUNTIME_DIR", runtime_folder_.path.c_str(), 1);
    // Gives the hello a usable answer by default; a test replaces it by calling answer for the
    // same method.
    answer<ipc::CoreHello>([](const ipc::HelloParams&) {
        return ipc::HelloResult{.limits = {.max_message = ipc::kLargestToCore}};
    });
}

FakeCore::~FakeCore() {
    // The serving task and the State refer to this object, so the newest process must end before
    // it goes.
    if (process_) process_->die("the test is over");
}

Task<Result<std::unique_ptr<CoreProcess>>> FakeCore::start(Request request) {
    // A failure here returns before anything is counted or made, so `started` tells of real starts
    // only.
    if (before_start) CO_TRY(co_await before_start(request));
    ++started;
    ++running;
    process_ = std::make_shared<State>(*this);
    scope_.with_token(process_->token).spawn_until_cancelled(serve(process_, std::move(request)));
    co_return std::make_unique<Process>(process_);
}

// Needs a start before it, and hang_up also a core that has connected, as there is no process or
// link until then.
void FakeCore::die(std::string how) {
    process_->die(std::move(how));
}

void FakeCore::hang_up() {
    shutdown(process_->link->get(), SHUT_RDWR);
}

void FakeCore::send(std::string_view method, ipc::Event event) {
    // One method may have several subscriptions. Each gets the same event under its own number,
    // and without any nothing is sent.
    for (const auto& [request, subscription] : process_->subscriptions) {
        if (subscription.method != method) continue;
        event.sub = subscription.number;
        process_->send(ipc::EventNotification{event});
    }
}

Task<> FakeCore::serve(std::shared_ptr<State> process, Request request) {
    // The process counts as running but never connects, which leaves the GUI to its own time
    // limit.
    if (is_silent) co_return;
    const auto where = ipc::read_endpoint(request.address, ipc::runtime_folder());
    auto connected = connect_locally(std::get<ipc::SocketPath>(*where).path);
    if (!connected) co_return process->die("exit code: 1");
    process->link = std::make_unique<Fd>(connected->release());
    Fd* link = process->link.get();

    const ipc::CoreHandshake handshake(request.token);
    (void)co_await send_all(link, ipc::frame_of(handshake.opening()));
    // The answer has a fixed size behind the 4 bytes that open its frame, so it can be read
    // without a FrameReader. Those 4 bytes are skipped below.
    std::array<uint8_t, 4 + sizeof(ipc::GuiAnswer)> answered;
    if (!co_await read_exactly(link, answered)) co_return process->die("exit code: 1");
    ipc::GuiAnswer answer;
    std::ranges::copy(std::span(answered).subspan(4), answer.begin());
    const auto proof = handshake.finish(answer);
    if (!proof) co_return process->die("exit code: 1");
    (void)co_await send_all(link, ipc::frame_of(*proof));

    // A read may bring part of a message or several at once. The reader keeps what is incomplete,
    // and the inner loop takes out all that are whole before more is read.
    ipc::FrameReader frames(ipc::kLargestToCore);
    std::vector<uint8_t> room(64 << 10);
    for (;;) {
        const auto count = co_await read_some(link, room);
        // The GUI closed the link, or hang_up did. The process isn't marked as ended by that.
        if (!count || *count == 0) co_return;
        Bytes bytes = Bytes(room).first(*count);
        while (auto frame = frames.read(bytes)) {
            std::string& text = std::get<std::string>(*frame);
            ipc::Request message = *ipc::read_request(text);
            if (message.method != ipc::CoreLastWarnings::kMethod.name)
                messages.push_back(std::move(text));
            take(process, std::move(message));
        }
    }
}

void FakeCore::take(const std::shared_ptr<State>& process, ipc::Request message) {
    // A message without an id expects no answer. The one kind that has an effect is a cancel,
    // which finds its subscription by the id's JSON text, the same key that was stored when it was
    // opened.
    if (!message.id) {
        if (message.method == ipc::kCancel)
            process->subscriptions.erase(
                json::write(json::read<ipc::CancelParams>(message.params->text)->id));
        return;
    }
    if (message.method != ipc::CoreLastWarnings::kMethod.name) calls.push_back(*message.method);
    const ipc::Method* method = ipc::find_method(*message.method);
    if (method && method->kind == ipc::MethodKind::Stream) {
        // Numbers start at 1 and aren't used again within one process, so a late event can't be
        // taken for one of a newer subscription.
        const uint64_t number = ++process->last_subscription;
        process->subscriptions[message.id->text] = {number, *message.method};
        ipc::Subscription opened{number};
        if (const auto found = snapshots_.find(*message.method); found != snapshots_.end())
            opened.snapshot = found->second;
        process->send(ipc::Answer{.id = *message.id, .result = json::Raw{json::write(opened)}});
    } else {
        // A task of its own, so that a slow handler doesn't hold up the messages behind it.
        // Answers may therefore leave in another order than their calls came.
        scope_.with_token(process->token).start_until_cancelled(reply(process, std::move(message)));
    }
}

Task<> FakeCore::reply(std::shared_ptr<State> process, ipc::Request request) {
    ipc::Answer answer{.id = *request.id};
    if (const auto found = handlers_.find(*request.method); found != handlers_.end()) {
        auto result = co_await found->second(std::move(request.params));
        if (result)
            answer.result = json::Raw{*std::move(result)};
        else
            answer.error = std::move(result).error();
    } else {
        answer.result.emplace();
    }
    process->send(answer);
}

}  // namespace torvale::testing
