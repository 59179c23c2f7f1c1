#include "async/wait_for.h"

namespace torvale {

Task<> wait_for(WaitList* list) {
    co_await list->wait();
}

}  // namespace torvale
