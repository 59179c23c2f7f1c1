#pragma once

#include <memory>
#include <optional>
#include <string>

#include "async/task.h"
#include "base/error.h"
#include "platform/home.h"

namespace torvale {

// The profile on its way to the core. It holds the node's password, so it lies on the disk no
// longer than the core needs it. A disk may hang, as that of a network does: nobody has to wait for
// it, and what comes too late does no harm to what was saved or removed since.
class ProfileFile {
  public:
    explicit ProfileFile(std::shared_ptr<const Home> home);

    Task<Result<>> save(std::string text) const;
    void remove() const;  // soon

  private:
    struct State;

    auto change(std::optional<std::string> text) const;

    const std::shared_ptr<State> state_;
};

}  // namespace torvale
