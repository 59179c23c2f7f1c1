#include "mitm/modules/condition.h"

#include <fmt/format.h>

#include <algorithm>
#include <variant>
#include <vector>

#include "base/text.h"
#include "mitm/modules/texts.h"
#include "yaml/value.h"

namespace torvale::mitm {
namespace {

struct Subject {
    enum class Kind : uint8_t { Url, Method, Status, Header };

    Kind kind = Kind::Url;
    Phase phase = Phase::Request;  // whose header
    std::string header;
};

struct Test {
    Subject subject;
    bool is_pattern = false;
    std::optional<std::string> value;  // absent: the header is missing
    std::string capture;               // empty: none
    size_t group_count = 0;
};

struct Group;
using Node = std::variant<bool, Test, std::unique_ptr<Group>>;  // a flag is a test that is decided

struct Group {
    bool is_any = false;  // else all
    std::vector<Node> nodes;
};

// Makes a group of what is left to be decided.
Node fold(bool is_any, std::vector<Node> nodes) {
    std::vector<Node> left;
    for (Node& node : nodes) {
        const bool* decided = std::get_if<bool>(&node);
        if (!decided)
            left.push_back(std::move(node));
        else if (*decided == is_any)
            return is_any;
    }
    if (left.empty()) return !is_any;
    if (left.size() == 1) return std::move(left[0]);
    return std::make_unique<Group>(is_any, std::move(left));
}

// How many groups a pattern has that could be asked for.
size_t count_groups(std::string_view pattern) {
    size_t count = 0;
    bool is_in_class = false;
    for (size_t i = 0; i < pattern.size(); ++i) {
        if (pattern[i] == '\\') {
            ++i;
        } else if (pattern[i] == '[' || pattern[i] == ']') {
            is_in_class = pattern[i] == '[';
        } else if (pattern[i] == '(' && !is_in_class) {
            const std::string_view next = pattern.substr(i + 1, 3);
            const bool is_named = next.starts_with("?P<") || next.starts_with("?'") ||
                                  (next.starts_with("?<") && next != "?<=" && next != "?<!");
            count += is_named || !next.starts_with('?');
        }
    }
    return count;
}

class Parser {
  public:
    Parser(Tokens& tokens, const Arguments& arguments, Phase phase)
        : tokens_(tokens), arguments_(arguments), phase_(phase) {}

    Taken<Node> any() { return group(true, "||"); }

  private:
    Taken<Node> group(bool is_any, std::string_view symbol) {
        std::vector<Node> nodes;
        do {
            nodes.push_back(TRY(is_any ? group(false, "&&") : item()));
        } while (tokens_.take_symbol(symbol));
        return fold(is_any, std::move(nodes));
    }

    Taken<Node> item() {
        if (!tokens_.take_symbol("(")) return test();
        if (++depth_ > 128) return unreadable("too many brackets");
        Node inner = TRY(any());
        TRY(tokens_.expect_symbol(")"));
        --depth_;
        return inner;
    }

    Taken<Node> test() {
        const Variable* variable = tokens_.take_as<Variable>();
        if (!variable) return unreadable("a test starts with a ${variable}");
        const bool is_pattern = tokens_.take_symbol("~=");
        if (!is_pattern && !tokens_.take_symbol("=="))
            return unreadable("a test compares with == or ~=");
        const Token* value = tokens_.take();
        if (!value) return unreadable("a test needs a value");
        std::string capture;
        if (tokens_.take_word("as")) {
            const Word* name = tokens_.take_as<Word>();
            if (!name) return unreadable("as needs a name");
            if (!is_pattern) return unreadable("as follows a ~= test");
            capture = name->text;
        }
        std::optional<Subject> subject = find_subject(variable->name);
        if (!subject) return TRY(decide(variable->name, is_pattern, *value));
        const bool is_of_response =
            subject->kind == Subject::Kind::Status ||
            (subject->kind == Subject::Kind::Header && subject->phase == Phase::Response);
        if (is_of_response && phase_ == Phase::Request)
            return unreadable(fmt::format("a request rule cannot read ${{{}}}", variable->name));
        Test test{.subject = std::move(*subject),
                  .is_pattern = is_pattern,
                  .capture = std::move(capture)};
        if (is_pattern) {
            test.value = TRY(pattern(*value));
            // `with_ends` puts the header's name in for each of them.
            const size_t starts = std::ranges::count(*test.value, '^');
            TRY(arguments_.allow_copy(starts * test.subject.header.size()));
        } else {
            test.value = TRY(literal(test.subject, *value));
        }
        if (test.subject.kind == Subject::Kind::Url && !test.capture.empty()) {
            if (const auto compiled = Pattern::compile(*test.value); !compiled)
                return unreadable(compiled.error().text());
            test.group_count = count_groups(*test.value);
        }
        return test;
    }

