/*
 * Builds the page of settings from rows that show the current preferences and change them when
 * tapped. Language and theme are menus made by option_row(), whose entries write through set();
 * the other rows flip a value, open a page or call back into App. The rows don't keep a state of
 * their own: a change goes into app.preferences, and they show it when they're built again.
 */
#include "base/text.h"
#include "kit/floating/dialog.h"
#include "kit/floating/menu.h"
#include "kit/glyphs/glyphs.h"
#include "kit/pages/page.h"
#include "screens/account_notices.h"
#include "texts/texts.h"
#include "toolkit/canvas/breaks.h"

namespace torvale {
namespace {

using Change = std::function<void(Settings&)>;

// Wraps a change for use on a later tap. It's applied to the preferences as they are then, so what
// was changed in the meantime isn't lost. The app is held by reference and has to outlive the row;
// the change is copied.
std::function<void()> set(App& app, Change change) {
    return
        [&app, change] { app.preferences.update([&](Preferences& now) { change(now.settings); }); };
}

struct Option {
    std::string name;
    bool chosen;
    Change choose;
};

// The row shows the name of the chosen option at its end, and the menu ticks it. If no option is
// chosen that text stays empty, and if several are, the last one is shown.
View option_row(App& app, Glyph glyph, std::string title, std::vector<Option> all) {
    std::string now;
    std::vector<MenuItem> items;
    for (const auto& [name, chosen, choose] : all) {
        if (chosen) now = name;
        items.push_back({.name = name, .on_tap = set(app, choose), .checked = chosen});
    }
    return ListRow{.name = title,
                   .lead = row_icon(glyph),
                   .title = row_title(title),
                   .trail = options(now),
                   .on_tap = [items] { open_menu(items); },
                   .opens_menu = true};
}

View language_row(App& app) {
    const auto& locale = app.preferences->settings.app.locale;
    const auto option = [&](std::string name, std::optional<std::string> value) -> Option {
        // Compares languages, not the stored texts, so two locales that language_of() takes for
        // the same language mark the same option. A locale that isn't set counts as an empty text.
        const bool chosen = language_of(locale.value_or("")) == language_of(value.value_or(""));
        // Following the system has no value, so choosing it clears the stored locale.
        return {name, chosen, [value](Settings& settings) { settings.app.locale = value; }};
    };
    return option_row(
        app, glyphs::language, texts::language(),
        {option(texts::follow_system(), {}), option("English", "en"), option("简体中文", "zh")});
}

View theme_row(App& app) {
    const auto option = [&](std::string name, ThemeMode mode) -> Option {
        return {name, app.preferences->settings.theme.mode == mode,
                [mode](Settings& settings) { settings.theme.mode = mode; }};
    };
    return option_row(
        app, glyphs::brush, texts::theme(),
        {option(texts::follow_system(), ThemeMode::System),
         option(texts::light(), ThemeMode::Light), option(texts::dark(), ThemeMode::Dark)});
}

View launch_row(App& app) {
    const bool on = app.preferences->settings.app.auto_launch;
    // Writes the opposite of what the row shows, so two taps before it's built again give the same
    // value twice and not a change back.
    const auto flip = set(app, [on](Settings& settings) { settings.app.auto_launch = !on; });
    const std::string title = texts::launch_at_startup();
    return ListRow{.name = title,
                   .lead = row_icon(glyphs::power),
                   .title = row_title(title),
                   .on = on,
                   .on_tap = flip};
}

View about_row(App& app) {
    const Text news{texts::has_new_version(), type::footnote, theme().mark};
    // The mark for a new version is there only while app.new_version() isn't empty.
    return ListRow{.name = texts::about(),
                   .lead = row_icon(glyphs::info),
                   .title = row_title(texts::about()),
                   .trail = forward(when(!app.new_version().empty(), news)),
                   .on_tap = [&app] { app.open([&app] { return about(app); }); }};
}

View update_row(App& app) {
    const UpdateCheck now = *app.update_check;
    // Indexed by the value of UpdateCheck, so the order has to be that of the enum. The first,
    // empty text belongs to None, for which the row shows nothing.
    const std::string states[] = {"", texts::checking(), texts::up_to_date(),
                                  texts::check_failed()};
    const Text state{states[size_t(now)], type::footnote, theme().soft, any_lines, 1};
    // While a check is running the row has no handler, so a second one can't be started from here.
    return ListRow{.name = texts::check_for_updates(),
                   .lead = row_icon(glyphs::refresh),
                   .title = row_title(texts::check_for_updates()),
                   .trail = when(now != UpdateCheck::None, state),
                   .on_tap = now == UpdateCheck::Running ? nullptr : app.check_for_updates};
}

View avatar(std::string_view email) {
    const std::string letter =
        email.empty() ? "?" : to_upper(email.substr(0, next_character(email, 0)));
    return ReadAs{{},
                  Frame{.width = 24,
                        .height = 24,
                        .color = theme().calm,
                        .radius = 12,
                        .child = Offer{TextSize(), Text{letter, {13.44, 16, 600}, theme().mark}}}};
}

View account_row(App& app) {
    return ListRow{.lead = avatar(app.email()), .title = row_title(app.email())};
}

View dashboard_row(App& app) {
    return ListRow{.name = texts::dashboard(),
                   .lead = row_icon(glyphs::open_outside),
                   .title = row_title(texts::dashboard()),
                   .on_tap = [&app] { app.open_web("/app"); }};
}

View log_out_row(App& app) {
    const Color red = theme().mark;
    // The tap only asks. app.log_out is called by the second action of the dialog, which is marked
    // as destroying something.
    const auto ask = [&app] {
        app.floats.show(Dialog{
            .title = texts::log_out(),
            .text = texts::ask_log_out(),
            .actions = {{texts::cancel()}, {texts::log_out(), app.log_out, /*destroys=*/true}},
        });
    };
    return ListRow{.name = texts::log_out(),
                   .lead = above<RowIcons>().filled ? row_icon(glyphs::padlock)
                                                    : View(Icon{glyphs::padlock, 24, red}),
                   .title = Text{texts::log_out(), type::body, red},
                   .on_tap = ask};
}

}  // namespace

// Rows that depend on changing state are given as functions, which read it when the view is built.
// The two notices between the groups come from elsewhere and get the same app.
View settings(App& app) {
    return Page{
        .keep = "settings",
        .bar = {.title = Heading{texts::settings(), type::page_title}},
        .children = {
            SectionTitle{texts::account()},
            Group{{
                [&app] { return account_row(app); },
                dashboard_row(app),
            }},
            [&app] { return device_limit(app); },
            [&app] { return account_problem(app); },
            SectionTitle{texts::general()},
            Group{{
                [&app] { return language_row(app); },
                [&app] { return theme_row(app); },
                [&app] { return launch_row(app); },
                [&app] { return update_row(app); },
                [&app] { return about_row(app); },
            }},
            Gap{35},
            log_out_row(app),
        },
    };
}

}  // namespace torvale
