#include <sys/socket.h>

#include <cassert>

#include "async/runtime.h"
#include "platform/owned_fd.h"
#include "service/routes.h"

namespace torvale {
namespace {

// Sends all of it at once and hangs up. Whatever the service makes of it, the connection ends.
Task<> serve(Bytes requests) {
    int ends[2];
    assert(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends) == 0);
    const OwnedFd peer(ends[0]);
    (void)send(peer.get(), requests.data(), requests.size(), 0);
    shutdown(peer.get(), SHUT_WR);

    const CoreProgram core{"/nowhere/QuillmontCore", "digest"};
    LogRing log;
    CoreSlot slot(core, log);
    Routes routes(slot, log, core, "/nowhere/QuillmontHelperService");
    co_await http::serve(
        std::make_unique<Fd>(ends[1]),
        [&](http::Request* request) { return routes.answer(request); }, Token());
}

}  // namespace
}  // namespace torvale

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    torvale::Runtime(0, torvale::Loop::Time::Virtual).run(torvale::serve({data, size}));
    return 0;
}
