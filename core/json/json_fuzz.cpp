#include <cassert>

#include "json/json.h"
#include "json/value.h"

using namespace torvale;

// Whatever is read is written so that it reads the same again, and has the length that was
// measured.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string_view text(reinterpret_cast<const char*>(data), size);
    auto value = json::read<json::Value>(text);
    if (!value) return 0;
    assert(json::read<json::Raw>(text));
    std::string written = json::write(*value);
    assert(written.size() == json::size(*value));
    assert(json::read<json::Value>(written).value() == *value);
    return 0;
}
