#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "options/warning.h"
#include "yaml/document.h"
#include "yaml/value.h"

namespace torvale {

enum class KeyClass : uint8_t {
    Read,
    Unsupported,    // accepted, but what it asks for is not done
    WithoutEffect,  // accepted, and there is nothing to say about it
};

// The class of a key in a section, which is named by its path ("dns.fallback-filter") and is empty
// for the root. Absent: the key is unknown there.
std::optional<KeyClass> class_of_key(std::string_view section, std::string_view key);

// Warns of a key that is unknown, or set and unsupported. Gives its class.
std::optional<KeyClass> check_key(std::vector<ProfileWarning>& warnings, std::string_view section,
                                  std::string_view key, const YamlValue& value);

// The same for all keys of a section and of the sections inside it.
void check_section_keys(std::vector<ProfileWarning>& warnings, std::string_view section,
                        const YamlMapping& mapping);

inline constexpr std::string_view kUnsupportedKey =
    "key is not supported by this core and is ignored";

// A profile may keep templates for merge keys under names of its own. This removes those: the
// unknown entries that have an anchor in them.
YamlMapping without_templates(const YamlMapping& root, const AnchorTree& anchors);

}  // namespace torvale
