#pragma once

#include <optional>

#include "options/section_reader.h"
#include "tls/server_options.h"

namespace torvale {

// Absent: the listener has no certificate.
std::optional<ListenerTls> read_listener_tls(SectionReader& reader);

// Of a listener on QUIC, which makes a certificate of its own when both texts are empty.
ListenerTls read_quic_listener_tls(SectionReader& reader);

}  // namespace torvale
