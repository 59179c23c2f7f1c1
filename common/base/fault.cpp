#include "base/fault.h"

#include <atomic>
#include <cstdio>

namespace torvale {
namespace {

void print(std::string_view message) {
    std::fprintf(stderr, "%.*s\n", int(message.size()), message.data());
}

std::atomic<FaultHandler> current = print;

}  // namespace

void report_fault(std::string_view message) {
    current.load()(message);
}

void handle_faults_with(FaultHandler handler) {
    current = handler;
}

}  // namespace torvale
