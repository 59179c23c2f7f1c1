/*
 * Turns what is known of a node into the small views and texts that a row is made of: flag, name
 * with rate, load and other details, and delay. The functions keep no state; they read the node,
 * the theme and, for the delay, the app's latency cells. What isn't known becomes an empty view,
 * so a caller can put the parts together without checking first. The load bars are shared by the
 * rows and the legend, which keeps the two alike.
 */
#include "screens/node_parts.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>

#include "base/text.h"
#include "kit/controls/long_name.h"
#include "kit/layers/tooltip.h"
#include "texts/texts.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/text.h"

namespace torvale {
namespace {

// All that have a flag.
constexpr std::string_view kRegions =
    "AD AE AF AG AI AL AM AO AQ AR AS AT AU AW AX AZ BA BB BD BE BF BG BH BI BJ BL BM BN BO BQ BR "
    "BS BT BV BW BY BZ CA CC CD CF CG CH CI CK CL CM CN CO CR CU CV CW CX CY CZ DE DJ DK DM DO DZ "
    "EC EE EG EH ER ES ET FI FJ FK FM FO FR GA GB GD GE GF GG GH GI GL GM GN GP GQ GR GS GT GU GW "
    "GY HK HM HN HR HT HU ID IE IL IM IN IO IQ IR IS IT JE JM JO JP KE KG KH KI KM KN KP KR KW KY "
    "KZ LA LB LC LI LK LR LS LT LU LV LY MA MC MD ME MF MG MH MK ML MM MN MO MP MQ MR MS MT MU MV "
    "MW MX MY MZ NA NC NE NF NG NI NL NO NP NR NU NZ OM PA PE PF PG PH PK PL PM PN PR PS PT PW PY "
    "QA RE RO RS RU RW SA SB SC SD SE SG SH SI SJ SK SL SM SN SO SR SS ST SV SX SY SZ TC TD TF TG "
    "TH TJ TK TL TM TN TO TR TT TV TW TZ UA UG UM US UY UZ VA VC VE VG VI VN VU WF WS YE YT ZA ZM "
    "ZW";

// Full leaves the switch for the last return, so a value outside the three names would also read
// as very busy.
std::string name_of(NodeLoad load) {
    switch (load) {
        case NodeLoad::Idle:
            return texts::idle();
        case NodeLoad::Busy:
            return texts::busy();
        case NodeLoad::Full:
            break;
    }
    return texts::very_busy();
}

struct LoadBars {  // the more, the better
    NodeLoad load;
    std::string name = name_of(load);
    std::array<Color, 3> colors{theme().success, theme().warning, theme().mark};
    Color rest = theme().outline;
    bool operator==(const LoadBars&) const = default;
    Access access(Box&) const { return {Role::image, name}; }
    Size layout(Box&, Size) const { return {13, 11}; }
    void paint(Box&, Canvas& canvas) const {
        // The load's number picks the colour and also takes bars away: 0 lights three in the
        // success colour, 2 lights one in the mark colour.
        const int lit = 3 - int(load);
        // The bars start at 0, 5 and 10 and are 5, 8 and 11 high with tops at 6, 3 and 0. All end
        // at 11, which fills the 13 by 11 of the layout.
        for (int i = 0; i < 3; ++i)
            canvas.fill({5.0 * i, 6.0 - 3 * i, 3, 5.0 + 3 * i},
                        i < lit ? colors[size_t(load)] : rest);
    }
};

struct Priced {  // a name that gives way to what it costs
    std::vector<View> children;
    // Needs exactly the name and the price, in this order. The price is laid out first, in at most
    // half the width, and the name gets what is left. Of 200 with a price of 40, the name is
    // offered 160; if it takes 100, the price stands at 100 and the whole is 140 wide. The price
    // ends level with the bottom of the name, so it follows the last line of a long one.
    Size layout(Box& box, Size offered) const {
        Box &name = *box.children[0], &price = *box.children[1];
        const double taken = price.layout({offered.width / 2, offered.height}).width;
        const Size own = name.layout({offered.width - taken, offered.height});
        price.at = {own.width, own.height - price.size.height};
        return {own.width + taken, own.height};
    }
};

View load_bars(NodeLoad load) {
    return Tooltip{name_of(load), LoadBars{load}};
}

}  // namespace

std::string flag_of(std::string_view region) {
    const std::string code = to_upper(trim(region));
    // Spaces part the codes in the list, so two letters can match a whole code but not the end of
    // one and the start of the next. The size is checked first because a single letter, or nothing
    // at all, would be found too.
    if (code.size() != 2 || !kRegions.contains(code)) return "🌐";
    std::string flag;
    // Each letter becomes four bytes of UTF-8 of which the last alone differs: A gives A6, D gives
    // A9 and Z gives BF. Two such letters in a row are shown as one flag.
    for (const char letter : code)  // there are letters for flags only
        flag += {'\xF0', '\x9F', '\x87', char(0xA6 + letter - 'A')};
    return flag;
}

std::string rate_of(const NodeInfo& node) {
    const std::string_view text = trim(node.rate);
    double rate = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), rate);
    // The whole text must be a number: "1.50" is then written as "(1.5x)". If anything is left
    // over, the rate is shown as it came.
    const bool is_number = error == std::errc() && end == text.end();
    return is_number ? fmt::format("({}x)", rate) : fmt::format("({}x)", node.rate);
}

