/*
 * Turns the tree of boxes into a tree of nodes for screen readers and tests. `Ui::access` starts
 * at the root with the whole window as the visible area, and `add` goes down from there, leaving
 * out what can't be reached or seen. Boxes without a role pass their children on to the node
 * around them. Once a node has its children, the texts in buttons, headings and the like are
 * folded into its name or details.
 */
#include "toolkit/view/access.h"

#include <fmt/format.h>

#include <iterator>

#include "base/text.h"
#include "toolkit/view/ui.h"

namespace torvale {
namespace {

// Indexed by Role, so the order must be the same and a new role needs its name at the same place.
constexpr const char* kRoles[] = {"none",      "window", "group",    "text",   "heading",
                                  "image",     "link",   "button",   "toggle", "option",
                                  "field",     "list",   "row",      "tab",    "menu",
                                  "menu_item", "dialog", "progress", "slider"};

// Roles whose inner texts are told as part of themselves. A list or a dialog keeps its texts as
// nodes.
bool acts(Role role) {
    return role == Role::link || role == Role::button || role == Role::toggle ||
           role == Role::option || role == Role::tab || role == Role::menu_item;
}

// What it holds tells more of it, or how it's called if it has no name of its own. Then that isn't
// told twice.
void tell_by_parts(AccessNode& node) {
    // A copy, because `told` may refer to the name itself and then grows in the loop.
    const std::string name = node.access.name;
    std::string& told = name.empty() ? node.access.name : node.access.details;
    const auto is_plain = [](const AccessNode& child) {
        return child.access.role == Role::text || child.access.role == Role::image;
    };
    // A toggle without a name that holds "Tunnel" and "Off" is called "Tunnel, Off". If it is
    // already named "Tunnel", the first text is used up by the prefix and its details become
    // "Off".
    for (const AccessNode& child : node.children) {
        std::string_view text = is_plain(child) ? child.access.name : std::string_view();
        if (!name.empty() && text.starts_with(name)) text.remove_prefix(name.size());
        text = trim(text);
        if (!text.empty()) told += (told.empty() ? "" : ", ") + std::string(text);
    }
    // Pictures go too, even those without a name. Other children, such as a button in a row of
    // options, remain.
    std::erase_if(node.children, is_plain);
}

void add(Box& box, Rect clip, std::vector<AccessNode>& nodes) {
    // Leaves out everything inside as well.
    if (box.hidden || box.inert) return;
    const Rect area = box.area().moved(box.origin());
    Access access = box.view->access(box);
    // Measured against what the boxes around it let through. Its own clipping concerns what is in
    // it.
    const bool in_sight = !clip.cut(area).empty();
    if (box.view->clips) clip = clip.cut(area);
    if (access.role == Role::text && access.name.empty()) return;
    // The children go into the same list, one level higher. A box out of sight is still searched,
    // as its children may reach into view if it doesn't clip them.
    if (access.role == Role::none || !in_sight) {
        for (Box* child : box.as_read())
            add(*child, clip, nodes);
        return;
    }
    AccessNode node{box.weak_from_this(), std::move(access), {}};
    if (node.access.role != Role::text)  // which says all that is in it
        for (Box* child : box.as_read())
            add(*child, clip, node.children);
    // Has to follow the children, whose names it uses.
    if (acts(node.access.role) || node.access.role == Role::heading) tell_by_parts(node);
    nodes.push_back(std::move(node));
}

}  // namespace

// Two spaces for each level, and empty parts are left out. The children's lines follow their
// parent's.
std::string AccessNode::text(int depth) const {
    std::string line = fmt::format("{:{}}{}", "", 2 * depth, kRoles[int(access.role)]);
    if (!access.name.empty()) line += fmt::format(" \"{}\"", access.name);
    if (!access.value.empty()) line += fmt::format(" = \"{}\"", access.value);
    if (!access.details.empty()) line += fmt::format(" ({})", access.details);
    if (access.checked) line += " checked";
    if (!access.enabled) line += " disabled";
    line += '\n';
    for (const AccessNode& child : children)
        line += child.text(depth + 1);
    return line;
}

// Looks at itself first and then in depth, so the first of several equal ones is found. The result
// points into this tree and lives no longer than it.
const AccessNode* AccessNode::find(Role role, std::string_view name) const {
    if (access.role == role && access.name == name) return this;
    for (const AccessNode& child : children)
        if (const AccessNode* found = child.find(role, name)) return found;
    return nullptr;
}

// Built anew at each call. The window's node is put on top, whatever role the root box has.
AccessNode Ui::access() const {
    AccessNode window{root_, {Role::window}, {}};
    add(*root_, {0, 0, size_.width, size_.height}, window.children);
    return window;
}

}  // namespace torvale
