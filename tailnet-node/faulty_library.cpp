// A node library that takes every node and then does nothing. Built with one of these macros, it
// has a fault: see mesh/testing.h.
#include <chrono>
#include <cstring>
#include <thread>

#include "mesh/node_abi.h"

#ifndef ABI
#define ABI kNodeAbiVersion
#endif
#ifndef SLOTS
#define SLOTS kRxSlots
#endif
#ifndef REFUSAL
#define REFUSAL ""
#endif
#ifndef STOP_SECONDS
#define STOP_SECONDS 0
#endif

namespace torvale {

uint32_t tts_abi_version() {
    return ABI;
}
void tts_rx_ring_layout(RawRxLayout* layout) {
    *layout = kRxLayout;
    layout->rx_slots = SLOTS;
}
int64_t tts_start(const char*, size_t, const TsnetCallbacks*, char* error, size_t* error_length) {
    *error_length = std::strlen(REFUSAL);
    std::memcpy(error, REFUSAL, *error_length);
    return *error_length == 0;
}
RxRing* tts_rx_ring_acquire(int64_t) {
    static RxRing ring{.tail = RxRing::kGeneration};
    return &ring;
}
void tts_rx_ring_release(RxRing*) {}
void tts_rx_space(int64_t) {}
size_t tts_send(int64_t, const uint8_t* const*, const size_t*, const uint16_t*, size_t count) {
    return count;
}
int32_t tts_query_dns(int64_t, uint64_t, const uint8_t*, size_t) {
    return 0;
}
int32_t tts_control(int64_t, uint64_t, const char*, size_t) {
    return 0;
}
int32_t tts_serve_peerapi(int64_t, uint64_t, const char*, size_t, const char*, size_t) {
    return -1;
}
void tts_link_changed(int64_t) {}
void tts_stop(int64_t) {
    std::this_thread::sleep_for(std::chrono::seconds(STOP_SECONDS));
}
#ifndef LACKS_CONN_READY
void tts_conn_ready(uint64_t, uint32_t) {}
#endif

}  // namespace torvale
