/*
 * Turns the last usable key combination that a list holds for an action into text such as
 * "Ctrl+Alt+K", or gives empty text when there is none.
 */
#include "main/shortcuts.h"

#include <algorithm>
#include <ranges>
#include <string_view>
#include <utility>

#include "desktop/key_names.h"

namespace torvale {
namespace {

// The order here is the order in the text, whatever order the modifiers were stored in.
constexpr std::pair<KeyModifier, std::string_view> kModifiers[] = {
    {KeyModifier::Fn, "Fn"},   {KeyModifier::CapsLock, "Caps Lock"}, {KeyModifier::Control, "Ctrl"},
    {KeyModifier::Alt, "Alt"}, {KeyModifier::Shift, "Shift"},        {KeyModifier::Meta, "Win"}};

bool is_usual(KeyModifier modifier) {  // a key with no other is just typed
    return modifier != KeyModifier::Fn && modifier != KeyModifier::CapsLock;
}

}  // namespace

std::string shortcut_of(const std::vector<HotKey>& keys, HotAction action) {
    const auto counts = [action](const HotKey& key) {
        return key.action == action && key.key && std::ranges::any_of(key.modifiers, is_usual);
    };
    // A later entry wins, but one without a key, or with just Fn or Caps Lock, is passed over for
    // an earlier one.
    const auto newest_first = keys | std::views::reverse;
    const auto found = std::ranges::find_if(newest_first, counts);
    if (found == newest_first.end()) return "";
    std::string text;
    for (const auto& [modifier, name] : kModifiers)
        if (std::ranges::count(found->modifiers, modifier)) text += std::string(name) + "+";
    return text + key_name(*found->key);
}

}  // namespace torvale
