/*
 * Builds the page on which a node is chosen: the nodes in a free and a VIP section, or a text in
 * their place when there are none. A tap on a usable node closes the page and passes its code to
 * the app, while a tap on another opens a dialog that says why it can't be used. Delays and the
 * refresh button are views given as functions, so that the frequent latency results needn't build
 * the whole page again.
 */
#include <algorithm>

#include "kit/floating/dialog.h"
#include "screens/back_bar.h"
#include "screens/explain.h"
#include "screens/node_parts.h"

namespace torvale {
namespace {

void tell_why_not(App& app, const NodeInfo& node) {
    Dialog dialog{.title = node.name, .text = explain(app, node.unusable_reason)};
    // If there is something the user can do about the reason, the dialog offers it beside cancel;
    // otherwise it can just be confirmed.
    if (const auto next = next_step(app, node.unusable_reason))
        dialog.actions = {{texts::cancel()}, {next->name, next->take}};
    else
        dialog.actions = {{texts::confirm()}};
    app.floats.show(dialog);
}

struct NodeRow {
    App* app;
    std::string key;  // the node's code
    // Rows are compared by this pointer and not by what it points at, so a row from a new list
    // counts as changed even if the node reads the same.
    std::shared_ptr<const NodeInfo> node;
    bool selected;
    bool operator==(const NodeRow&) const = default;
    View build() const {
        // A node that was chosen earlier but can't be used now loses its mark; its subtitle then
        // says why.
        const bool marked = selected && node->usable;
        return ListRow{
            .name = node->name,
            .lead = node_flag(*node),
            .title = node_title(*node),
            .subtitle =
                node_details(*node, node->usable ? "" : explain(*app, node->unusable_reason)),
            .trail = [row = *this, marked] { return row.end(marked); },  // it alone changes often
            .selected = marked,
            .on_tap = [app = app, node = node] { choose(*app, *node); },
        };
    }

  private:
    View end(bool marked) const {
        const View delay = node_delay(*app, *node);
        // The trail always gets a view, if need be an empty gap, when there's neither a mark nor a
        // delay.
        if (!marked) return delay ? delay : Gap{0};
        const View mark = ReadAs{texts::selected(), Icon{glyphs::check, 20, theme().mark}};
        return Row{.gap = 8, .children = {delay, mark}};
    }
    static void choose(App& app, const NodeInfo& node) {
        // An unusable node leaves both the page and the current choice as they are.
        if (!node.usable) return tell_why_not(app, node);
        app.back();
        app.choose(node.code);
    }
};

View legend() {
    return Frame{
        .width = fill,
        .top = 16,
        .child = Flow{.gap = 16,
                      .below = 6,
                      .align = 0.5,
                      .children = {load_legend(NodeLoad::Idle), load_legend(NodeLoad::Busy),
                                   load_legend(NodeLoad::Full)}}};
}

View nothing(App& app) {
    // Without a bootstrap the nodes are still on their way, so no retry is offered. With one, the
    // list is truly empty.
    if (!*app.account.bootstrap)
        return Frame{.width = fill, .top = 48, .child = Heading{texts::getting_nodes()}};
    return Frame{.width = fill,
                 .top = 48,
                 .child = Column{.align = 0.5,
                                 .children = {
                                     Heading{texts::no_nodes()},
                                     Gap{8},
                                     Text{texts::try_later(), type::subheadline, theme().soft},
                                     Gap{12},
                                     TextButton{texts::retry(), app.refresh_nodes},
                                 }}};
}

std::vector<View> rows(App& app) {
    const auto nodes = app.account.nodes();
    if (nodes->empty()) return {Gap{35}, nothing(app)};
    const auto current = app.current_node();
    std::vector<View> free, vip;
    for (const NodeInfo& node : *nodes)
        (node.tier == NodeTier::Free ? free : vip)
            .push_back(
                NodeRow{&app, node.code, {nodes, &node}, current && current->code == node.code});
    std::vector<View> rows;
    const auto add = [&](std::string title, std::vector<View> section) {
        // A section without nodes gets no title either.
        if (section.empty()) return;
        rows.push_back(SectionTitle{title});
        rows.push_back(Group{std::move(section)});
    };
    add(texts::free_nodes(), std::move(free));
    add(texts::vip_nodes(), std::move(vip));
    // The legend explains the bars, so one node with a known load is enough to show it.
    if (std::ranges::any_of(*nodes, [](const NodeInfo& node) { return node.load.has_value(); }))
        rows.push_back(legend());
    return rows;
}

}  // namespace

View nodes(App& app) {
    const View refresh = [&app] {  // alone follows each result
        // The button has nothing to call while the list is being fetched or any node is being
        // tested, so a second round can't be started from here.
        const bool is_busy = *app.is_refreshing_nodes || !app.latency.testing->empty();
        return BarButton{texts::refresh(), glyphs::refresh, is_busy ? nullptr : app.refresh_nodes};
    };
    return Page{
        .keep = "nodes",
        .bar = back_bar(
            texts::choose_node(), [&app] { app.back(); }, refresh),
        .children = rows(app),
    };
}

}  // namespace torvale
