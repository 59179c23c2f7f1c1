#include "script_worker/gunzip.h"

#include <zlib.h>

#include <algorithm>

namespace torvale::script_worker {

std::optional<std::vector<uint8_t>> gunzip(std::vector<uint8_t> packed, uint64_t most) {
    constexpr int kGzipAlone = 16 + MAX_WBITS;
    z_stream stream{};
    if (inflateInit2(&stream, kGzipAlone) != Z_OK) return {};
    stream.next_in = packed.data();
    stream.avail_in = uInt(packed.size());
    std::vector<uint8_t> bytes;
    int state = Z_OK;
    while (state == Z_OK && bytes.size() <= most) {
        const size_t done = bytes.size();
        const size_t room = std::min<uint64_t>(64 * 1024 + done, most + 1 - done);
        bytes.resize(done + room);
        stream.next_out = bytes.data() + done;
        stream.avail_out = uInt(room);
        state = inflate(&stream, Z_NO_FLUSH);
        bytes.resize(bytes.size() - stream.avail_out);
    }
    inflateEnd(&stream);
    if (state != Z_STREAM_END || bytes.size() > most) return {};
    return bytes;
}

}  // namespace torvale::script_worker
