/*
 * Checks load_node_library() by the text of its outcome, with libraries that faulty_node_library()
 * supplies by name. The first test passes each library's own digest, so that the digest check
 * holds and the interface checks behind it are reached. The second expects the digest of the good
 * library throughout, to test the digest check and the choice among candidates.
 */
#include "mesh/node_library.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/hex.h"
#include "crypto/hash.h"
#include "mesh/testing.h"
#include "platform/files.h"
#include "platform/testing.h"

namespace torvale::mesh {
namespace {

using testing::faulty_node_library;

std::string sha256_of(const std::string& path) {
    return to_hex(hash_of(Hash::Sha256, as_bytes(read_file(path, UINT64_MAX).value())));
}

std::string outcome_of(std::vector<std::string> candidates, const std::string& sha256) {
    const auto library = load_node_library(candidates, sha256);
    return library ? "loaded" : library.error().text();
}

TEST(NodeLibrary, RefusesOthersThanTheOneItWasBuiltFor) {
    const auto load = [](const char* fault) {
        const std::string path = faulty_node_library(fault);
        return outcome_of({path}, sha256_of(path));
    };
    EXPECT_EQ(load("idle"), "loaded");
    EXPECT_EQ(load("old"), "the Tailscale library speaks ABI 11, this Torvale needs 12");
    const std::string layout = load("wide");
    EXPECT_TRUE(
        layout.starts_with("the Tailscale library RX ring layout does not match this "
                           "Torvale (found RawRxLayout { ring_size: "))
        << layout;
    // The search text runs from the end of the found layout, with 16 slots where the core has 8,
    // into the expected one, so it proves that both are printed and in that order.
    EXPECT_NE(layout.find("rx_slots: 16, rx_stride: 1536, batch: 128 }, expected RawRxLayout { "
                          "ring_size: 336, ring_align: 8, "),
              layout.npos)
        << layout;
    // Only the start is compared, as the rest is the loader's own wording.
    EXPECT_TRUE(load("partial").starts_with(
        "the Tailscale library torvale_tsnet.so lacks tts_conn_ready: "))
        << load("partial");
}

TEST(NodeLibrary, LoadsNothingThatWasChanged) {
    const testing::TemporaryFolder folder;
    const std::string good = faulty_node_library("idle"),
                      changed = (folder.path / "changed.so").string();
    std::string content = read_file(good, UINT64_MAX).value();
    // Flips one bit and keeps the size.
    content.back() ^= 1;
    std::ofstream(changed) << content;
    const std::string expected = sha256_of(good);
    // The good library comes second and isn't tried: the first readable candidate decides.
    EXPECT_EQ(outcome_of({changed, good}, expected),
              "the Tailscale library " + changed + " failed verification: its SHA-256 is " +
                  sha256_of(changed) + ", this Torvale was built for " + expected);

    // A folder is passed over as no regular file, so here the second candidate does get its turn.
    EXPECT_EQ(outcome_of({folder.path.string(), good}, expected), "loaded");
    EXPECT_EQ(outcome_of({folder.path.string(), folder.path.string() + "/none"}, expected),
              "the Tailscale library torvale_tsnet.so was not found (" + folder.path.string() +
                  ": not a regular file; " + folder.path.string() +
                  "/none: No such file or directory); a tailscale node needs it next to Torvale");
}

}  // namespace
}  // namespace torvale::mesh
