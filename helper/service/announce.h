#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"

namespace torvale {

// The file `Port`, by which the GUI finds the service. It goes with the object.
class PublishedPort {
  public:
    static Result<PublishedPort> publish(const std::string& folder, uint16_t port);
    PublishedPort(PublishedPort&&) = default;
    ~PublishedPort();

  private:
    explicit PublishedPort(std::string path) : path_(std::move(path)) {}

    std::string path_;  // empty in an object that was moved from
};

// Tells systemd, or what else started the service and wants to know, how it gets on: "READY=1".
Result<> tell_supervisor(std::string_view state);

}  // namespace torvale
