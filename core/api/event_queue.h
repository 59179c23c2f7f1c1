#pragma once

#include <deque>
#include <string>

#include "async/sync.h"
#include "ipc/method.h"
#include "rpc/api.h"

namespace torvale {

// Items on their way to one subscriber, who may be slow: its method's class decides what is then
// thrown away.
class EventQueue : public rpc::ItemStream {
  public:
    EventQueue(ipc::StreamClass overflow, size_t capacity)
        : overflow_(overflow), capacity_(capacity) {}

    void push(std::string json);
    void close();  // what is queued still arrives

    std::optional<Next> take() override;
    Task<> wait() override;

  private:
    const ipc::StreamClass overflow_;
    const size_t capacity_;
    std::deque<std::string> items_;
    uint64_t lost_ = 0;  // before the first of them
    bool has_overflowed_ = false;
    bool has_told_ = false;  // the subscriber that it has
    bool is_closed_ = false;
    WaitList changed_;
};

}  // namespace torvale
