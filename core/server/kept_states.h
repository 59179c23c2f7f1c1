#pragma once

#include <map>
#include <memory>
#include <string>
#include <typeindex>
#include <utility>

namespace torvale {

// What the servers of listeners know about their clients, and still know when another profile has
// been applied. For the main loop.
class KeptStates {
  public:
    // The same one each time for a listener's name.
    template <class State>
    std::shared_ptr<State> of(const std::string& listener) {
        std::shared_ptr<void>& state = states_[{listener, typeid(State)}];
        if (!state) state = std::make_shared<State>();
        return std::static_pointer_cast<State>(state);
    }

  private:
    std::map<std::pair<std::string, std::type_index>, std::shared_ptr<void>> states_;
};

}  // namespace torvale
