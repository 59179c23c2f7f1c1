#include "platform/testing.h"

#include <sched.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <thread>

namespace torvale::testing {

bool in_own_network(const std::function<void()>& test) {
    bool is_allowed = false;
    std::exception_ptr thrown;
    std::thread([&] {
        if (unshare(CLONE_NEWNET) != 0) return;
        is_allowed = true;
        try {
            shell("ip link set lo up");
            test();
        } catch (...) {
            thrown = std::current_exception();
        }
    }).join();
    if (thrown) std::rethrow_exception(thrown);
    return is_allowed;
}

void shell(const std::string& command) {
    if (std::system(command.c_str()) != 0) throw std::runtime_error(command);
}

TemporaryFolder::TemporaryFolder() {
    std::string name = std::filesystem::temp_directory_path() / "quillmont-test-XXXXXX";
    if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
    path = name;
}

TemporaryFolder::~TemporaryFolder() {
    std::error_code error;
    do
        std::filesystem::remove_all(path, error);
    while (error == std::errc::directory_not_empty);  // somebody was still saving a file
}

void TemporaryFolder::write(const std::string& name, std::string_view content) const {
    std::filesystem::create_directories((path / name).parent_path());
    std::ofstream(path / name, std::ios::binary) << content;
}

std::string TemporaryFolder::read(const std::string& name) const {
    std::ifstream file(path / name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace torvale::testing
