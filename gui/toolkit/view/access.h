#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace torvale {

class Box;

enum class Role {
    none,  // only holds others
    window,
    group,
    text,
    heading,
    image,
    link,
    button,
    toggle,
    option,
    field,
    list,
    row,
    tab,
    menu,
    menu_item,
    dialog,
    progress,
    slider,
};

// What a box is to someone who doesn't see it, and to a test that looks for it.
struct Access {
    Role role = Role::none;
    std::string name = {};   // none: the texts in it
    std::string value = {};  // what is written, or how far it is
    bool enabled = true, checked = false;
    std::string details = {};  // what is in it besides its name
    double most = 0;           // a slider's value, which is a number from 0 on
    bool is_cut = false;       // a text of which less is seen

    bool operator==(const Access&) const = default;
};

// A part of the window as a screen reader tells it. What is covered, leaves or is out of sight
// isn't there.
struct AccessNode {
    std::weak_ptr<Box> box;
    Access access;
    std::vector<AccessNode> children;

    const AccessNode* find(Role role, std::string_view name) const;

    // A line for each node, as a test compares it: `toggle "Tunnel" checked`.
    std::string text(int depth = 0) const;
};

}  // namespace torvale
