#include "net/kept_buffers.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace torvale {

void keep(std::deque<Buffer>& unread, Buffer data) {
    if (data.size() < data.capacity() / 4)
        keep_copy(unread, data.data());
    else if (!data.empty())
        unread.push_back(std::move(data));
}

void keep_copy(std::deque<Buffer>& unread, Bytes data) {
    while (!data.empty()) {
        if (unread.empty() || unread.back().free_space().empty())
            unread.push_back(Buffer::take(std::bit_ceil(std::max<size_t>(data.size(), 512))));
        const auto room = unread.back().free_space();
        const size_t size = std::min(room.size(), data.size());
        std::ranges::copy(data.first(size), room.data());
        unread.back().fill(size);
        data = data.subspan(size);
    }
}

}  // namespace torvale
