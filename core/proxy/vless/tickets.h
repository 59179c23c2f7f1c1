#pragma once

#include <chrono>
#include <deque>
#include <map>
#include <optional>
#include <set>
#include <variant>

#include "base/clock.h"
#include "crypto/secret.h"

namespace torvale {

// What a listener remembers of connections that clients may resume. Each ticket works for many, but
// for none twice. On the main loop.
class Tickets {
  public:
    using Number = Secret<16>;

    enum class Refusal : uint8_t { Unknown, Repeated };

    void add(const Number& number, const Secret<64>& secret, Clock::duration lifetime);

    // `use` tells the client's connections apart.
    std::variant<Secret<64>, Refusal> take(const Number& number, const Secret<32>& use);

  private:
    struct Entry {
        Secret<64> secret;
        Clock::time_point expires;
        std::set<Secret<32>> uses;
    };

    void drop_oldest();
    void drop_expired();

    std::map<Number, Entry> entries_;
    std::deque<Number> in_order_;
    size_t uses_ = 0;  // of all entries
};

}  // namespace torvale
