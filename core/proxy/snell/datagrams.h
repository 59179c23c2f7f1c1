#pragma once

#include <memory>

#include "datagram/stream_datagrams.h"
#include "proxy/snell/framing.h"

namespace torvale::snell {

// A frame for each datagram, with its address in front. The ends write these differently.
std::unique_ptr<DatagramFraming> frame_as_server(std::unique_ptr<Framing> framing);

// `is_answered`: the server's answer has been read already.
std::unique_ptr<DatagramFraming> frame_as_client(std::unique_ptr<Framing> framing,
                                                 bool is_answered);

}  // namespace torvale::snell
