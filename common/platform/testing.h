#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

// What tests need of the system; not part of the program.
namespace torvale::testing {

// Runs the function on a thread with a network of its own, in which only loopback is up. False: the
// user may not have that; skip the test.
bool in_own_network(const std::function<void()>& test);

// Runs a command of the shell, in the calling thread's network. Throws when it fails.
void shell(const std::string& command);

// An empty folder, which goes with the object and all that was put there.
class TemporaryFolder {
  public:
    TemporaryFolder();
    TemporaryFolder(const TemporaryFolder&) = delete;
    ~TemporaryFolder();

    void write(const std::string& name, std::string_view content) const;  // makes folders too
    std::string read(const std::string& name) const;

    std::filesystem::path path;
};

}  // namespace torvale::testing
