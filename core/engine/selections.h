#pragma once

#include <map>
#include <memory>
#include <string>

#include "async/task.h"
#include "platform/string_map.h"

namespace torvale {

class ProfileOutbounds;

// The members that people chose in groups, kept in the home directory beyond a restart. Choices of
// groups that the present profile doesn't have stay for one that has them again.
class Selections {
  public:
    explicit Selections(std::shared_ptr<const Home> home) : home_(std::move(home)) {}

    // With `on`, later choices are remembered too. A file that can't be read is logged, and nothing
    // is remembered.
    Task<> remember(bool on);

    // Those of the file first, then what the host program wants.
    void restore(ProfileOutbounds& proxies, const std::map<std::string, std::string>& wanted) const;

    // An empty member forgets the choice. Failures to save are logged.
    Task<> set(std::string group, std::string member);
    Task<> save();

  private:
    const std::shared_ptr<const Home> home_;
    std::unique_ptr<StringMap> file_;  // null until somebody wants it
    bool is_on_ = false;
};

}  // namespace torvale
