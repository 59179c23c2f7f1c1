#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/value_range.h"
#include "options/xhttp_form.h"

namespace torvale {

// The server's side of the xhttp transport. Empty texts are not given.
struct XhttpListener {
    enum class Mode : uint8_t { Auto, StreamUp, StreamOne, PacketUp };

    std::string path;
    std::string host;
    Mode mode = Mode::Auto;
    ValueRange padding_bytes;
    XhttpForm form;
    bool no_sse_header = false;
    ValueRange stream_up_seconds;
    ValueRange max_buffered_posts;
    ValueRange max_post_bytes;
};

// Reads the block `xhttp-config`. Absent: there is none that says where to listen.
std::optional<XhttpListener> read_xhttp_listener(SectionReader& reader);

}  // namespace torvale
