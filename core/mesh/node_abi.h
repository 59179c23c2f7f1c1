#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

// The C interface between the core and the tailnet node library, which joins a private network of
// the user's machines. The core loads the library at run time, so nothing links to these functions:
// `decltype(&tts_send)` is the type of what dlsym() finds.
//
// Texts are UTF-8 and have a length, no 0 at the end. Both sides may call each other from any of
// their threads at any time. The library never calls back on the thread that is inside a `tts_`
// call, and not at all once tts_stop() has returned; the core may still wake the library after that
// and gives its ring back then, with tts_rx_space(), tts_conn_ready() and tts_rx_ring_release().
namespace torvale {

inline constexpr uint32_t kNodeAbiVersion = 12;

// The file that lies beside the core, and the digest of the one that the core was built with. That
// comes from the CMake target `mesh_library_digest`: link it.
inline constexpr const char* kNodeLibraryFile = "torvale_tsnet.so";
extern const char* const kMeshLibraryDigest;  // SHA-256, 64 hexadecimal digits

// --- Packets for the core ---

inline constexpr uint32_t kRxBatch = 128;  // packets in a slot
inline constexpr uint32_t kRxSlots = 8;
inline constexpr uint32_t kRxStride = 1536;  // room for each packet in a slot's data

// Packet i of a slot lies at data + i * kRxStride or, where it is longer than that, at
// oversized[i]. What has no pointer here is no packet.
struct RxSlot {
    const uint8_t* data;
    const uint32_t* lengths;
    const uint8_t* const* oversized;
};

// Packets on their way from the library to the core, which reads them in place. Positions are
// 32-bit counters that wrap; the packet at position p is number p % kRxBatch of slot
// p / kRxBatch % kRxSlots. All that lies from the head up to the tail waits for the core.
struct RxRing {
    // The tail's word holds the ring's generation too, above its low 32 bits. The library moves the
    // tail and the core raises the generation, each by compare-and-swap over the whole word. An odd
    // generation is open; the library writes nothing into an even one.
    static constexpr uint64_t kGeneration = uint64_t{1} << 32;

    std::atomic<uint64_t> head;  // the core's; its low 32 bits count
    uint8_t unused1[56];
    std::atomic<uint64_t> tail;
    uint8_t unused2[56];
    std::atomic<uint32_t> core_parked;  // the core sleeps until `rx_ready`
    std::atomic<uint32_t> lib_parked;   // the library sleeps until tts_rx_space()
    std::atomic<uint64_t> refcount;     // the library's
    RxSlot slots[kRxSlots];
};

// How a library lays the ring out, for the core to compare before it reads any.
struct RawRxLayout {
    uint32_t ring_size;
    uint32_t ring_align;
    uint32_t slot_size;
    uint32_t slot_align;
    uint32_t head_offset;
    uint32_t tail_gen_offset;
    uint32_t core_parked_offset;
    uint32_t lib_parked_offset;
    uint32_t refcount_offset;
    uint32_t slots_offset;
    uint32_t slot_data_offset;
    uint32_t slot_lens_offset;
    uint32_t slot_oversized_offset;
    uint32_t rx_slots;
    uint32_t rx_stride;
    uint32_t batch;

