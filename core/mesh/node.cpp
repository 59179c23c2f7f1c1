/*
 * Keeps one node's state on the main loop and carries its traffic. The library's events come in
 * through told(), which updates login_, addresses_ and trouble_; once both a library and addresses
 * are there, a VpnSession is opened over a Link. run() and the addresses may come in either order,
 * and the later of the two opens the session. request() and query_dns() are coroutines that
 * register a numbered Question and sleep until its answer, the deadline or stop().
 */
#include "mesh/node.h"

#include <utility>

#include "async/race.h"
#include "async/runtime.h"
#include "async/sync.h"
#include "json/value.h"
#include "log/log.h"

namespace torvale::mesh {
namespace {

constexpr uint16_t kPeerApiPort = 1;  // to which the library sends what is for the node itself

}  // namespace

// Carries a tunnel's packets to the library and back, until the tunnel is closed.
class Node::Link final : public PacketCarrier {
  public:
    explicit Link(std::shared_ptr<LibraryNode> library) : library_(std::move(library)) {}

    // Connections may hold the tunnel for longer than the node should live, so it's only the task
    // that holds the node.
    Task<> carry(std::shared_ptr<VpnStack> stack) override {
        // From here library_ is null, so a link can be carried only once. Both loops get raw
        // pointers, which hold because this frame keeps the library and the stack until the race
        // is over.
        const auto library = std::exchange(library_, nullptr);
        (void)co_await race(send(library.get(), stack.get()),
                            receive(library->ring(), stack.get()));
    }

    WaitList packets;
    WaitList room;

  private:
    Task<> send(const LibraryNode* library, VpnStack* stack) {
        for (;;) {
            const std::vector<Buffer> packets_out = co_await stack->packets_to_send();
            for (std::span<const Buffer> left = packets_out; !left.empty();) {
                const size_t taken = library->send(left);
                left = left.subspan(taken);
                // Only a take of 0 sleeps, as the library announces room just after a 0. If 200
                // packets are taken as 128 and then 72, the loop goes round twice without waiting.
                if (!taken) co_await room.wait();
            }
        }
    }

    Task<> receive(RxRingReader* ring, VpnStack* stack) {
        for (;;) {
            if (ring->drain([&](Bytes packet) { stack->receive(packet); })) {
                // Lets the loop's other tasks run between two drains, which a steady stream of
                // packets would otherwise hold up.
                co_await Yield{};
                continue;
            }
            // Where park() returns false there is no sleep and the ring is drained again at once.
            // Either way unpark() comes before the next drain.
            if (ring->park()) co_await packets.wait();
            ring->unpark();
        }
    }

    std::shared_ptr<LibraryNode> library_;
};

// One that waits for its answer.
struct Node::Question {
    // The map keeps this object's address, so a question must stay where it was built, in the
    // frame of the coroutine that asks, and the node must outlive it. However that frame ends, the
    // destructor removes the entry and a late answer finds nothing.
    Question(Questions& all, uint64_t own) : questions(all), number(own) {
        questions.emplace(number, this);
    }
    ~Question() { questions.erase(number); }

    static void answer(Questions& all, uint64_t number, Result<std::string> answer) {
        const auto found = all.find(number);
        if (found == all.end()) return;  // whoever asked has gone
        // Set before the gate opens, since wait() moves the reply out once it wakes.
        found->second->reply = std::move(answer);
        found->second->is_answered.open();
    }
    Task<Result<std::string>> wait() {
        co_await is_answered;
        co_return std::move(reply);
    }

