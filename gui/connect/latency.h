#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "async/task.h"
#include "async/task_slot.h"
#include "cells/cell.h"
#include "connect/node.h"

namespace torvale {

struct Latency {
    enum class Outcome : uint8_t { Measured, TimedOut, Failed };

    Outcome outcome = Outcome::Failed;
    std::chrono::milliseconds time{};

    bool operator==(const Latency&) const = default;
};

// How far the nodes are, four of them at a time. Old results stay until there are new ones.
class LatencyTester {
  public:
    // Milliseconds to an address; -1: no answer in time.
    using Ping = std::function<Task<Result<int>>(std::string address)>;

    explicit LatencyTester(Ping ping) : ping_(std::move(ping)) {}

    void test(const std::vector<NodeInfo>& nodes);  // in place of what is being tested
    void test_missing(const std::vector<NodeInfo>& nodes);

    Cell<std::map<std::string, Latency>> results;  // by the nodes' codes
    Cell<std::set<std::string>> testing;

  private:
    Task<> run(std::vector<NodeInfo> nodes);
    Task<std::monostate> work(std::deque<NodeInfo>* left);
    Task<Latency> measure(std::string address);

    const Ping ping_;
    TaskSlot running_;
};

}  // namespace torvale
