#pragma once

#include <functional>
#include <string>

// What tests of the system's network need; not part of the program.
namespace torvale::testing {

// Runs the function on a thread with a network of its own, in which only loopback is up. False: the
// user may not have that; skip the test.
bool in_own_network(const std::function<void()>& test);

// Runs a command of the shell, in the calling thread's network. Throws when it fails.
void shell(const std::string& command);

}  // namespace torvale::testing
