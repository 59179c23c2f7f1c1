/*
 * Wraps waiting on a list or an event in a coroutine.
 */
#include "async/wait_for.h"

namespace torvale {

Task<> wait_for(WaitList* list) {
    co_await list->wait();
}

Task<> wait_for(Event* event) {
    co_await event->wait();
}

}  // namespace torvale
