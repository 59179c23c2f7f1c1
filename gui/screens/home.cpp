/*
 * Puts together the home screen: account problems, the connect button, a notice about traffic, the
 * chosen node with the routing, and the data left. The parts are functions over the one App, which
 * they hold by reference, so it has to outlive the page. Nothing is stored here; presses go to the
 * App's actions or open its pages. Data that isn't known yet is shown as such and not as zero.
 */
#include <fmt/format.h>

#include <algorithm>

#include "kit/controls/button.h"
#include "kit/glyphs/glyphs.h"
#include "kit/pages/page.h"
#include "screens/account_notices.h"
#include "screens/connect_button.h"
#include "screens/explain.h"
#include "screens/node_parts.h"
#include "screens/notice.h"
#include "screens/wordmark.h"
#include "texts/format.h"
#include "texts/texts.h"

namespace torvale {
namespace {

// The texts differ by whether VIP data is owed or being used. Without a notice an empty gap keeps
// this entry a valid view.
View traffic_notice(App& app) {
    switch (app.notice()) {
        case TrafficNotice::Debt:
            return Notice{
                .glyph = glyphs::warning,
                .title = texts::vip_paused(),
                .text = texts::why_vip_paused(format_bytes(app.left()->vip_debt)),
                .actions = {TextButton{texts::dashboard(), [&app] { app.open_web("/app"); }}},
                .is_error = true};
        case TrafficNotice::UsingVip:
            return Notice{.glyph = glyphs::info,
                          .title = texts::using_vip(),
                          .text = texts::why_using_vip(reset_time(app)),
                          .actions = {TextButton{texts::got_it(), app.dismiss_notice}}};
        case TrafficNotice::None:
            break;
    }
    return Gap{0};
}

View current_node(App& app) {
    const auto open_nodes = [&app] {
        // The page is opened first and the delays that are still missing are asked for after it.
        app.open([&app] { return nodes(app); });
        app.measure_missing();
    };
    if (const auto node = app.current_node())
        return ListRow{
            .name = node->name,
            .lead = node_flag(*node),
            .title = node_title(*node),
            .subtitle = node_details(*node),
            .trail = forward(node_delay(app, *node, /*tells_testing=*/false)),
            .on_tap = open_nodes,
        };
    // Without a node the row still opens the list. The subtitle tells an empty list from one that
    // hasn't come yet, by whether there is a bootstrap.
    return ListRow{
        .name = texts::choose_node(),
        .title = row_title(texts::choose_node()),
        .subtitle = Text{*app.account.bootstrap ? texts::no_nodes() : texts::getting_nodes(),
                         type::subheadline, theme().soft},
        .trail = forward(),
        .on_tap = open_nodes,
    };
}

View routing(App& app) {
    return ListRow{
        .name = texts::routing(),
        .lead = row_icon(glyphs::routing),
        .title = row_title(texts::routing()),
        .trail = forward(Text{app.routing(), type::caption, theme().soft, any_lines, 1}),
        .on_tap = app.open_routing,
    };
}

// Negative amounts count as 0. Whole megabytes and the rest are handled apart, so that only the
// rest, below one megabyte, is multiplied by 20 and large amounts can't overflow.
std::string megabytes(int64_t bytes) {  // with one decimal, halves rounded up
    constexpr int64_t megabyte = 1 << 20;
    const int64_t whole = std::max<int64_t>(bytes, 0) / megabyte,
                  rest = std::max<int64_t>(bytes, 0) % megabyte;
    // Adding one megabyte before dividing by two rounds to the nearest tenth. For 1572864 bytes,
    // whole is 1 and rest 524288, which gives 10 + 5 tenths, or 1.5. For 1048575 the rest alone
    // gives 10 tenths, and as the split into digits comes last this is 1.0 and not 0.10.
    const int64_t tenths = 10 * whole + (20 * rest + megabyte) / (2 * megabyte);
    return fmt::format("{}.{}", tenths / 10, tenths % 10);
}

View amount(std::string label, std::optional<int64_t> bytes) {
    // Number and unit are separate spans on the card, so ReadAs gets them as one phrase with the
    // label. For an unknown amount it gets the label alone, while the card has a dash.
    const std::string told = bytes ? fmt::format("{} {} MB", label, megabytes(*bytes)) : label;
    std::vector<Span> number{
        {bytes ? megabytes(*bytes) : "—", type::title2.strong(700).figures(), theme().text}};
    if (bytes) number.push_back({" MB", type::footnote, theme().soft});
    const View card = Card{Column{.gap = 4,
                                  .children = {Text{label, type::footnote, theme().soft},
                                               Prose{.spans = number, .shrinks = true}}}};
    return wide(ReadAs{told, card});
}

// How the user's last refresh went, for a moment.
Text news(App& app) {
    using enum TrafficMeter::Refresh;
    // Empty when there is no result to tell, so the title then stands without news.
    if (!*app.refreshed) return {};
    // The first star reads the cell, the second the optional in it, which was just checked.
    const TrafficMeter::Refresh how = **app.refreshed;
    return {.text = how == Updated     ? texts::just_updated()
                    : how == Throttled ? texts::too_soon()
                                       : texts::refresh_failed(),
            .color = how == Updated ? theme().soft : theme().mark};
}

View data_title(App& app) {
    return SectionTitle{
        texts::remaining_data(), news(app),
        RoundButton{texts::refresh(), glyphs::refresh, app.refresh_data, app.is_refreshing_data()}};
}

View data_left(App& app) {
    const auto left = app.left();
    // Takes the field to read as a pointer to member, so that both cards treat an unknown
    // allowance alike: no value, and therefore a dash.
    const auto part = [&](int64_t Allowance::* bytes) -> std::optional<int64_t> {
        if (!left) return {};
        return (*left).*bytes;
    };
    return Row{.gap = 12,
               .align = 0,
               .children = {amount(texts::free_data(), part(&Allowance::free)),
                            amount(texts::vip_data(), part(&Allowance::vip))}};
}

}  // namespace

// Most entries are lambdas and not finished views, so what they read from the App is read when
// they are called, not when this page is put together.
View home(App& app) {
    return Page{
        .keep = "home",
        .bar = {.title = Wordmark{}},
        .children = {
            [&app] { return account_problem(app); },
            Gap{20},
            [&app] { return connect_button(app); },
            [&app] { return traffic_notice(app); },
            Gap{43},
            Group{{
                [&app] { return current_node(app); },
                [&app] { return routing(app); },
            }},
            [&app] { return data_title(app); },
            [&app] { return data_left(app); },
            [&app] { return data_offer(app); },
        },
    };
}

}  // namespace torvale
