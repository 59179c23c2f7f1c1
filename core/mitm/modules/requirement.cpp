#include "mitm/modules/requirement.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <string>
#include <variant>
#include <vector>

#include "base/character.h"
#include "base/text.h"
#include "base/wildcard.h"
#include "mitm/modules/splitting.h"
#include "regex/pattern.h"

namespace torvale::mitm {
namespace {

constexpr double kCoreVersion = 6010000;

// Thrown where the text can't be read; caught in test_requirement.
struct Unreadable {};

std::vector<std::string_view> tokenize(std::string_view text) {
    constexpr std::string_view kOperators[] = {
        "&&", "||", "==", "=>", ">=", "=<", "<=", "!=", "<>", "(", ")", "=", ">", "<", "!"};
    std::vector<std::string_view> tokens;
    for (text = trim(text); !text.empty(); text = trim(text)) {
        size_t length = 1;
        const auto found = std::ranges::find_if(
            kOperators, [&](std::string_view word) { return text.starts_with(word); });
        if (found != std::end(kOperators)) {
            length = found->size();
        } else if (text[0] == '"' || text[0] == '\'') {
            const size_t close = text.find(text[0], 1);
            if (close == text.npos) throw Unreadable();
            length = close + 1;
        } else if (begins_name(text[0])) {
            while (length < text.size() && (begins_name(text[length]) || is_digit(text[length])))
                ++length;
        } else if (is_digit(text[0]) || text[0] == '-') {
            while (length < text.size() && (is_digit(text[length]) || text[length] == '.'))
                ++length;
        } else {
            throw Unreadable();
        }
        tokens.push_back(text.substr(0, length));
        text.remove_prefix(length);
    }
    return tokens;
}

using Value = std::variant<double, std::string>;

std::string written(const Value& value) {
    const auto* number = std::get_if<double>(&value);
    return number ? fmt::format("{}", *number) : std::get<std::string>(value);
}

// Every part is looked at, whatever the parts before it say: what can't be read never holds.
class Evaluator {
  public:
    Evaluator(std::vector<std::string_view> tokens, std::string_view language)
        : tokens_(std::move(tokens)), language_(language) {}

    bool run() {
        const bool result = any();
        if (next_ != tokens_.size()) throw Unreadable();
        return result;
    }

  private:
    bool any() {
        bool result = all();
        while (take("||") || take("OR"))
            result |= all();
        return result;
    }

    bool all() {
        bool result = negation();
        while (take("&&") || take("AND"))
            result &= negation();
        return result;
    }

    bool negation() {
        if (++depth_ > 128) throw Unreadable();
        bool result = false;
        if (take("!") || take("NOT")) {
            result = !negation();
        } else if (take("(")) {
            result = any();
            if (!take(")")) throw Unreadable();
        } else {
            const Value left = value();
            const std::string word = to_upper(token());
            result = compare(left, word, value());
        }
        --depth_;
        return result;
    }

    bool take(std::string_view word) {
        const bool is_next = next_ < tokens_.size() && equal_ignoring_case(tokens_[next_], word);
        next_ += is_next;
        return is_next;
    }
    std::string_view token() {
        if (next_ == tokens_.size()) throw Unreadable();
        return tokens_[next_++];
    }

    Value value() {
        const std::string_view text = token();
        if (text[0] == '"' || text[0] == '\'') return std::string(text.substr(1, text.size() - 2));
        double number = 0;
        const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
        if (error == std::errc() && end == text.end()) return number;
        if (text == "LANGUAGE") return std::string(language_);
        if (text == "CORE_VERSION") return kCoreVersion;
        if (is_one_of(text, {"SYSTEM", "SYSTEM_VERSION", "DEVICE_NAME", "DEVICE_MODEL"}))
            return std::string();
        throw Unreadable();
    }

    static bool compare(const Value& left, std::string_view word, const Value& right) {
        const auto* a = std::get_if<double>(&left);
        const auto* b = std::get_if<double>(&right);
        if (a && b) return compare_order(*a, word, *b);
        const std::string text = written(left), other = written(right);
        if (word == "CONTAINS") return text.contains(other);
        if (word == "BEGINSWITH") return text.starts_with(other);
        if (word == "ENDSWITH") return text.ends_with(other);
        if (word == "LIKE") return wildcard_match(other, text);
        if (word != "MATCHES") return compare_order(text, word, other);
        const auto pattern = Pattern::compile("^(?:" + other + ")$");
        if (!pattern) throw Unreadable();
        return pattern->matches(text);
    }

    template <class T>
    static bool compare_order(const T& a, std::string_view word, const T& b) {
        if (is_one_of(word, {"=", "=="})) return a == b;
        if (is_one_of(word, {"!=", "<>"})) return a != b;
        if (is_one_of(word, {">=", "=>"})) return a >= b;
        if (is_one_of(word, {"<=", "=<"})) return a <= b;
        if (word == ">") return a > b;
        if (word == "<") return a < b;
        throw Unreadable();
    }

    std::vector<std::string_view> tokens_;
    std::string_view language_;
    size_t next_ = 0;
    int depth_ = 0;
};

}  // namespace

std::optional<ipc::MitmOffReason> test_requirement(std::string_view text,
                                                   std::string_view language) {
    try {
        if (Evaluator(tokenize(text), language).run()) return {};
        return ipc::MitmOffReason::Requirement;
    } catch (const Unreadable&) {
        return ipc::MitmOffReason::RequirementUnreadable;
    }
}

}  // namespace torvale::mitm