    bool operator==(const RawRxLayout&) const = default;
};

inline constexpr RawRxLayout kRxLayout = {
    .ring_size = sizeof(RxRing),
    .ring_align = alignof(RxRing),
    .slot_size = sizeof(RxSlot),
    .slot_align = alignof(RxSlot),
    .head_offset = offsetof(RxRing, head),
    .tail_gen_offset = offsetof(RxRing, tail),
    .core_parked_offset = offsetof(RxRing, core_parked),
    .lib_parked_offset = offsetof(RxRing, lib_parked),
    .refcount_offset = offsetof(RxRing, refcount),
    .slots_offset = offsetof(RxRing, slots),
    .slot_data_offset = offsetof(RxSlot, data),
    .slot_lens_offset = offsetof(RxSlot, lengths),
    .slot_oversized_offset = offsetof(RxSlot, oversized),
    .rx_slots = kRxSlots,
    .rx_stride = kRxStride,
    .batch = kRxBatch,
};
static_assert(kRxLayout ==
              RawRxLayout{336, 8, 24, 8, 0, 64, 128, 132, 136, 144, 0, 8, 16, 8, 1536, 128});
static_assert(sizeof(RawRxLayout) == 64);
static_assert(std::atomic<uint64_t>::is_always_lock_free);

// --- What the library asks of the core ---

// What `event` tells of.
enum class NodeEvent : uint32_t {
    State = 1,      // the name of the node's state
    Login = 2,      // a report on the login, JSON
    Addresses = 3,  // {"ipv4": "...", "ipv6": "..."}: the node is up
    Info = 4,       // a line for the log, as the next two
    Warning = 5,
    Debug = 6,
    Stopped = 7,  // why the node has ended by itself
    Netmap = 8,   // all about the private network, JSON
};

// Flags of `via_dial`.
inline constexpr uint32_t kViaDatagrams = 1;
inline constexpr uint32_t kViaTailnet = 2;  // inside the private network, not through the proxy

// What `via_poll_ready`, `via_read` and `via_write` return in place of a count.
inline constexpr ptrdiff_t kViaNotYet = -1;  // tts_conn_ready() will tell
inline constexpr ptrdiff_t kViaFailed = -2;
inline constexpr ptrdiff_t kViaClosed = -3;

// Events of tts_conn_ready().
inline constexpr uint32_t kReadable = 1;
inline constexpr uint32_t kWritable = 2;

// How `request_done` says that a request has ended; all others are errors.
inline constexpr int32_t kRequestDone = 0;
inline constexpr int32_t kRequestTimedOut = 2;

// What the library calls, always with `ctx` first.
struct TsnetCallbacks {
    void* ctx;
    void (*rx_ready)(void* ctx);  // packets lie in the ring while the core is parked
    void (*tx_ready)(void* ctx);  // tts_send() takes packets again
    // Before the library uses a socket of its own: 0, or -1 where it must not. The family is 4 or
    // 6, the address where the socket will send to, if known.
    int32_t (*prepare_socket)(void* ctx, uint64_t socket, uint32_t family, uint32_t flag,
                              const char* address, size_t address_length);
    void (*event)(void* ctx, uint32_t kind, const char* text, size_t length);
    // Answers tts_query_dns(): with an error, if there is one, else with data.
    void (*reply)(void* ctx, uint64_t request, const uint8_t* data, size_t length,
                  const char* error, size_t error_length);
    // Writes addresses of the family (4, 6, or 0 for both), a line each. Returns the bytes written,
    // or -1. May take seconds.
    ptrdiff_t (*resolve)(void* ctx, const char* name, size_t name_length, uint32_t family,
                         char* addresses, size_t capacity);
    int32_t (*debug_enabled)(void* ctx);  // whether Debug events are wanted
    // Opens a connection of the node's own to "host:port". Returns its handle, or 0. Without a
    // limit (-1) it may take the core's default time.
    uint64_t (*via_dial)(void* ctx, uint32_t flags, const char* address, size_t length,
                         int64_t limit_ms);
    ptrdiff_t (*via_poll_ready)(void* ctx, uint64_t connection);  // 0: it is open
    // None of these waits. A stream has ended when 0 bytes are read. Datagrams come with the
    // address of their sender, whose length replaces the capacity, and leave with that of their
    // receiver.
    ptrdiff_t (*via_read)(void* ctx, uint64_t connection, uint8_t* data, size_t capacity,
                          char* address, size_t* address_length);
    ptrdiff_t (*via_write)(void* ctx, uint64_t connection, const uint8_t* data, size_t length,
                           const char* address, size_t address_length);
    void (*via_close)(void* ctx, uint64_t connection);
    void (*request_done)(void* ctx, uint64_t request, int32_t status, const char* text,
                         size_t length);  // answers tts_control()
};
static_assert(sizeof(TsnetCallbacks) == 14 * sizeof(void*));

// --- What the library offers ---

extern "C" {

uint32_t tts_abi_version();
void tts_rx_ring_layout(RawRxLayout* layout);

// Starts a node from its settings, JSON. Returns its handle or, with the reason in `error`, 0 or
// less. `error_length` comes with the room there. The callbacks must live until tts_stop() is over.
int64_t tts_start(const char* settings, size_t length, const TsnetCallbacks* callbacks, char* error,
                  size_t* error_length);

// The ring lives until it is given back, also beyond the node.
RxRing* tts_rx_ring_acquire(int64_t node);
void tts_rx_ring_release(RxRing* ring);
// The core has taken packets out of the ring, or closed it, while the library was parked.
void tts_rx_space(int64_t node);

// Takes packets from the front and returns how many; `tx_ready` comes once there is room after a 0.
// Where a packet has a segment size, it is a large TCP packet to cut into such segments, whose
// checksums are still to compute. At most kRxBatch at a time.
size_t tts_send(int64_t node, const uint8_t* const* packets, const size_t* lengths,
                const uint16_t* segment_sizes, size_t count);

// These take a request, answered later under its number by `reply` and `request_done`. 0: taken.
int32_t tts_query_dns(int64_t node, uint64_t request, const uint8_t* query, size_t length);
int32_t tts_control(int64_t node, uint64_t request, const char* text, size_t length);

// Serves another machine that has connected to this node's own service. The connection is one of
// `via_read` and `via_write` already. 0: taken.
int32_t tts_serve_peerapi(int64_t node, uint64_t connection, const char* own_address,
                          size_t own_length, const char* peer_address, size_t peer_length);

void tts_link_changed(int64_t node);  // the computer's network did
void tts_stop(int64_t node);          // may take a while
void tts_conn_ready(uint64_t connection, uint32_t events);
int64_t tts_runtime_bytes();  // of memory, less than 0 if unknown; a library may lack it

}  // extern "C"

}  // namespace torvale
