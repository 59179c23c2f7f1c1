#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace torvale {

struct Uuid {
    std::array<uint8_t, 16> bytes{};

    static Uuid random();

    // With or without hyphens, in braces, or led by "urn:uuid:"; in any case.
    static std::optional<Uuid> parse(std::string_view text);

    // The id of a user whose profile may give it as a UUID or as any other text, which then always
    // gives the same one.
    static Uuid from_user_text(std::string_view text);

    std::string text() const;  // 8-4-4-4-12 lower-case digits

    auto operator<=>(const Uuid&) const = default;
};

}  // namespace torvale
