#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "async/sync.h"
#include "async/task_scope.h"
#include "net/standstill.h"
#include "proxy/mieru/segment_reader.h"
#include "proxy/mieru/session.h"
#include "proxy/mieru/shared_link.h"

namespace torvale::mieru {

// One end of a connection whose segments arrive by themselves, whole and in order. All of this
// belongs to the main loop.
class StreamLink final : public SharedLink, public std::enable_shared_from_this<StreamLink> {
  public:
    // What only one of the two ends does.
    struct Client {
        Wear wear;
    };
    struct Server {
        std::function<void(std::unique_ptr<Stream>)> accept;  // takes the sessions of the client
        Clock::duration idle_limit;                           // 0: none
    };
    using End = std::variant<Client, Server>;

    // `reader` reads from the connection.
    StreamLink(std::unique_ptr<Stream> connection, SegmentReader reader,
               std::unique_ptr<Sealer> sealer, End end, TaskScope scope);

    // Lives on by itself until the connection ends or somebody closes it. A server's link has heard
    // the client's first segment before.
    void start();
    void start(Segment first);

    Result<std::unique_ptr<Stream>> open() override;
    bool is_closed() const override { return closed_.is_cancelled(); }
    bool has_sessions() const override { return !sessions_.empty(); }
    bool takes_more() const override;
    const Wear& wear() const override { return std::get<Client>(end_).wear; }
    void close() override { closed_.cancel(); }

  private:
    struct Open;
    struct Write {
        bool in_pieces;
        std::vector<uint8_t> bytes = {};
        size_t answers = 0;
    };

    Task<> run();
    Task<> wait_until_idle();
    Clock::duration idle_left() const;

    Task<Result<>> take_segments();
    Task<Result<>> take(Segment segment);
    Task<> deliver(std::shared_ptr<Open> session, Buffer payload);
    void accept(Segment opening);

    Task<Result<>> write(std::shared_ptr<Open> session, Bytes data);
    void end(Open& session);
    void remove(uint32_t session);
    void add(SegmentHead head, Bytes payload = {}, bool in_low_entropy = false);
    Task<> wait_for_room();
    Task<> wait_for_answers();
    Task<Result<>> write_segments();
    Task<Result<>> write_in_pieces(Bytes bytes);

    const std::unique_ptr<Stream> connection_;
    SegmentReader reader_;
    const std::unique_ptr<Sealer> sealer_;
    std::optional<NonceRun> nonces_;  // of what this end sends
    End end_;
    const Role role_;
    const TaskScope scope_;
    const Token closed_;

    const std::shared_ptr<Stock> stock_ = std::make_shared<Stock>();
    std::map<uint32_t, std::shared_ptr<Open>> sessions_;
    std::set<uint32_t> closing_;  // those that ended here, until the peer has said that it knows

    std::deque<Write> writes_;   // not begun yet
    size_t unsent_ = 0;          // bytes, with those that are under way
    size_t unsent_answers_ = 0;  // to openings and closings
    WaitList changed_;
    Standstill reading_;
    Standstill writing_;
    Clock::time_point last_used_ = Clock::now();
};

}  // namespace torvale::mieru
