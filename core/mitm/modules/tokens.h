#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "mitm/modules/refusal.h"

// The words of a statement, such as
//     response if ${url} ~= /ads/ then response.json.delete("banner")
namespace torvale::mitm {

struct Word {
    std::string text;
};
struct Variable {
    std::string name;
};
struct Quoted {
    struct Part {
        std::string text;  // or the name of a variable
        bool is_variable = false;
    };
    std::vector<Part> parts;

    const std::string* fixed() const {  // null: it has variables
        return parts.size() == 1 && !parts[0].is_variable ? &parts[0].text : nullptr;
    }
};
struct RawText {
    std::string text;
};
struct RegexLiteral {
    std::string pattern;
    std::string flags;

    std::string text() const {
        return flags.empty() ? pattern : "(?" + flags + ":" + pattern + ")";
    }
};
struct NumberText {
    std::string text;
};
struct Symbol {
    std::string_view text;
};
struct VariableList {
    std::vector<std::string> names;
};

using Token =
    std::variant<Word, Variable, Quoted, RawText, RegexLiteral, NumberText, Symbol, VariableList>;

Taken<std::vector<Token>> tokenize(std::string_view line);

// Walks through the tokens of a statement.
class Tokens {
  public:
    explicit Tokens(std::vector<Token> tokens) : tokens_(std::move(tokens)) {}

    bool take_word(std::string_view word);
    bool take_symbol(std::string_view symbol);
    Taken<> expect_symbol(std::string_view symbol);
    const Token* take();  // null: there is none left
    bool is_at_end() const { return next_ == tokens_.size(); }

    template <class T>
    const T* take_as() {  // null, and nothing is taken: it is something else
        const T* token = is_at_end() ? nullptr : std::get_if<T>(&tokens_[next_]);
        next_ += token != nullptr;
        return token;
    }

  private:
    std::vector<Token> tokens_;
    size_t next_ = 0;
};

}  // namespace torvale::mitm
