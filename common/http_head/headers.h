#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace torvale::http {

// The header fields of a message, in their order and with their exact bytes. Names compare without
// regard to case. All text lies in one piece of memory, so that a head of many small lines costs
// little more than its size; views into it hold until the next change.
class Headers {
  public:
    struct Field {
        std::string_view name;
        std::string_view value;
    };

    class Iterator {
      public:
        Iterator(const Headers& headers, size_t index) : headers_(headers), index_(index) {}
        Field operator*() const { return headers_.at(headers_.places_[index_]); }
        Iterator& operator++() {
            ++index_;
            return *this;
        }
        bool operator==(const Iterator& other) const { return index_ == other.index_; }

      private:
        const Headers& headers_;
        size_t index_;
    };

    Iterator begin() const { return {*this, 0}; }
    Iterator end() const { return {*this, places_.size()}; }
    size_t size() const { return places_.size(); }

    std::optional<std::string_view> find(std::string_view name) const;  // the first of this name
    bool has(std::string_view name) const { return find(name).has_value(); }
    size_t count(std::string_view name) const;

    // Whether the comma-separated values of this name hold the token, in any case.
    bool has_token(std::string_view name, std::string_view token) const;

    void add(std::string_view name, std::string_view value);
    void remove(std::string_view name);

    // One field in place of all of this name, where the first of them stood.
    void set(std::string_view name, std::string_view value);

    // Appends the fields as lines.
    void write_to(std::string& head) const;

  private:
    struct Place {
        uint32_t name;  // where it begins; the value follows it
        uint32_t value;
        uint32_t end;
    };

    Field at(const Place& place) const {
        const std::string_view text = text_;
        return {text.substr(place.name, place.value - place.name),
                text.substr(place.value, place.end - place.value)};
    }

    std::string text_;
    std::vector<Place> places_;
};

// Names and methods are tokens: some characters, none of them a separator.
bool is_token(std::string_view text);

// Values hold no control characters but tabs.
bool is_field_value(std::string_view text);

// Fails where a name or a value isn't one of these.
Result<> check(const Headers& headers);

std::string canonical_name(std::string_view name);  // such as Content-Type

}  // namespace torvale::http
