#include <fcntl.h>
#include <fmt/core.h>
#include <malloc.h>
#include <poll.h>
#include <time.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <utility>

#include "script_worker/jq.h"
#include "script_worker/js_engine.h"
#include "script_worker/run.h"
#include "script_worker/sandbox.h"

// The program that runs what strangers wrote, one thing after the other. The core starts it with a
// socket as its standard input, and says how much memory a script may take, and which time zone
// holds if its own environment has one.
namespace torvale::script_worker {
namespace {

constexpr int kSocket = STDIN_FILENO;
constexpr size_t kKeptMemory = 4 * 1024 * 1024;  // after a script, for the next one
constexpr int kShortWhile = 1000;                // ms; taking memory anew costs jq half its time
constexpr const char* kOwnZone = "/etc/localtime";

std::string read_file(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// The name of the machine's time zone. Some have a copy of its file in place of a link.
std::string find_time_zone() {
    namespace fs = std::filesystem;
    const fs::path own = kOwnZone, all = "/usr/share/zoneinfo";
    std::error_code error;
    const std::string target = fs::read_symlink(own, error);
    constexpr std::string_view kFolder = "/zoneinfo/";
    if (const size_t at = target.find(kFolder); at != std::string::npos)
        return target.substr(at + kFolder.size());
    const std::string content = read_file(own);
    if (content.empty()) return {};
    const auto end = fs::recursive_directory_iterator();
    for (auto file = fs::recursive_directory_iterator(all, error); !error && file != end;
         file.increment(error))
        if (file->is_regular_file(error) && file->file_size(error) == content.size() &&
            file->path().filename() != own.filename() && read_file(file->path()) == content)
            return fs::relative(file->path(), all, error);
    return {};
}

// Time zones are files, which will soon be out of reach.
void learn_time_zone(std::string zone) {
    if (zone.empty() || zone.ends_with(kOwnZone)) zone = find_time_zone();
    if (!zone.empty()) setenv("TZ", zone.c_str(), 1);
    tzset();
}

// Memory that runs out is to cost a script its life, not another program.
void offer_itself_first() {
    const int file = open("/proc/self/oom_score_adj", O_WRONLY | O_CLOEXEC);
    if (file < 0) return;
    (void)!write(file, "1000", 4);
    close(file);
}

bool is_idle_for(int milliseconds) {
    pollfd next{.fd = kSocket, .events = POLLIN};
    return poll(&next, 1, milliseconds) == 0;
}

void work(uint64_t memory, std::string zone) {
    offer_itself_first();
    learn_time_zone(std::move(zone));
    give_up_rights(memory);
    // Bodies are copied more than once on their way. Memory that stays with the process costs less.
    mallopt(M_MMAP_THRESHOLD, 32 * 1024 * 1024);
    mallopt(M_TRIM_THRESHOLD, INT_MAX);
    JsEngine::start();
    for (;;) {
        if (mallinfo2().fordblks > kKeptMemory) malloc_trim(0);
        // Made before it is needed: who waits for a script shouldn't wait for this, too.
        const std::unique_ptr<JsEngine> engine = JsEngine::make(memory);
        prepare(*engine);
        if (!send(kSocket, {.kind = Message::Kind::Ready})) return;
        for (bool is_fresh = true; is_fresh;) {
            if (mallinfo2().fordblks > kKeptMemory && is_idle_for(kShortWhile)) malloc_trim(0);
            Result<Message> order = receive(kSocket);
            if (!order) return;
            Message answer;
            switch (order->kind) {
                case Message::Kind::RunScript:
                    answer = run_script(kSocket, *engine, std::move(*order));
                    is_fresh = false;
                    break;
                case Message::Kind::CheckScript:
                    answer = check_script(*engine, std::move(*order));
                    is_fresh = false;
                    break;
                case Message::Kind::RunJq:
                    answer = run_jq(std::move(*order));
                    break;
                case Message::Kind::CheckJq:
                    answer = check_jq(std::move(*order));
                    break;
                default:
                    continue;  // came too late for the script that had asked
            }
            if (!send(kSocket, answer)) return;
        }
    }
}

}  // namespace
}  // namespace torvale::script_worker

#if __has_feature(address_sanitizer)
// Looking for leaks at the end takes rights that this program doesn't have.
extern "C" const char* __asan_default_options() {
    return "detect_leaks=0:allocator_may_return_null=1";
}
#endif

int main(int count, char** values) {
    try {
        if (count != 3) throw std::runtime_error("this program is started by the core");
        torvale::script_worker::work(std::stoull(values[1]), values[2]);
        std::_Exit(0);
    } catch (const std::exception& e) {
        fmt::print(stderr, "{}\n", e.what());
        std::_Exit(1);
    }
}
