#include "kit/floating/dialog.h"

#include <algorithm>
#include <tuple>

#include "kit/controls/button.h"
#include "kit/controls/elastic.h"
#include "kit/floating/selectable.h"
#include "kit/glass/glass.h"
#include "toolkit/boxes/scroll.h"
#include "toolkit/canvas/paragraph.h"

namespace torvale {
namespace {

constexpr double kGap = 8, kWidest = 348;

double width_of(const std::string& text, TextStyle style) {  // where its lines aren't broken
    return Paragraph({{text, scaled(style), {}}}).size().width;
}

// Two short ones share a line. Else the first, which takes everything back, is the last.
struct Actions {
    double widest;
    std::vector<View> children;
    Size layout(Box& box, Size offered) const {
        auto& buttons = box.children;
        const double half = (offered.width - kGap) / 2;
        const bool beside = buttons.size() == 2 && widest <= half;
        for (size_t i = 0; i < buttons.size(); ++i) {
            Box& button = *buttons[beside ? i : (i + 1) % buttons.size()];
            button.layout({beside ? half : offered.width, 48});
            button.at =
                beside ? Point{double(i) * (half + kGap), 0} : Point{0, double(i) * (48 + kGap)};
        }
        return {offered.width, beside ? 48 : double(buttons.size()) * (48 + kGap) - kGap};
    }
};

struct Parts {  // a heading, what is to know or to write, and the actions
    std::vector<View> children;
    Size layout(Box& box, Size offered) const {
        const auto& [heading, content, actions] =
            std::tie(box.children[0], box.children[1], box.children[2]);
        const double above = heading->layout(offered).height,
                     below = actions->layout(offered).height;
        content->at.y = above;
        actions->at.y =
            above + content->layout({offered.width, offered.height - above - below}).height;
        return {offered.width, actions->at.y + below};
    }
};

struct Sheet {  // the dialog over a shade that keeps everything else away
    static constexpr bool clips = true;
    std::string title;
    bool can_dismiss;
    double width;
    View child;

    Access access(Box&) const { return {Role::dialog, title}; }

    Size layout(Box& box, Size offered) const {
        const Size own =
            box.children[0]->layout({std::min(offered.width - 80, width), offered.height - 48});
        box.children[0]->at = {box.ui.whole((offered.width - own.width) / 2),
                               box.ui.whole((offered.height - own.height) / 2)};
        return offered;
    }
    void paint(Box& box, Canvas& canvas) const {
        const Spring spring = Spring::lasting(0.275, 0);
        const double shown = presence(box, spring);
        const double size = box.animate("size", 1, spring, 1.2);  // stays as it is while it leaves
        canvas.fill(box.area(), theme().scrim.fade(shown));
        const auto draw = [&](Canvas& canvas) { box.paint_children(canvas); };
        if (shown == 1) return draw(canvas);
        canvas.save();
        canvas.zoom(box.area(), size);
        canvas.filtered(box.area(), {.opacity = shown}, draw);
        canvas.restore();
    }
    Claim wheel(Box&, const Input&) const { return Claim::sure; }
    Claim press_key(Box& box, const Input& input) const {
        if (input.text != "Escape") return Claim::no;  // arrows go from button to button
        dismiss(box);
        return Claim::sure;
    }
    Claim press(Box& box, const Input& input) const {
        if (input.kind == Input::press || input.kind == Input::drag) return Claim::maybe;
        const Rect dialog = box.children[0]->area().moved(box.children[0]->at);
        if (input.kind == Input::release && input.is_beside(dialog)) dismiss(box);
        return Claim::sure;
    }

  private:
    void dismiss(const Box& box) const {
        const Floating& self = *Box::nearest<Floating>(&box);
        if (!self.floats->close_hints() && can_dismiss) self.close();
    }
};

}  // namespace

View Dialog::build() const {
    const bool glass = above<GlassRoom>().on;
    Theme t = theme();
    if (glass) t.lens = {0x000000, 0xFFFFFF, 0.13, 0.13};  // of buttons and fields
    const Floating self = above<Floating>();
    std::vector<View> buttons;
    double widest = 0;
    for (const Action& action : actions) {
        const bool expected = &action == &actions.back() && !action.destroys;
        const Color color = expected ? t.on_primary : action.destroys ? t.danger : t.text;
        const TextStyle style = type::body.strong(expected ? 600 : 500);
        widest = std::max(widest, text_width(action.name, scaled(style)) + 32);
        buttons.push_back(Press{
            .name = action.name,
            .on_tap = action.closes ? self.then(action.on_tap) : action.on_tap,
            .look = PressLook::fade,
            .color = expected ? t.primary : t.lens,
            .radius = 24,
            .ring_outside = expected,
            .child = Frame{.width = fill,
                           .height = 48,
                           .left = 16,
                           .right = 16,
                           .child = Text{action.name, style, color}},
        });
    }
    const double side = asks ? 16 : 30;
    const View heading =
        asks ? Frame{.width = fill, .child = Text{title, type::body, t.text, any_lines, 0.5}}
             : View(Text{title, type::headline, t.text, any_lines});
    const SelectableText explanation{
        .text = text, .style = type::subheadline, .color = {t.soft.light, t.soft.dark, 0.85, 1}};
    const View about = Scroll{
        .side = 0,
        .shrinks = true,
        .children = {when(!text.empty(), explanation), content},
    };
    const View parts = Parts{{
        Frame{.left = 30, .top = 21, .right = 30, .child = heading},
        Frame{.width = fill,
              .left = side,
              .top = asks ? 16.0 : 6.0,
              .right = side,
              .bottom = 20,
              .child = about},
        Frame{.left = 16, .right = 16, .bottom = 16, .child = Actions{widest, buttons}},
    }};
    const double wanted =
        std::max({width_of(title, asks ? type::body : type::headline) + 60,
                  width_of(text, type::subheadline) + 2 * side, widest + 32, 280.0});
    View card = Frame{.width = fill,
                      .align = {0, 0},
                      .color = t.pop.fade(!glass),
                      .radius = 34,
                      .child = Offer{t, parts}};
    if (glass) card = OnGlass{GlassStyle::dialog, 34, card};
    return Sheet{title, can_dismiss, content ? kWidest : std::min(wanted, kWidest),
                 Elastic{.grow = 4, .reach = 3, .from_edge = true, .child = card}};
}

}  // namespace torvale
