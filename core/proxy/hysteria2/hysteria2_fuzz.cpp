#include <cstdlib>

#include "http/file_rules.h"
#include "http/http3.h"
#include "proxy/hysteria2/protocol.h"

using namespace torvale;

// Messages in pieces of 64 bytes, and what strangers say to the web site.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const Bytes all(data, size);
    FragmentTable fragments;
    for (size_t at = 0; at < size; at += 64) {
        const Bytes piece = all.subspan(at, std::min<size_t>(64, size - at));
        auto fragment = hysteria2::read_message(Buffer::copy_of(piece));
        if (!fragment) continue;
        const auto whole = fragments.take(std::move(*fragment));
        if (whole && whole->data.size() > size) std::abort();
    }
    const auto answer = hysteria2::read_connect_answer(all);
    if (answer && *answer && **answer > size) std::abort();
    const auto range = http::read_range(as_text(all), 1000);
    if (range.start + range.length > 1000) std::abort();
    if (const auto fields = http::unpack_fields(all))
        (void)http::judge_conditions("GET", *fields, std::chrono::sys_seconds{});
    return 0;
}
