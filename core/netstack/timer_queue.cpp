#include "netstack/timer_queue.h"

namespace torvale::netstack {

void TimerQueue::add(TcpConnection& connection) {
    heap_.push_back(&connection);
    rise(heap_.size() - 1);
}

void TimerQueue::remove(TcpConnection& connection) {
    const size_t place = connection.timer_place;
    TcpConnection* last = heap_.back();
    heap_.pop_back();
    if (last == &connection) return;
    put(place, last);
    rise(place);
    sink(last->timer_place);
}

void TimerQueue::move_forward(TcpConnection& connection, Time time) {
    connection.timer = time;
    rise(connection.timer_place);
}

void TimerQueue::move_back(TcpConnection& connection, Time time) {
    connection.timer = time;
    sink(connection.timer_place);
}

void TimerQueue::rise(size_t place) {
    TcpConnection* const moving = heap_[place];
    for (; place > 0 && moving->timer < heap_[(place - 1) / 2]->timer; place = (place - 1) / 2)
        put(place, heap_[(place - 1) / 2]);
    put(place, moving);
}

void TimerQueue::sink(size_t place) {
    TcpConnection* const moving = heap_[place];
    for (size_t child; (child = 2 * place + 1) < heap_.size(); place = child) {
        if (child + 1 < heap_.size() && heap_[child + 1]->timer < heap_[child]->timer) ++child;
        if (moving->timer <= heap_[child]->timer) break;
        put(place, heap_[child]);
    }
    put(place, moving);
}

}  // namespace torvale::netstack