    static std::optional<Subject> find_subject(std::string_view name) {
        using enum Subject::Kind;
        if (name == "url") return Subject{Url};
        if (name == "request.method") return Subject{Method};
        if (name == "response.status") return Subject{Status};
        const auto parts = split_once(name, ".header[");
        if (!parts || !parts->second.ends_with(']')) return {};
        if (!is_one_of(parts->first, {"request", "response"})) return {};
        const std::string_view header = trim(parts->second.substr(0, parts->second.size() - 1));
        return Subject{Header, parts->first == "response" ? Phase::Response : Phase::Request,
                       std::string(trim(header, "'\""))};
    }

    Taken<std::string> pattern(const Token& token) {
        if (const auto* literal = std::get_if<RegexLiteral>(&token)) return literal->text();
        const auto* variable = std::get_if<Variable>(&token);
        if (!variable) return unreadable("~= takes a regex");
        const YamlValue value = TRY(arguments_.value_of(variable->name));
        if (!value.text())
            return unreadable(fmt::format("${{{}}} is not a string regex", variable->name));
        return *value.text();
    }

    Taken<std::optional<std::string>> literal(const Subject& subject, const Token& token) {
        if (subject.kind == Subject::Kind::Status) {
            const auto* number = std::get_if<NumberText>(&token);
            if (!number) return unreadable("a status compares with a number");
            return number->text;
        }
        const auto* word = std::get_if<Word>(&token);
        if (subject.kind == Subject::Kind::Header && word && word->text == "null")
            return std::nullopt;
        return TRY(to_text(token, arguments_));
    }

    // Tests what is known before any request comes.
    Taken<bool> decide(const std::string& name, bool is_pattern, const Token& token) {
        const YamlValue value = TRY(arguments_.value_of(name));
        if (is_pattern) {
            if (!value.text())
                return unreadable(fmt::format("${{{}}} is not a string to match", name));
            const auto compiled = Pattern::compile(TRY(pattern(token)));
            if (!compiled) return unreadable(compiled.error().text());
            return compiled->matches(*value.text());
        }
        const std::optional<YamlValue> other = TRY(constant(token));
        if (!other) return unreadable(fmt::format("${{{}}} == ?", name));
        const auto a = as_number(value), b = as_number(*other);
        if (a && b) return *a == *b;
        if (value.content().index() != other->content().index())
            return unreadable(fmt::format("${{{}}} is compared with another type", name));
        return value == *other;
    }

    Taken<std::optional<YamlValue>> constant(const Token& token) {
        if (const auto* word = std::get_if<Word>(&token)) {
            if (!is_one_of(word->text, {"true", "false"})) return std::nullopt;
            return YamlValue(word->text == "true");
        }
        if (const auto* variable = std::get_if<Variable>(&token))
            return TRY(arguments_.value_of(variable->name));
        if (const auto* number = std::get_if<NumberText>(&token))
            return YamlValue(std::strtod(number->text.c_str(), nullptr));
        if (std::holds_alternative<Quoted>(token) || std::holds_alternative<RawText>(token))
            return YamlValue(TRY(to_text(token, arguments_)));
        return std::nullopt;
    }

    static std::optional<double> as_number(const YamlValue& value) {
        const auto& content = value.content();
        if (const auto* number = std::get_if<uint64_t>(&content)) return double(*number);
        if (const auto* number = std::get_if<int64_t>(&content)) return double(*number);
        if (const auto* number = std::get_if<double>(&content)) return *number;
        return {};
    }

    Tokens& tokens_;
    const Arguments& arguments_;
    Phase phase_;
    int depth_ = 0;
};

// A pattern that is searched in the URL, or tried at the start of a head.
struct Compiled {
    enum class Place : uint8_t { Url, RequestHead, ResponseHead };

