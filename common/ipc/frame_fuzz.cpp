/*
 * Feeds one stream to the frame reader twice, in small steps and in one piece, and stops at an
 * assertion if the results differ.
 */
#include <cassert>

#include "ipc/frame.h"

using namespace torvale;

// The first byte cuts the stream into steps; the messages found must not depend on it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    auto read_all = [](Bytes stream, size_t step) {
        ipc::FrameReader reader(64);
        std::string found;
        while (!stream.empty()) {
            Bytes bytes = stream.first(std::min(step, stream.size()));
            stream = stream.subspan(bytes.size());
            while (auto frame = reader.read(bytes)) {
                const auto* message = std::get_if<std::string>(&*frame);
                assert(!message || message->size() <= 64);
                found += message ? *message + '|' : "too long|";
            }
            // read() returns nothing only once it has used up all it was given.
            assert(bytes.empty());
        }
        return found;
    };
    const Bytes stream(data + 1, size - 1);
    // The steps are from 1 to 256 bytes, never 0, which would not get on.
    assert(read_all(stream, data[0] + 1) == read_all(stream, size));
    return 0;
}