View node_flag(const NodeInfo& node) {
    return Emoji{flag_of(node.region)};
}

View node_title(const NodeInfo& node) {
    return Priced{{LongName{Text{node.name, type::body, theme().text, 2}},
                   Text{" " + rate_of(node), type::body, theme().soft}}};
}

View node_details(const NodeInfo& node, std::string note) {
    const Color soft = theme().soft;
    std::string details;
    if (node.bandwidth_mbps) details = fmt::format("{} Mbps", *node.bandwidth_mbps);
    if (node.exit_ip) details += (details.empty() ? "" : " · ") + *node.exit_ip;
    const bool has_details = node.load || !details.empty();
    if (!has_details && note.empty()) return {};
    // The frame is as high as one line of the text at its present size, so the bars stay by the
    // first line when the details wrap.
    const View bars =
        node.load
            ? View(Frame{.height = scaled(type::subheadline).line, .child = load_bars(*node.load)})
            : View();
    const View first =
        Row{.gap = 6,
            .align = 0,
            .children = {bars, Text{details, type::subheadline.figures(), soft, any_lines}}};
    return Column{.children = {
                      when(has_details, first),
                      when(!note.empty(), Text{note, type::subheadline, soft, any_lines}),
                  }};
}

View node_delay(const App& app, const NodeInfo& node, bool tells_testing) {
    if (!node.usable) return {};
    std::string text;
    const auto& results = *app.latency.results;
    // The order matters: a test under way hides the last result if the caller wants it told,
    // otherwise that result stays until a new one replaces it.
    if (tells_testing && app.latency.testing->contains(node.code))
        text = texts::testing();
    else if (const auto known = results.find(node.code); known == results.end())
        return {};
    else if (known->second.outcome == Latency::Outcome::Measured)
        text = fmt::format("{} ms", known->second.time.count());
    else
        text = known->second.outcome == Latency::Outcome::TimedOut ? texts::timed_out()
                                                                   : texts::failed();
    // A factor of 1.6 is cut to 1.3, while 1 stays 1.
    const TextSize size{std::min(above<TextSize>().factor, 1.3)};  // it has little room
    return Offer{size, Text{text, type::footnote.strong(500).figures(), theme().soft}};
}

View load_legend(NodeLoad load) {
    const Text name{name_of(load), type::footnote, theme().soft};
    return ReadAs{name.text, Row{.gap = 6, .children = {LoadBars{load}, name}}};
}

}  // namespace torvale
