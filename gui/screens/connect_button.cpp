/*
 * Builds the round power button with its label, hint and failure notice. The connection state is
 * first boiled down by saying to a Light and two texts; the Light then picks the disc's look, the
 * label's colour and, along with the phase, whether a press does anything. A failure is shown
 * below whatever the Light is, with words and a next step from explain.h.
 */
#include "screens/connect_button.h"

#include "kit/controls/button.h"
#include "kit/glyphs/glyphs.h"
#include "screens/explain.h"
#include "texts/texts.h"

namespace torvale {
namespace {

// The order matters: the values index looks in Disc::paint and colors in connect_button, so a new
// one needs an entry at the same place in both.
enum class Light : uint8_t { Off, Busy, On, Unavailable };

struct Disc {
    Light light;
    // Taken when the disc is built and part of the comparison, so discs of different themes are
    // unequal even with the same light.
    Theme colors = theme();
    bool operator==(const Disc&) const = default;
    // Room for the halo, which grows to 12 on each side: 152 + 2 * 12 makes the 176 of the frame
    // in connect_button.
    double bleed() const { return 12; }
    Size layout(Box&, Size) const { return {152, 152}; }
    void paint(Box& box, Canvas& canvas) const {
        constexpr Color red{0xCE2026}, green{0x15803D}, white{0xFFFFFF};
        const struct {
            Color disc, rim, ink;
        } looks[] = {{red, red, white},
                     {colors.calm, red, colors.mark},
                     {green, green, white},
                     {colors.track, colors.track, colors.soft}};
        const auto& look = looks[size_t(light)];
        const double halo = box.animate("halo", light == Light::On ? 12 : 0, springs::press);
        const Rect disc = box.area();
        // The radius grows with the halo, which keeps it a circle: 76 is half of 152, and 88 is
        // half of 176.
        if (halo > 0) canvas.fill(disc.grown(halo), green.fade(0.12), 76 + halo);
        canvas.fill(disc, box.animate("disc", look.disc, springs::fade), 76);
        canvas.frame(disc, box.animate("rim", look.rim, springs::fade), 4, 76);
        // Centred: 50.16 + 51.68 + 50.16 is 152.
        canvas.glyph(glyphs::power, {50.16, 50.16, 51.68, 51.68},
                     box.animate("ink", look.ink, springs::fade));
    }
};

struct Saying {
    Light light;
    std::string label, hint = {};
};

// The phases with something going on answer at once. Disconnected and Failed go on below, where it
// matters whether there is a node to connect to.
Saying saying(const App& app) {
    const ConnectionState& now = *app.connection;
    const auto node = app.current_node();
    const std::string name = node ? node->name : "";
    switch (now.phase) {
        case ConnectionPhase::Connected:
            // Connected without a network is shown as busy, with the node's name kept as the hint.
            if (now.awaits_network) return {Light::Busy, texts::awaits_network(), name};
            return {Light::On, texts::connected()};
        case ConnectionPhase::Connecting:
            // A pending question takes the place of the node's name.
            return {Light::Busy, now.is_reconnecting ? texts::reconnecting() : texts::connecting(),
                    app.question().empty() ? name : app.question()};
        case ConnectionPhase::Disconnecting:
            return {Light::Busy, texts::disconnecting()};
        case ConnectionPhase::Disconnected:
        case ConnectionPhase::Failed:
            break;
    }
    const bool resume_failed = now.failure && now.failure->kind == FailureKind::ResumeFailed;
    // With a node the button stays usable even after a failure, so the user can try again.
    if (node)
        return {Light::Off, texts::not_connected(),
                now.has_new_user ? texts::account_changed() : ""};
    // Comes before the questions about nodes, since the failure notice tells the reason and a hint
    // about missing nodes would compete with it.
    if (resume_failed) return {Light::Unavailable, texts::not_connected()};
    if (!*app.account.bootstrap) return {Light::Unavailable, texts::getting_nodes()};
    return {Light::Unavailable, texts::no_nodes(), texts::try_later()};
}

View failure_notice(App& app, const ConnectFailure& failure) {
    const auto next = next_step(app, failure);
    // The advice about devices is given only if there is no button to offer instead.
    const bool has_many_devices = !next && failure.kind == FailureKind::NoDevice;
    return Column{.align = 0.5,
                  .children = {
                      Gap{12},
                      Text{explain(app, failure), type::subheadline, theme().mark, any_lines, 0.5},
                      next ? View(TextButton{next->name, next->take}) : View(),
                      when(has_many_devices, Text{texts::too_many_devices(), type::footnote,
                                                  theme().soft, any_lines, 0.5}),
                  }};
}

}  // namespace

View connect_button(App& app) {
    const Theme& t = theme();
    const Color colors[] = {t.text, t.mark, t.success, t.text};
    const auto [light, label, hint] = saying(app);
    const ConnectionState& now = *app.connection;
    // Disconnecting has the Busy light like Connecting, so the light alone isn't enough:
    // connecting can be interrupted by a press, disconnecting can't.
    const bool can_press =
        light != Light::Unavailable && now.phase != ConnectionPhase::Disconnecting;
    const View disc = Press{.name = label,
                            .on_tap = can_press ? app.toggle : nullptr,
                            .look = PressLook::none,
                            .radius = 76,
                            .ring_outside = true,
                            .child = Disc{light}};
    return Frame{
        .width = fill,
        .child = Column{.align = 0.5,
                        .children = {
                            Frame{.width = 176, .height = 176, .child = Elastic{.child = disc}},
                            Gap{8},
                            Text{label, type::title3.strong(500), colors[size_t(light)]},
                            when(!hint.empty(), Gap{4}),
                            when(!hint.empty(), Text{hint, type::footnote, t.soft, any_lines, 0.5}),
                            now.failure ? failure_notice(app, *now.failure) : View(),
                        }}};
}

}  // namespace torvale
