#pragma once

#include <cmath>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "group/choice.h"
#include "group/smart_book.h"
#include "regex/pattern.h"

namespace torvale {

// Takes the member that will probably be the fastest one for the destination: by its delays, by its
// failures and by what became of earlier connections there.
class SmartChoice final : public Choice {
  public:
    explicit SmartChoice(const GroupConfig& config);

    size_t choose(const ChoiceInput& input) override;
    void forget() override { best_.clear(); }

    SmartBook& book() { return book_; }

    enum class Measured : uint8_t { None, Some, All };
    Measured measured(const ChoiceInput& input);  // members

    // The members to try after others have failed, the most promising first.
    std::vector<size_t> order_after(const ChoiceInput& input,
                                    const std::vector<std::string>& tried);

  private:
    static constexpr double kNone = INFINITY;

    void learn_members(const ChoiceInput& input);
    void learn_factors(std::span<const EntryPtr> members);
    std::optional<size_t> place_of(std::string_view name) const;
    double score(const ChoiceInput& input, size_t place) const;
    size_t rank(const ChoiceInput& input, const SmartBook::Destination* known) const;
    size_t soonest(const ChoiceInput& input, const SmartBook::Destination* known) const;

    const double tolerance_;
    std::vector<std::pair<Pattern, double>> factors_;
    std::unordered_map<std::string, double> known_factors_;  // by name: trying patterns takes long
    SmartBook book_;
    std::string best_;

    // Of the members as they were last seen.
    std::optional<uint64_t> version_;
    std::vector<double> delays_;    // without penalties
    std::vector<size_t> by_delay_;  // the fastest first
    std::unordered_map<std::string_view, size_t> places_;
};

}  // namespace torvale
