#include "net/kept_buffers.h"

#include <algorithm>
#include <utility>

namespace torvale {

void keep(std::deque<Buffer>& unread, Buffer data) {
    if (data.size() >= data.capacity() / 4) {
        if (!data.empty()) unread.push_back(std::move(data));
        return;
    }
    Bytes left = data.data();
    while (!left.empty()) {
        if (unread.empty() || unread.back().free_space().empty())
            unread.push_back(Buffer::take(std::max<size_t>(left.size(), 512)));
        const auto room = unread.back().free_space();
        const size_t size = std::min(room.size(), left.size());
        std::ranges::copy(left.first(size), room.data());
        unread.back().fill(size);
        left = left.subspan(size);
    }
}

}  // namespace torvale
