#pragma once

#include <cmath>
#include <string>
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

    // The members to try after others have failed, the most promising first.
    std::vector<size_t> order_after(const ChoiceInput& input,
                                    const std::vector<std::string>& tried);

  private:
    static constexpr double kNone = INFINITY;

    const std::vector<double>& delays(const ChoiceInput& input);
    std::vector<double> scores(const ChoiceInput& input);
    size_t rank(const ChoiceInput& input, const SmartBook::Destination* known);
    size_t soonest(const ChoiceInput& input) const;

    const double tolerance_;
    std::vector<std::pair<Pattern, double>> factors_;
    SmartBook book_;
    std::string best_;
    std::vector<double> delays_;  // without penalties
    uint64_t delays_version_ = 0;
};

}  // namespace torvale
