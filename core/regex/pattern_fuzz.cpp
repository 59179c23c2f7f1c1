#include "regex/pattern.h"
#include "regex/pattern_index.h"

using namespace torvale;

// Bytes up to the first line feed are the pattern, up to the second the replacement, then the text.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    const size_t first = std::min(input.find('\n'), size);
    const size_t second = std::min(input.find('\n', first + 1), size);
    const auto pattern = Pattern::compile(input.substr(0, first), Letters::AnyCase);
    if (!pattern || second == size) return 0;
    const std::string_view replacement = input.substr(first + 1, second - first - 1);
    const std::string_view text = input.substr(second + 1);
    (void)pattern->replace(text, replacement, 10000);

    const std::string_view exact = input.substr(0, first);
    if (const auto same = Pattern::compile(exact); same && same->matches(text))
        if (PatternIndex({&exact, 1}).find_candidates(text).empty()) abort();
    return 0;
}
