#pragma once

#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"

namespace torvale::realm {

struct Event {
    std::string name;
    std::string data;
};

std::string write_event(const Event& event);

// Reads events out of an endless answer.
class EventReader {
  public:
    // Takes what has come and gives the events that end there. Fails once a line or an event gets
    // too long: what follows can't be read either.
    Result<std::vector<Event>> add(Bytes piece);

  private:
    std::string text_;  // of the line that hasn't ended
    Event event_;       // the same
};

}  // namespace torvale::realm
