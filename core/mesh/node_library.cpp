/*
 * Finds, verifies and loads the tailnet node library. load_node_library() reads the first
 * candidate it can, compares the SHA-256 of those bytes with the expected digest, loads the very
 * same bytes from sealed memory, and checks ABI version and ring layout before it looks up the
 * functions. The order matters: dlopen() already runs a library's initialisers, so the digest has
 * to match first. node_library() does all this once per process and publishes the result in
 * `loaded`, which loaded_node_library() reads without starting a load.
 */
#include "mesh/node_library.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/hex.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "log/log.h"
#include "platform/files.h"

namespace torvale::mesh {
namespace {

// 512 MiB, or 536,870,912 bytes: the limit given to read_all() for a candidate.
constexpr uint64_t kMostBytes = uint64_t{512} << 20;

Result<std::string> read_candidate(const std::string& path) {
    // Without O_NONBLOCK a pipe would hold this thread.
    const OwnedFd file(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    // With O_NOFOLLOW, open() fails with ELOOP where the last part of the path is a symbolic link.
    // That case goes on to the clearer message below; other errors keep their own text.
    if (!file && errno != ELOOP) return fail_errno(errno);
    struct stat facts{};
    // A folder can be opened for reading too, so a successful open alone doesn't prove a regular
    // file.
    if (!file || (fstat(file.get(), &facts) == 0 && !S_ISREG(facts.st_mode)))
        return fail(ErrorKind::InvalidInput, "not a regular file");
    return read_all(file, kMostBytes);
}

// Loads just the bytes that were checked, whatever becomes of the file: from memory that nobody can
// change any more.
Result<void*> load_checked(const std::string& content) {
    const auto failed = [](const std::string& reason) {
        return fail(ErrorKind::Other,
                    "the checked Tailscale library could not be loaded: " + reason);
    };
    // Without MFD_ALLOW_SEALING the seals below would be refused.
    OwnedFd copy(memfd_create(kNodeLibraryFile, MFD_CLOEXEC | MFD_ALLOW_SEALING));
    if (!copy) return failed(Error::from_errno(errno).text());
    if (const auto written = write_all(copy, as_bytes(content)); !written)
        return failed(written.error().text());
    // Added after the write, which F_SEAL_WRITE would block, and before dlopen() maps the content.
    // F_SEAL_SEAL fixes the set of seals itself.
    constexpr int kSeals = F_SEAL_WRITE | F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL;
    if (fcntl(copy.get(), F_ADD_SEALS, kSeals) != 0) return failed(Error::from_errno(errno).text());
    // dlopen() wants a path, and the memory file has none in any folder; its entry under /proc
    // serves as one.
    const std::string path = fmt::format("/proc/self/fd/{}", copy.get());
    // RTLD_NOW makes an unresolved symbol fail here and not at some later call. RTLD_LOCAL keeps
    // the library's symbols out of the lookups of others.
    void* const module = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!module) return failed(dlerror());
    // If descriptor 7 were closed and reused for another copy, dlopen() of /proc/self/fd/7 could
    // hand back the first library.
    copy.release();  // the loader knows libraries by their paths, so no other may get this one
    return module;
}

template <class Function>
Result<> find(void* module, const char* name, Function& function) {
    // Clears any older error, so that the one read below belongs to this dlsym(). A symbol may
    // also exist with a null address; then dlerror() has nothing to say and the fallback text is
    // used.
    dlerror();
    function = reinterpret_cast<Function>(dlsym(module, name));
    if (function) return {};
    const char* reason = dlerror();
    return fail(ErrorKind::NotFound,
                fmt::format("the Tailscale library {} lacks {}: {}", kNodeLibraryFile, name,
                            reason ? reason : "it has no address"));
}

std::string text_of(const RawRxLayout& layout) {
    return fmt::format(
        "RawRxLayout {{ ring_size: {}, ring_align: {}, slot_size: {}, slot_align: {}, "
        "head_offset: {}, tail_gen_offset: {}, core_parked_offset: {}, lib_parked_offset: {}, "
        "refcount_offset: {}, slots_offset: {}, slot_data_offset: {}, slot_lens_offset: {}, "
        "slot_oversized_offset: {}, rx_slots: {}, rx_stride: {}, batch: {} }}",
        layout.ring_size, layout.ring_align, layout.slot_size, layout.slot_align,
        layout.head_offset, layout.tail_gen_offset, layout.core_parked_offset,
        layout.lib_parked_offset, layout.refcount_offset, layout.slots_offset,
        layout.slot_data_offset, layout.slot_lens_offset, layout.slot_oversized_offset,
        layout.rx_slots, layout.rx_stride, layout.batch);
}

// The version comes first: only when it matches can the layout function be expected to have the
// signature declared in node_abi.h.
Result<> check_interface(void* module) {
    decltype(&tts_abi_version) version = nullptr;
    TRY(find(module, "tts_abi_version", version));
    if (const uint32_t found = version(); found != kNodeAbiVersion)
        return fail(ErrorKind::Unsupported,
                    fmt::format("the Tailscale library speaks ABI {}, this Torvale needs {}", found,
                                kNodeAbiVersion));
    decltype(&tts_rx_ring_layout) describe = nullptr;
    TRY(find(module, "tts_rx_ring_layout", describe));
    RawRxLayout layout{};
    describe(&layout);
    if (layout == kRxLayout) return {};
    return fail(ErrorKind::Unsupported,
                fmt::format("the Tailscale library RX ring layout does not match this Torvale "
                            "(found {}, expected {})",
                            text_of(layout), text_of(kRxLayout)));
}

// Null until node_library() has succeeded, then the address of its static result.
std::atomic<const NodeLibrary*> loaded = nullptr;

Result<NodeLibrary> load_own() {
    std::vector<std::string> candidates;
    // The chosen path is tried before the one beside the program but must match the same digest.
    // If it can be read and doesn't match, loading fails without a look at the other.
    if (const char* chosen = std::getenv("TORVALE_TSNET_LIB")) candidates.emplace_back(chosen);
    std::error_code error;
    const auto program = std::filesystem::read_symlink("/proc/self/exe", error);
    if (!error) candidates.push_back(program.parent_path() / kNodeLibraryFile);
    auto library = load_node_library(candidates, kMeshLibraryDigest);
    // Logged here because this runs once, while node_library() returns the same error to each
    // caller.
    if (!library) log_warning("[Tailscale] {}", library.error().text());
    return library;
}

}  // namespace

Result<NodeLibrary> load_node_library(std::span<const std::string> candidates,
                                      std::string_view sha256) {
    std::string tried;
    std::optional<std::string> content;
    std::string path;
    for (const std::string& candidate : candidates) {
        auto read = read_candidate(candidate);
        if (read) {
            content = std::move(*read);
            path = candidate;
            break;
        }
        // Collects a reason for each candidate passed over, as in "/a: not a regular file; /b: No
        // such file or directory".
        tried += (tried.empty() ? "" : "; ") + candidate + ": " + read.error().text();
    }
    if (!content)
        return fail(ErrorKind::NotFound,
                    fmt::format("the Tailscale library {} was not found ({}); a tailscale node "
                                "needs it next to Torvale",
                                kNodeLibraryFile, tried));
    const std::string digest = to_hex(hash_of(Hash::Sha256, as_bytes(*content)));
    if (!equal_ignoring_case(digest, sha256))
        return fail(ErrorKind::PermissionDenied,
                    fmt::format("the Tailscale library {} failed verification: its SHA-256 is {}, "
                                "this Torvale was built for {}",
                                path, digest, sha256));
    // From here on a failure leaves the module loaded, as nothing calls dlclose().
    void* const module = TRY(load_checked(*content));
    TRY(check_interface(module));

    NodeLibrary library;
    TRY(find(module, "tts_start", library.start));
    TRY(find(module, "tts_rx_ring_acquire", library.rx_ring_acquire));
    TRY(find(module, "tts_rx_ring_release", library.rx_ring_release));
    TRY(find(module, "tts_rx_space", library.rx_space));
    TRY(find(module, "tts_send", library.send));
    TRY(find(module, "tts_query_dns", library.query_dns));
    TRY(find(module, "tts_control", library.control));
    TRY(find(module, "tts_serve_peerapi", library.serve_peerapi));
    TRY(find(module, "tts_link_changed", library.link_changed));
    TRY(find(module, "tts_stop", library.stop));
    TRY(find(module, "tts_conn_ready", library.conn_ready));
    (void)find(module, "tts_runtime_bytes", library.runtime_bytes);
    // The lookup of tts_runtime_bytes is the one whose failure is ignored, so callers must check
    // that pointer for null. Any other missing function fails the load.
    return library;
}

Result<const NodeLibrary*> node_library() {
    // A failure is kept as well: later calls return it and don't try again.
    static const Result<NodeLibrary> library = load_own();
    if (!library) return fail(library.error());
    // Publishes and returns the pointer in one step. Each successful call stores the same address.
    return loaded = &*library;
}

const NodeLibrary* loaded_node_library() {
    return loaded;
}

}  // namespace torvale::mesh
