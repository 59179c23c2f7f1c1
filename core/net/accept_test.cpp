#include "net/accept.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include "async/race.h"
#include "log/log_watch.h"
#include "net/system_sockets.h"
#include "net/testing.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using namespace testing;

// Allows just one more descriptor than there are.
class OneMoreDescriptor {
  public:
    OneMoreDescriptor() {
        getrlimit(RLIMIT_NOFILE, &usual_);
        const int next = dup(0);
        close(next);
        const rlimit tight{rlim_t(next) + 1, usual_.rlim_max};
        setrlimit(RLIMIT_NOFILE, &tight);
    }
    OneMoreDescriptor(const OneMoreDescriptor&) = delete;
    ~OneMoreDescriptor() { setrlimit(RLIMIT_NOFILE, &usual_); }

  private:
    rlimit usual_;
};

TEST(Accept, TellsOnceOfAShortageThatComesAndGoes) {
    Runtime().run([]() -> Task<> {
        const std::shared_ptr<TcpListener> listener =
            must(TcpListener::open({*IpAddress::parse("127.0.0.1"), 0}));
        std::vector<std::unique_ptr<Stream>> clients;
        for (int i = 0; i < 3; ++i)
            clients.push_back(must(co_await SystemSockets().connect_tcp(listener->address(), {})));
        LogWatch log(LogLevel::Warning, LogWatch::Scope::Forced);
        const OneMoreDescriptor shortage;
        std::unique_ptr<TcpStream> taken;
        const auto take_two = [](std::unique_ptr<TcpStream>* taken) -> Task<> {
            for (int i = 0; i < 2; ++i) {
                taken->reset();
                while (!*taken)
                    co_await sleep(1ms);
            }
        };
        (void)co_await race(
            take_two(&taken),
            accept_from(listener, [&](std::unique_ptr<TcpStream> one) { taken = std::move(one); }));
        EXPECT_EQ(log.take().lines.size(), 1u);
    }());
}

}  // namespace
}  // namespace torvale
