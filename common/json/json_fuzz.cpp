/*
 * Feeds arbitrary bytes to the JSON reader and asserts that whatever it accepts survives being
 * written and read again. The input is taken first as raw JSON, then as a free value and as a
 * recursive record. Neither of the latter two may accept a text that the raw reading refused.
 */
#include <cassert>

#include "json/json.h"
#include "json/value.h"

using namespace torvale;

namespace {

struct Leaf {
    std::string text;

    void describe(json::Record& record) {
        record.constant("type", "leaf");
        record("text", text);
    }
};

struct Tree {
    std::vector<std::variant<Tree, Leaf>> children;
    std::map<std::string, int8_t> numbers;
    std::optional<json::Raw> raw;

    void describe(json::Record& record) {
        record.constant("type", "tree");
        record("children", children);
        record.unless_empty("numbers", numbers);
        record("raw", raw);
    }
};

// Whatever is read is written so that it reads the same again, and has the length that was
// measured.
template <class T>
bool check(std::string_view text) {
    const auto value = json::read<T>(text);
    if (!value) return false;
    const std::string written = json::write(*value);
    assert(written.size() == json::size(*value));
    // The second writing is compared with the first, not with the input, whose white space may
    // differ.
    assert(json::write(json::read<T>(written).value()) == written);
    return true;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    const bool is_json = check<json::Raw>(text);
    assert(!check<json::Value>(text) || is_json);
    assert(!check<Tree>(text) || is_json);
    return 0;
}
