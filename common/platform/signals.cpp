#include "platform/signals.h"

#include <pthread.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <csignal>

namespace torvale {
namespace {

sigset_t set_of(std::initializer_list<int> signals) {
    sigset_t set;
    sigemptyset(&set);
    for (int signal : signals)
        sigaddset(&set, signal);
    return set;
}

int open_signals(std::initializer_list<int> signals) {
    const sigset_t set = set_of(signals);
    return signalfd(-1, &set, SFD_NONBLOCK | SFD_CLOEXEC);
}

}  // namespace

void Signals::block(std::initializer_list<int> signals) {
    const sigset_t set = set_of(signals);
    pthread_sigmask(SIG_BLOCK, &set, nullptr);
}

Signals::Signals(std::initializer_list<int> signals) : fd_(open_signals(signals)) {}

Task<int> Signals::next() {
    signalfd_siginfo info;
    while (read(fd_.get(), &info, sizeof info) != sizeof info)
        co_await fd_.readable();
    co_return int(info.ssi_signo);
}

}  // namespace torvale
