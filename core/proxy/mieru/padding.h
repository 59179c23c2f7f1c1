#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace torvale::mieru {

// Random bytes in small portions, for which the system is asked in large ones.
class RandomStock {
  public:
    void fill(std::span<uint8_t> out);
    uint64_t number();
    uint64_t up_to(uint64_t most) { return number() % (most + 1); }  // all as likely

    // Small ones far more often than large ones.
    uint64_t skewed_up_to(uint64_t most);

  private:
    std::array<uint8_t, 2048> bytes_;
    size_t used_ = bytes_.size();
};

// What stands behind a segment that opens or closes a session: mostly ones, or with a run of text
// inside. Each user always has the same kind.
class SessionPadding {
  public:
    explicit SessionPadding(std::string_view user);

    // Behind a segment of that size.
    std::vector<uint8_t> make(size_t most, size_t segment, RandomStock& random) const;

  private:
    bool is_of_ones_;
};

}  // namespace torvale::mieru
