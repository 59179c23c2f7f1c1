#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <expected>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "async/sync.h"
#include "async/task_scope.h"
#include "net/buffer.h"
#include "net/stream.h"

namespace torvale {

// What one client of an xhttp listener says in several requests: numbered packets, which may come
// in any order and more than once, or one request that lasts, or that after packets.
class XhttpSession {
  public:
    using Packet = std::deque<Buffer>;

    XhttpSession(std::string id, uint64_t number, size_t most_waiting)
        : id_(std::move(id)), number_(number), most_waiting_(most_waiting) {}

    // In their order; an empty buffer is the end.
    Task<Result<Buffer>> read();

    enum class Refusal : uint8_t { Closed, HasStream };

    // Waits while many others do. Gives how much more memory is kept now.
    Task<std::expected<int64_t, Refusal>> push(uint64_t number, Packet packet);

    // The rest comes in this one. False: it is too late for that.
    bool attach(std::shared_ptr<Stream> stream);

    // Calls this once the client has shown who it is, or now if it has.
    void when_proven(std::function<void()> tell);

    uint64_t packets_read() const { return next_; }
    bool has_more() const { return stream_ || packets_.contains(next_); }  // to be read
    bool is_closed() const { return is_closed_; }
    Task<> closed();

  private:
    friend class XhttpSessions;

    void close(bool forgets);  // what has come and wasn't read
    Task<Result<Buffer>> read_stream();

    const std::string id_;
    const uint64_t number_;
    const size_t most_waiting_;
    std::unordered_map<uint64_t, Packet> packets_;
    uint64_t next_ = 0;
    Packet current_;
    std::shared_ptr<Stream> stream_;
    bool is_closed_ = false;
    WaitList changed_;
    bool is_proven_ = false;
    std::vector<std::function<void()>> when_proven_;
};

// The sessions of one listener by the names that clients give them. Whoever hasn't proved himself
// yet costs little: all of them together may keep so much, and the oldest make way.
class XhttpSessions : public std::enable_shared_from_this<XhttpSessions> {
  public:
    explicit XhttpSessions(size_t most_waiting) : most_waiting_(most_waiting) {}
    ~XhttpSessions();

    void set_most_waiting(size_t packets) { most_waiting_ = packets; }  // of new ones, any thread

    enum class Refusal : uint8_t { Full, HasAnswers, Closed, HasStream };
    using Found = std::expected<std::shared_ptr<XhttpSession>, Refusal>;

    // The client wants its answers here. The session lives until they end.
    Found join(const std::string& id);

    // The rest of what it says is about to come in a stream.
    Found expect_stream(const std::string& id, const TaskScope& scope);

    // A packet is on its way, which may cost so much. Give it back by `settle`.
    Found expect(const std::string& id, size_t cost, const TaskScope& scope);
    void settle(const XhttpSession& session, size_t cost, int64_t kept);

    void prove(XhttpSession& session);                          // it costs nothing any more
    void remove(const std::shared_ptr<XhttpSession>& session);  // what it has said is still read
    bool has(const XhttpSession& session) const;
    bool is_pending(const XhttpSession& session) const {
        return pending_.contains(session.number_);
    }
    size_t charged() const { return charged_; }

  private:
    struct Pending {
        std::shared_ptr<XhttpSession> session;
        size_t cost;
        bool has_answers;
        Token expiry;
    };

    std::shared_ptr<XhttpSession> create(const std::string& id, size_t cost, bool has_answers);
    std::shared_ptr<XhttpSession> create(const std::string& id, size_t cost,
                                         const TaskScope& scope);
    bool make_room(size_t cost, const XhttpSession* asking);
    void give_back_cost(const XhttpSession& session);
    void forget(const XhttpSession& session);
    void evict(std::shared_ptr<XhttpSession> session);
    static Task<> expire(std::weak_ptr<XhttpSessions> self, std::weak_ptr<XhttpSession> session);

    std::atomic<size_t> most_waiting_;
    std::unordered_map<std::string, std::shared_ptr<XhttpSession>> sessions_;
    std::map<uint64_t, Pending> pending_;  // the oldest first
    uint64_t last_number_ = 0;
    size_t charged_ = 0;
};

// The sessions of all listeners, which outlast a profile that is applied anew. For any thread.
class XhttpSessionBook {
  public:
    std::shared_ptr<XhttpSessions> of(const std::string& listener, size_t most_waiting);

  private:
    std::mutex mutex_;
    std::map<std::string, std::weak_ptr<XhttpSessions>> listeners_;
};

}  // namespace torvale
