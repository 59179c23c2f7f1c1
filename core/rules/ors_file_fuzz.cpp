#include <zstd.h>

#include <cstdint>
#include <cstdlib>
#include <string>

#include "rules/ors_file.h"

namespace torvale {
namespace {

constexpr uint64_t kLimit = 1 << 20;

// What can be read can be searched, and reads the same when it is written again.
void check(std::string_view file) {
    auto set = read_ors(file, {}, kLimit);
    if (!set) return;
    if (auto* domains = std::get_if<DomainSet>(&set->content)) {
        const bool matches = domains->matches("a.example.cn");
        (void)domains->patterns(kLimit);
        auto again = read_ors(write_ors(*domains, 1), {}, 2 * kLimit);
        if (!again || std::get<DomainSet>(again->content).matches("a.example.cn") != matches)
            abort();
    } else {
        const auto& addresses = std::get<IpRangeSet>(set->content);
        auto again = read_ors(write_ors(addresses, 1), {}, 2 * kLimit);
        if (!again || std::get<IpRangeSet>(again->content).ranges().v4 != addresses.ranges().v4)
            abort();
    }
}

}  // namespace
}  // namespace torvale

// The input once as a file and once as the content of one: compressed bytes are hard to hit.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    torvale::check({reinterpret_cast<const char*>(data), size});
    std::string file(ZSTD_compressBound(size), 0);
    file.resize(ZSTD_compress(file.data(), file.size(), data, size, 1));
    torvale::check(file);
    return 0;
}
