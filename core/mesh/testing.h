#pragma once

#include <string>

// What tests of the mesh need; not part of the program.
namespace torvale::testing {

// The path of a node library that takes every node and never does anything with it ("idle"), or
// that has one fault:
//     "old"      speaks ABI 11
//     "wide"     has a ring of 16 slots
//     "partial"  lacks tts_conn_ready
//     "refusing" takes no node: "not today"
//     "slow"     needs 3 seconds to stop a node
inline std::string faulty_node_library(const std::string& fault) {
    return MESH_TEST_LIBRARIES "/" + fault + ".so";
}

}  // namespace torvale::testing
