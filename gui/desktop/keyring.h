#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "async/task.h"
#include "base/error.h"
#include "desktop/bus.h"

namespace torvale {

// The desktop's keeper of secrets, which opens when the user logs in. It may ask the user for his
// password first. Every call fails where there is none.
class Keyring {
  public:
    explicit Keyring(std::shared_ptr<Bus> bus) : bus_(std::move(bus)) {}

    Task<Result<std::optional<std::string>>> read(std::string name);
    Task<Result<>> write(std::string name, std::string secret);  // replaces the old one

  private:
    Task<Result<std::string>> open_session();
    Task<Result<>> unlock(std::string object);
    Task<Result<>> prompt(std::string path);  // lets the user answer; "/": nothing to ask

    const std::shared_ptr<Bus> bus_;
};

}  // namespace torvale
