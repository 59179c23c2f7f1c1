#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/sync.h"
#include "mesh/rx_ring.h"
#include "net/buffer.h"
#include "tailnet-node/settings.h"

namespace torvale::tailnet {

// Runs a node in the library as the core does, for programs that want to be a machine of the
// network themselves. Belongs to one loop.
class SmallHost {
  public:
    using Hear = std::function<void(NodeEvent, std::string_view)>;

    // Throws when the library refuses the node.
    SmallHost(const Settings& settings, Hear hear);
    ~SmallHost();

    // Waits until there are packets, and gives them where they lie.
    Task<> receive(std::function<void(Bytes)> deliver);
    void reset() { ring_->reset(); }  // as after a change of its addresses: what waits is lost

    Task<> send(std::vector<Buffer> packets, uint16_t segment_size = 0);

    // The answer to a request or to a DNS query, or the error's text.
    struct Answer {
        int32_t status = 0;
        std::string text;
    };
    Task<Answer> request(std::string text);
    Task<Answer> query(std::vector<uint8_t> message);

  private:
    struct Waiting {
        Answer answer;
        Gate is_there;
    };

    void post(std::function<void()> function) const;  // to the loop, for as long as this lives
    void answer(uint64_t number, int32_t status, std::string_view text);
    Task<Answer> wait_for(std::function<void(uint64_t)> ask);

    Loop& loop_;
    const std::shared_ptr<const char> alive_;
    const Hear hear_;
    TsnetCallbacks callbacks_{};
    int64_t node_ = 0;
    std::optional<mesh::RxRingReader> ring_;
    WaitList packets_;
    WaitList room_;
    std::map<uint64_t, Waiting*> waiting_;
    uint64_t last_number_ = 0;
};

}  // namespace torvale::tailnet
