#include <fcntl.h>
#include <fmt/core.h>
#include <malloc.h>
#include <time.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <exception>
#include <memory>
#include <string>

#include "script_worker/jq.h"
#include "script_worker/js_engine.h"
#include "script_worker/run.h"
#include "script_worker/sandbox.h"

// The program that runs what strangers wrote, one thing after the other. The core starts it with a
// socket as its standard input, and says how much memory a script may take.
namespace torvale::script_worker {
namespace {

constexpr int kSocket = STDIN_FILENO;
constexpr size_t kKeptMemory = 4 * 1024 * 1024;  // after a script, for the next one

// Time zones are files, which will soon be out of reach.
void learn_time_zone() {
    std::string zone(256, '\0');
    const ssize_t length = readlink("/etc/localtime", zone.data(), zone.size());
    constexpr std::string_view kFolder = "/zoneinfo/";
    zone.resize(size_t(std::max<ssize_t>(length, 0)));
    if (const size_t at = zone.find(kFolder); at != std::string::npos)
        setenv("TZ", zone.c_str() + at + kFolder.size(), 1);
    tzset();
}

// Memory that runs out is to cost a script its life, not another program.
void offer_itself_first() {
    const int file = open("/proc/self/oom_score_adj", O_WRONLY | O_CLOEXEC);
    if (file < 0) return;
    (void)!write(file, "1000", 4);
    close(file);
}

void work(uint64_t memory) {
    offer_itself_first();
    learn_time_zone();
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
        if (count != 2) throw std::runtime_error("this program is started by the core");
        torvale::script_worker::work(std::stoull(values[1]));
        std::_Exit(0);
    } catch (const std::exception& e) {
        fmt::print(stderr, "{}\n", e.what());
        std::_Exit(1);
    }
}
