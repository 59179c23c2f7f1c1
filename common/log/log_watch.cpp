#include "log/log_watch.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <utility>
#include <vector>

#include "async/runtime.h"
#include "async/sync.h"
#include "base/fault.h"
#include "base/text.h"
#include "log/log.h"

namespace torvale {

struct LogQueue {
    const LogLevel lowest;
    const LogWatch::Scope scope;
    Loop& loop;
    LogWatch::Lines waiting = {};
    std::string told = {};      // goes ahead of these
    bool is_announced = false;  // the loop has been told of new lines
    WaitList reader = {};       // touched on the loop only

    bool wants(LogLevel level, LogLevel settings) const {
        return level >= lowest && (level >= settings || scope == LogWatch::Scope::Forced);
    }
};

namespace {

constexpr size_t kMostWaiting = 1024;
constexpr size_t kMostTold = 1 << 20;

std::mutex mutex;  // guards the rest, and the queues but for their readers
LogLevel settings_level = LogLevel::Info;
std::vector<std::shared_ptr<LogQueue>> queues;
std::shared_ptr<LogQueue> printed;

// What goes wrong unhandled is told on standard error when nobody reads the log.
void take_fault(std::string_view fault) {
    if (Log::wants(LogLevel::Error))
        log_error("{}", fault);
    else
        tell(fmt::format("[ERROR] {}\n", fault));
}

void announce(const std::shared_ptr<LogQueue>& queue) {
    if (!std::exchange(queue->is_announced, true))
        queue->loop.post([queue] { queue->reader.wake_all(); });
}

LogWatch::Lines take_lines(LogQueue& queue) {
    const std::lock_guard lock(mutex);
    queue.is_announced = false;
    return std::exchange(queue.waiting, {});
}

void set_printed(std::shared_ptr<LogQueue> queue) {
    const std::lock_guard lock(mutex);
    printed = std::move(queue);
}

std::string take_told(LogQueue& queue) {
    const std::lock_guard lock(mutex);
    return std::exchange(queue.told, {});
}

void print_lines(LogQueue& queue) {
    static std::mutex in_order;
    const std::lock_guard lock(in_order);
    std::string text = take_told(queue);
    for (const LogLine& line : take_lines(queue).lines)
        text += fmt::format("[{}] {}\n", to_upper(word_of(line.level)), line.text);
    std::fwrite(text.data(), 1, text.size(), stderr);
}

}  // namespace

void Log::update_lowest() {
    LogLevel lowest = LogLevel::Silent;
    for (const auto& queue : queues)
        lowest = std::min(lowest, queue->scope == LogWatch::Scope::Forced
                                      ? queue->lowest
                                      : std::max(queue->lowest, settings_level));
    lowest_ = lowest;
}

void Log::set_level(LogLevel level) {
    const std::lock_guard lock(mutex);
    settings_level = level;
    update_lowest();
}

void Log::write(LogLevel level, fmt::string_view format, fmt::format_args values) {
    const LogLine line{level, Clock::wall(), escape_controls(fmt::vformat(format, values))};
    const std::lock_guard lock(mutex);
    for (const auto& queue : queues) {
        if (!queue->wants(level, settings_level)) continue;
        auto& [lines, lost] = queue->waiting;
        if (lines.size() == kMostWaiting) {
            lines.pop_front();
            ++lost;
        }
        lines.push_back(line);
        announce(queue);
    }
}

LogWatch::LogWatch(LogLevel lowest, Scope scope)
    : queue_(new LogQueue{lowest, scope, Loop::here()}) {
    const std::lock_guard lock(mutex);
    queues.push_back(queue_);
    Log::update_lowest();
    handle_faults_with(take_fault);
}

LogWatch::~LogWatch() {
    const std::lock_guard lock(mutex);
    std::erase(queues, queue_);
    Log::update_lowest();
}

LogWatch::Lines LogWatch::take() {
    return take_lines(*queue_);
}

Task<> LogWatch::wait() {
    while (true) {
        {
            const std::lock_guard lock(mutex);
            queue_->is_announced = false;
            if (!queue_->waiting.lines.empty() || !queue_->told.empty()) co_return;
        }
        co_await queue_->reader.wait();
    }
}

Task<> print_log(LogWatch watch) {
    struct PrintRest {
        LogQueue& queue;
        ~PrintRest() {
            set_printed(nullptr);
            print_lines(queue);
        }
    } rest{*watch.queue_};
    set_printed(watch.queue_);
    while (true) {
        co_await watch.wait();
        co_await run_blocking([queue = watch.queue_] { print_lines(*queue); });
        // So that a thousand connections a second don't wake another thread as often.
        co_await sleep(std::chrono::milliseconds(20));
    }
}

void tell(std::string_view text) {
    {
        const std::lock_guard lock(mutex);
        if (printed) {
            if (printed->told.size() < kMostTold) printed->told += text;
            return announce(printed);
        }
    }
    std::fwrite(text.data(), 1, text.size(), stderr);
}

}  // namespace torvale