    Place place = Place::Url;
    std::string text;
};
using Place = Compiled::Place;

std::string escape(std::string_view text) {
    std::string result;
    for (const char c : text) {
        if (std::string_view("\\.+*?()|[]{}^$").contains(c)) result += '\\';
        result += c;
    }
    return result;
}

// The pattern for a part of a head: its ends are no longer those of the text.
std::string with_ends(std::string_view pattern, std::string_view start, std::string_view end) {
    std::string result;
    bool is_in_class = false;
    for (size_t i = 0; i < pattern.size(); ++i) {
        const char c = pattern[i];
        if (c == '[' || c == ']') is_in_class = c == '[';
        if (c == '\\' && i + 1 < pattern.size()) {
            result.append({c, pattern[++i]});
        } else if (!is_in_class && (c == '^' || c == '$')) {
            result += c == '^' ? start : end;
        } else {
            result += c;
        }
    }
    return result;
}

Compiled compile(const Test& test) {
    const std::string text =
        test.value ? (test.is_pattern ? *test.value : escape(*test.value)) : "";
    switch (test.subject.kind) {
        case Subject::Kind::Url:
            return {Place::Url, test.is_pattern ? text : fmt::format("^{}$", text)};
        case Subject::Kind::Method:
            if (!test.is_pattern) return {Place::RequestHead, fmt::format("(?={} )", text)};
            return {Place::RequestHead,
                    fmt::format("(?=[^ ]*?(?:{})[^ ]* )", with_ends(text, "^", "(?= )"))};
        case Subject::Kind::Status:
            if (!test.is_pattern)
                return {Place::ResponseHead, fmt::format(R"((?=\S+ {}(?: |\r\n)))", text)};
            return {Place::ResponseHead, fmt::format(R"((?=\S+ \d*?(?:{})\d*(?: |\r\n)))",
                                                     with_ends(text, "(?<= )", R"((?=[ \r]))"))};
        case Subject::Kind::Header:
            break;
    }
    const Place place =
        test.subject.phase == Phase::Response ? Place::ResponseHead : Place::RequestHead;
    const std::string name = fmt::format("(?i:{})", escape(test.subject.header));
    if (!test.value) return {place, fmt::format(R"((?![\s\S]*\r\n{}:))", name)};
    if (!test.is_pattern) return {place, fmt::format(R"((?=[\s\S]*\r\n{}: {}\r\n))", name, text)};
    return {place,
            fmt::format(R"((?=[\s\S]*\r\n{}: [^\r\n]*?(?:{})[^\r\n]*\r\n))", name,
                        with_ends(text, fmt::format(R"((?<=\n{}: ))", name), R"((?=\r\n))"))};
}

// All of the patterns, each anywhere in the text.
std::string join_all(const std::vector<std::string>& patterns) {
    std::string result = "^";
    for (const std::string& pattern : patterns)
        result += fmt::format(R"((?=[\s\S]*?(?:{})))", pattern);
    return result;
}

Taken<Compiled> compile(const Node& node) {
    if (const Test* test = std::get_if<Test>(&node)) return compile(*test);
    const auto* group = std::get_if<std::unique_ptr<Group>>(&node);
    if (!group) return refuse(Reason::Condition, "a test left after folding");
    std::vector<Compiled> items;
    for (const Node& inner : (*group)->nodes)
        items.push_back(TRY(compile(inner)));
    const auto is_of_url = [](const Compiled& item) { return item.place == Place::Url; };
    const bool is_any = (*group)->is_any;
    std::vector<std::string> texts;
    if (std::ranges::all_of(items, is_of_url)) {
        for (const Compiled& item : items)
            texts.push_back(is_any ? fmt::format("(?:{})", item.text) : item.text);
        return Compiled{Place::Url,
                        is_any ? fmt::format("{}", fmt::join(texts, "|")) : join_all(texts)};
    }
    for (const Compiled& item : items) {
        if (is_of_url(item))
            return refuse(Reason::Condition, "|| or a group mixes the URL with a head");
        if (item.place != items[0].place)
            return refuse(Reason::Condition, "|| or a group mixes the request and the response");
        texts.push_back(item.text);
    }
    return Compiled{items[0].place, is_any ? fmt::format("(?:{})", fmt::join(texts, "|"))
                                           : fmt::format("{}", fmt::join(texts, ""))};
}

}  // namespace

Taken<std::optional<Condition>> read_condition(Tokens& tokens, const Arguments& arguments,
                                               Phase phase) {
    const Node root = TRY(Parser(tokens, arguments, phase).any());
    Condition condition;
    if (const bool* decided = std::get_if<bool>(&root)) {
        if (!*decided) return std::nullopt;
        return condition;
    }
    std::vector<const Node*> conjuncts = {&root};
    if (auto* group = std::get_if<std::unique_ptr<Group>>(&root); group && !(*group)->is_any) {
        conjuncts.clear();
        for (const Node& node : (*group)->nodes)
            conjuncts.push_back(&node);
    }

    std::vector<std::string> urls;
    std::string request_head, response_head;
    for (const Node* node : conjuncts) {
        Compiled item = TRY(compile(*node));
        if (item.place == Place::Url) {
            condition.has_single_url_test = urls.empty() && std::holds_alternative<Test>(*node);
            urls.push_back(std::move(item.text));
        } else {
            (item.place == Place::RequestHead ? request_head : response_head) += item.text;
        }
    }
    for (const Node* node : conjuncts) {
        const Test* test = std::get_if<Test>(node);
        if (!test || test->capture.empty()) continue;
        const bool is_of_url =
            test->subject.kind == Subject::Kind::Url && condition.has_single_url_test;
        const bool is_new =
            condition.captures
                .emplace(test->capture, Condition::Capture{is_of_url, test->group_count})
                .second;
        if (!is_new || arguments.find(test->capture))
            return unreadable(fmt::format("capture {} is named twice", test->capture));
    }
    condition.tests_url = !urls.empty();
    if (condition.tests_url) condition.url = urls.size() == 1 ? urls[0] : join_all(urls);
    if (!request_head.empty()) condition.heads.request = RulePattern("^" + request_head);
    if (!response_head.empty()) condition.heads.response = RulePattern("^" + response_head);
    return condition;
}

}  // namespace torvale::mitm
