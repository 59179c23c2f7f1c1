#include "proxy/ssr/chain_sizes.h"

#include <algorithm>

namespace torvale::ssr {
namespace {

size_t any_padding(Numbers& numbers, size_t data) {
    const size_t limit = data > 1300 ? 31 : data > 900 ? 127 : data > 400 ? 521 : 1021;
    return numbers.next() % limit;
}

std::vector<size_t> draw_sizes(Numbers& numbers, size_t count) {
    std::vector<size_t> sizes(count);
    for (size_t& size : sizes) {
        size = numbers.next() % 2340;
        if (size >= 2040) size -= 2040;
        size %= 1440;
    }
    std::ranges::sort(sizes);
    return sizes;
}

size_t count_below(const std::vector<size_t>& sizes, size_t size) {
    return size_t(std::ranges::lower_bound(sizes, size) - sizes.begin());
}

}  // namespace

size_t plain_chain_padding(Numbers& numbers, size_t data) {
    return data > 1440 ? 0 : any_padding(numbers, data);
}

ChainSizes::ChainSizes(Bytes server_key) {
    Numbers numbers(server_key.first(std::min<size_t>(server_key.size(), 16)));
    first_ = draw_sizes(numbers, numbers.next() % 8 + 4);
    second_ = draw_sizes(numbers, numbers.next() % 16 + 8);
}

size_t ChainSizes::padding(Numbers& numbers, size_t data, size_t overhead) const {
    if (data >= 1440) return 0;
    const size_t least = data + overhead;
    const size_t one = count_below(first_, least) + numbers.next() % first_.size();
    if (one < first_.size()) return first_[one] - least;
    const size_t step = numbers.next() % second_.size();
    const size_t other = count_below(second_, least) + step;
    if (other < second_.size()) return second_[other] - least;
    return step < second_.size() - 1 ? 0 : any_padding(numbers, data);
}

}  // namespace torvale::ssr
