#pragma once

#include <vector>

#include "netstack/tcp_connection.h"

namespace torvale::netstack {

// All connections by the time at which they want to be served, as a heap in
// which each knows its place. A connection whose time moves back stays where it
// is until the old time has come: most timers are moved far more often than
// they fire.
class TimerQueue {
  public:
    void add(TcpConnection& connection);
    void remove(TcpConnection& connection);

    Time first() const { return heap_.empty() ? kNever : heap_.front()->timer; }
    TcpConnection& front() { return *heap_.front(); }
    void move_forward(TcpConnection& connection, Time time);
    void move_back(TcpConnection& connection, Time time);

  private:
    void put(size_t place, TcpConnection* connection) {
        heap_[place] = connection;
        connection->timer_place = place;
    }
    void rise(size_t place);
    void sink(size_t place);

    std::vector<TcpConnection*> heap_;
};

}  // namespace torvale::netstack
