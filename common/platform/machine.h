#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/address.h"
#include "base/error.h"

// Small questions to the operating system. Each reads a small table of the kernel at most.
namespace torvale {

// What of the process lies in memory, in bytes.
struct ProcessMemory {
    uint64_t anonymous = 0;  // its own data
    uint64_t files = 0;      // program and mapped files
    uint64_t shared = 0;
    uint64_t reserved = 0;  // for its own data, in use or not

    uint64_t total() const { return anonymous + files + shared; }
};
std::optional<ProcessMemory> process_memory();

// Bytes that programs can still get without swapping.
std::optional<uint64_t> available_memory();

// Gives back at once what the allocator keeps for later. That may take a while, so do it away from
// the loops.
void give_back_free_memory();

// Lets the process have as many descriptors as it may: each flow needs one or two. Call it before
// there are threads: whenever the system has to enlarge the table later, all of them stand still.
void make_room_for_descriptors();
size_t most_descriptors();  // that it may have now

// Whether packets for the address end on this machine. The second can't always find out, as without
// descriptors; the first then says no.
bool is_own_address(const IpAddress& ip);
std::optional<bool> find_own_address(const IpAddress& ip);
struct InterfaceAddress {
    std::string interface;
    IpAddress ip;
    uint8_t prefix_length = 0;  // of the network that it is in
};
std::vector<InterfaceAddress> interface_addresses();

// What people call this machine: its host name without the domain.
std::string computer_name();

// How far the local clock is ahead of UTC at that moment.
std::chrono::seconds local_utc_offset(std::chrono::system_clock::time_point at);

// Needs the right to do so.
Result<> set_system_time(std::chrono::system_clock::time_point time);

}  // namespace torvale
