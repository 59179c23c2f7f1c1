#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/error.h"

namespace torvale::ipc {

struct TcpPort {  // on 127.0.0.1
    uint16_t number;
};
struct SocketPath {
    std::string path;
};
using Endpoint = std::variant<TcpPort, SocketPath>;

// Where the GUI waits for the core. The address is a TCP port when it has nothing but digits, and
// else the path of a Unix socket; the GUI's own addresses, \\.\pipe\QuillmontCore_ and 32
// hexadecimal digits, stand for a socket in the runtime folder.
Result<Endpoint> read_endpoint(std::string_view address, std::string_view runtime_folder);

// An address of the GUI's own, from 32 hexadecimal digits.
std::string gui_address(std::string_view id);
bool is_gui_address(std::string_view address);  // with digits in lower case alone

std::string runtime_folder();        // of this user; the GUI makes it, with mode 0700
std::string usual_runtime_folder();  // where the core looks when the helper service has started it

// The same in a folder that everybody can write to. Once made, it keeps its name, whatever others
// put beside it.
std::string runtime_folder_in(const std::string& shared);

// The GUI listens there while it serves this user's own programs at a port of loopback. The core
// connects for anybody, and so never to such a port.
std::string guard_of_port(uint16_t port);
std::vector<uint16_t> ports_with_guards();  // also those that killed programs have left

}  // namespace torvale::ipc