    Questions& questions;
    const uint64_t number;
    Gate is_answered;
    // What the asker gets when stop() opens the gate without an answer.
    Result<std::string> reply = fail(ErrorKind::BrokenPipe);
};

void Node::run(std::shared_ptr<LibraryNode> library) {
    library_ = std::move(library);
    if (!addresses_) return;
    open_session();  // it was quicker than the call that started it
    changed();
}

void Node::stop() {
    // Goes first, so that nothing below can reach the owner. The session must close before
    // library_ is dropped, because close_session() uses it. A second call, as from the destructor,
    // finds no session and returns there before it would touch the null library_.
    owner_.reset();
    close_session();
    library_.reset();
    for (auto* questions : {&queries_, &requests_})
        for (const auto& [number, question] : *questions)
            question->is_answered.open();
}

void Node::changed() const {
    if (const auto owner = owner_.lock()) owner->node_changed();
}

void Node::packets_came() {
    // Without a link the wake is dropped. A later link doesn't need it, as receive() drains the
    // ring before it first sleeps.
    if (link_) link_->packets.wake_all();
}

void Node::room_came() {
    if (link_) link_->room.wake_all();
}

void Node::told(NodeEvent event, std::string text) {
    const auto owner = owner_.lock();
    if (!owner) return;
    switch (event) {
        case NodeEvent::State:
            return log_info("[Tailscale](TAILSCALE) state: {}", text);
        case NodeEvent::Login:
            return told_login(text);
        case NodeEvent::Addresses:
            return told_addresses(text);
        case NodeEvent::Info:
            return log_info("[Tailscale](TAILSCALE) {}", text);
        case NodeEvent::Warning:
            log_warning("[Tailscale](TAILSCALE) {}", text);
            // Stays until addresses come. The text is logged first because it's moved away here.
            trouble_ = std::move(text);
            return;
        case NodeEvent::Debug:
            return log_debug("[Tailscale](TAILSCALE) {}", text);
        case NodeEvent::Stopped:
            log_warning("[Tailscale](TAILSCALE) stopped: {}", text);
            return owner->node_failed(std::move(text));
        case NodeEvent::Netmap:
            return owner->netmap_came(std::move(text));
    }
}

void Node::told_login(const std::string& text) {
    auto report = json::read<LoginReport::Any>(text);
    if (!report)
        return log_warning("[Tailscale](TAILSCALE) bad login report: {}", report.error().text());
    if (const auto* ready = std::get_if<LoginReport::Ready>(&*report))
        log_warning("[Tailscale](TAILSCALE) to authenticate, visit: {}", ready->url);
    if (const auto* failed = std::get_if<LoginReport::Failed>(&*report))
        log_warning("[Tailscale](TAILSCALE) login failed: {}", failed->error);
    // A repeated report must not close anything or tell the owner again. After told_addresses()
    // has cleared login_, the same report counts as new.
    if (login_ == *report) return;
    login_ = std::move(*report);
    addresses_.reset();
    close_session();
    changed();
}

void Node::told_addresses(const std::string& text) {
    std::vector<IpAddress> addresses;
    if (const auto told = json::read<json::Value>(text))
        for (const char* family : {"ipv4", "ipv6"})
            if (const auto* address = told->find<std::string>(family))
                if (const auto ip = IpAddress::parse(*address)) addresses.push_back(*ip);
    trouble_.clear();
    login_.reset();
    // The same addresses told again leave a running session and its connections alone. The
    // families are read in a fixed order, so the order within the JSON doesn't matter to the
    // comparison.
    if (!session_ || addresses != addresses_) {
        addresses_ = std::move(addresses);
        if (library_) open_session();
    }
    changed();
}

// Needs library_ and addresses_ to be set. The old session goes first, since its link reads the
// same ring that the new one will.
void Node::open_session() {
    close_session();
    if (!library_->ring()) {
        log_warning("[Tailscale](TAILSCALE) RX ring unavailable; failing node");
        if (const auto owner = owner_.lock()) owner->node_failed("RX ring unavailable");
        return;
    }
    library_->ring()->reset();
    link_ = std::make_shared<Link>(library_);
    session_ = std::make_shared<VpnSession>(
        VpnSession::Settings{.stack = {.addresses = *addresses_}}, link_, scope_);
    library_->host().via().use_session(session_);
    // The session's stack keeps this handler and the node keeps the session, so a strong pointer
    // here would keep the node alive in a circle.
    session_->stack().listen(kPeerApiPort, [weak = weak_from_this()](std::unique_ptr<Stream> stream,
                                                                     SocketAddress peer) {
        const auto node = weak.lock();
        // An open session means that library_ and addresses_ are set: told_login() and stop()
        // close it in the same step that clears one of them. A peer whose family has no address
        // here loses its stream when the handler returns.
        if (!node || !node->session_) return;
        for (const IpAddress& own : *node->addresses_)
            if (own.family == peer.ip.family)
                return node->library_->serve(std::move(stream), {own, kPeerApiPort}, peer);
    });
}

void Node::close_session() {
    if (!session_) return;
    library_->host().via().use_session(nullptr);
    // session_ is already null while close() runs, so whatever that sets off finds no session
    // here.
    std::exchange(session_, nullptr)->close();
    link_.reset();
}

Task<Result<std::string>> Node::request(std::string text, Clock::time_point deadline) {
    if (!library_) co_return fail(ErrorKind::BrokenPipe);
    // Registered before the library hears of it, so that even an immediate answer finds it. Both
    // maps draw on one counter, so a number is never in both.
    Question question(requests_, last_question_++);
    // The task owns the text and a reference to the library, as it may still run after the
    // deadline has ended this coroutine. Both waits share one deadline: with 5 seconds to go, a
    // hand-over of 2 leaves 3 for the answer.
    CO_TRY(co_await within(deadline, run_blocking([library = library_, text = std::move(text),
                                                   number = question.number] {
                               return library->request(number, text);
                           })));
    co_return co_await within(deadline, question.wait());
}

Task<Result<std::string>> Node::query_dns(std::vector<uint8_t> query, Clock::time_point deadline) {
    if (!library_) co_return fail(ErrorKind::BrokenPipe);
    Question question(queries_, last_question_++);
    // Asks right on the main loop, unlike request(). On an error the coroutine ends here and the
    // question unregisters itself.
    CO_TRY(library_->query_dns(question.number, query));
    co_return co_await within(deadline, question.wait());
}

void Node::query_answered(uint64_t query, Result<std::string> answer) {
    Question::answer(queries_, query, std::move(answer));
}

void Node::request_done(uint64_t request, Result<std::string> answer) {
    Question::answer(requests_, request, std::move(answer));
}

void Node::link_changed() const {
    if (!library_) return;
    // The task holds its own reference, so the library outlasts a stop() that comes before it has
    // run.
    scope_.loop().runtime().blocking_pool().post([library = library_] { library->link_changed(); });
}

void Node::use(OwnSocketSettings sockets) const {
    if (library_) library_->host().use(std::move(sockets));
}

}  // namespace torvale::mesh
