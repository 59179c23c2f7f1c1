#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

namespace torvale {

// Names those of thousands of patterns that may match a text: the ones whose fixed parts occur in
// it. One pass over the text finds them. The others can't match. The patterns are such that
// `Pattern::compile` takes them, with letters as they are. Any number of threads may ask.
class PatternIndex {
  public:
    PatternIndex() = default;  // of no patterns

    // `common` is what most texts have in them, so that it tells nothing about a text.
    explicit PatternIndex(std::span<const std::string_view> patterns, std::string_view common = {});

    // Their positions, in order. What comes out empty has taken no memory.
    std::vector<size_t> find_candidates(std::string_view text) const;

  private:
    class Parts;

    std::shared_ptr<const Parts> parts_;  // null: there are no patterns
};

}  // namespace torvale
