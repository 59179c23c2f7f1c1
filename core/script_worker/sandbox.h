#pragma once

#include <cstdint>

namespace torvale::script_worker {

// Takes all rights from this process for good: other users, files, the network and processes are
// out of its reach, whatever runs in it from then on. What is open stays open. It gets hardly more
// than `memory` bytes beside what it needs to work at all, and is killed when its parent ends.
// There must be one thread yet. Throws when the system can't do it.
void give_up_rights(uint64_t memory);

}  // namespace torvale::script_worker
