#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace torvale::dns {

// A domain name as messages carry it, in the spelling that it came with. Upper and lower case are
// equal.
class Name {
  public:
    static constexpr size_t kLongest = 255;

    Name() : wire_(1, '\0') {}  // the root

    // "www.example.org", with or without a dot at the end. "\." and "\046" stand for a dot that
    // doesn't separate labels. Absent for what can't be a name.
    static std::optional<Name> parse(std::string_view text);

    // What a message holds at this place, with every pointer in it followed.
    static Name from_wire(std::string wire) { return Name(std::move(wire)); }

    // Each label behind its length, then a zero.
    const std::string& wire() const { return wire_; }

    std::string text() const;  // without a dot at the end; empty for the root

    bool operator==(const Name& other) const;

  private:
    explicit Name(std::string wire) : wire_(std::move(wire)) {}

    std::string wire_;
};

// Bytes as zone files write them: those that aren't printable or have a meaning, which `special`
// lists, behind a backslash.
void append_escaped(std::string& text, std::string_view bytes, std::string_view special);

}  // namespace torvale::dns
