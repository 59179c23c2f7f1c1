/*
 * Builds the pages on which routing profiles are chosen, added, edited and removed. The views read
 * the state of parts_.choice and the cells of a form; taps start coroutines in parts_.scope, which
 * await the choice and tell the outcome by a banner, a dialog or the form's error. Renaming,
 * updating and removing pass through change and carry_out, which run one at a time and share
 * changing_ as their mark. Each form page shares a form object with its save coroutine, and
 * parts_.open gives the page number that a finished save passes to parts_.close.
 */
#include "screens/routing.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "base/iso_time.h"
#include "base/text.h"
#include "kit/controls/activity.h"
#include "kit/controls/button.h"
#include "kit/floating/dialog.h"
#include "kit/forms/question.h"
#include "kit/forms/text_field.h"
#include "kit/glyphs/glyphs.h"
#include "kit/pages/page.h"
#include "routing/explain.h"
#include "screens/back_bar.h"
#include "screens/notice.h"
#include "texts/format.h"
#include "texts/routing.h"
#include "texts/texts.h"
#include "web/url.h"

namespace torvale {
namespace {

constexpr size_t kLongestName = RoutingChoice::kLongestName, kLongestLink = 4096;
// This order is that of the fields on the custom page and also that in which their entries are
// saved.
constexpr std::array kActions = {RouteAction::Reject, RouteAction::Direct, RouteAction::Proxy};

// A time that can't be read gives an empty text, which callers treat as no time at all.
std::string updated(const std::string& at) {
    const auto time = parse_iso_time(at);
    return time ? texts::updated_at(format_time(*time, *language)) : "";
}

// An empty text means that the name is fine. The forms and the question for a new name share this
// rule, so a name of spaces is refused in both.
std::string find_name_error(std::string_view name) {
    return trim(name).empty() ? texts::name_empty() : "";
}

// Presets get no text. For a subscription the time and the number of skipped entries are added
// when there are any, each after a dot, so the origin always comes first.
std::string about(const RoutingProfile& profile) {
    if (profile.kind == RoutingKind::Custom) return texts::custom();
    if (profile.kind != RoutingKind::Subscription) return "";
    std::string text = texts::from_link();
    if (const std::string time = updated(profile.updated_at); !time.empty()) text += " · " + time;
    if (profile.skipped > 0) text += " · " + texts::entries_skipped(profile.skipped);
    return text;
}

std::string title_of(RouteAction action) {
    // The array holds functions and is indexed by the action's number, so its order must follow
    // that of RouteAction. The last brackets call just the one picked, which takes its text in the
    // current language.
    return std::array{texts::through_vpn, texts::direct, texts::block}[size_t(action)]();
}

// One of the things that can be done with a profile, in its menu.
struct Deed {
    std::string name;
    std::function<void()> on_tap;
    // Shows the name in the mark colour. It changes the look alone; asking before anything is lost
    // is up to on_tap.
    bool destroys = false;
    View build() const {
        const Theme& t = theme();
        // The place in the surrounding group, which decides below whether a line is drawn: the
        // last deed has none.
        const ListEdge edge = above<ListEdge>();
        const View label = Frame{.width = fill,
                                 .height = 48,
                                 .left = 16,
                                 .right = 16,
                                 .align = {0, 0.5},
                                 .child = Text{name, type::body, destroys ? t.mark : t.text}};
        const View line = Frame{.width = fill,
                                .height = 48,
                                .left = 16,
                                .right = 16,
                                .align = {0, 1},
                                .child = Frame{.width = fill, .height = 1, .color = t.line}};
        return Press{.name = name,
                     .on_tap = above<Floating>().then(on_tap),
                     .color = t.lens,
                     .edge = edge,
                     .child = Stack{.children = {label, when(!edge.last, line)}}};
    }
};

View form_page(std::string title, std::function<void()> back, std::vector<View> rows) {
    // The space under the bar is the same for each form. The custom page begins with a gap of -20,
    // which leaves 15 of the 35 above its first label.
    rows.insert(rows.begin(), Gap{35});
    return Page{.bar = back_bar(std::move(title), std::move(back)),
                .children = {Frame{.width = fill, .child = Column{.children = std::move(rows)}}}};
}

View message(std::string text) {
    // No text gives no view, so the forms can pass their error as it is and no empty space of 12
    // is left.
    if (text.empty()) return {};
    return Frame{.top = 12, .child = Text{text, type::footnote, theme().mark, any_lines}};
}

View note(std::string text) {
    return Text{text, type::subheadline, theme().soft, any_lines};
}

View label(std::string text) {
    return Frame{.left = 4,
                 .top = 20,
                 .bottom = 8,
                 .child = Text{text, type::subheadline.strong(), theme().soft}};
}

// Where nothing moves, a text says that something goes on.
View busy_mark() {
    // Reads the setting from the box being built, so this must be called while a view is built.
    if (doing.box->ui.still) return Text{texts::working(), type::footnote, theme().soft};
    return ReadAs{texts::working(), Activity{18}};
}

View check_mark() {
    return ReadAs{texts::selected(), Icon{glyphs::check, 24, theme().mark}};
}

View save_button(bool is_busy, std::function<void()> save) {
    return Frame{.width = fill,
                 .top = 20,
                 .child = FilledButton{is_busy ? texts::working() : texts::save(),
                                       is_busy ? nullptr : std::move(save), fill}};
}

}  // namespace

// What is typed on the page for a link, together with the state of its saving. Errors stay hidden
// until the first try to save sets shows_errors, so an empty form doesn't open with complaints.
struct RoutingPages::LinkForm {
    Cell<std::string> name, link, error;
    Cell<bool> shows_errors, is_busy;
    size_t page = 0;  // on which it is

    // Empty also while errors are hidden, so it proves the name good only once shows_errors is
    // set.
    std::string name_error() const { return *shows_errors ? find_name_error(*name) : ""; }
    std::string link_error() const {
        if (!*shows_errors) return "";
        // The link must parse and have the scheme https: one with http is refused like one that
        // can't be read. Spaces around it don't count here.
        const auto url = Url::parse(trim(*link));
        return url && url->scheme == "https" ? "" : texts::wrong_link();
    }
};

// The text of a custom profile while it's edited. It copies what it needs, so the profile stays as
// it was until the save succeeds, and leaving the page drops the edits.
struct RoutingPages::CustomForm {
    explicit CustomForm(ProfileRef profile)
        : id(profile ? profile->id : ""), name(profile ? profile->name : "") {
        // Without a profile the lists stay empty and the rest goes through the proxy.
        if (!profile) return;
        rest = profile->default_action;
        for (const RouteAction action : kActions) {
            std::string text;
            // The entries of one action become lines of one text: a and b give "a", a line break
            // and "b". The break goes before each entry but the first, so there's no empty line at
            // the end.
            for (const RoutingEntry& entry : profile->entries)
                if (entry.action == action) text += (text.empty() ? "" : "\n") + entry.value;
            lists[size_t(action)] = text;
        }
    }

    // The way back from the three texts to entries. Lines are trimmed and blank ones dropped. The
    // result is grouped by action, Reject before Direct before Proxy, so entries that were mixed
    // in the profile come back sorted that way, with their order within an action kept.
    std::vector<RoutingEntry> entries() const {
        std::vector<RoutingEntry> all;
        for (const RouteAction action : kActions)
            for (const std::string_view line : Split(*lists[size_t(action)], '\n'))
                if (const auto value = trim(line); !value.empty())
                    all.push_back({std::string(value), action});
        return all;
    }

    const std::string id;  // empty: it's new
    Cell<std::string> name, error;
    std::array<Cell<std::string>, 3> lists;  // by action
    Cell<RouteAction> rest = RouteAction::Proxy;
    Cell<bool> shows_errors, is_busy;
    size_t page = 0;  // on which it is
};

void RoutingPages::refresh_if_old() {
    // Starts the work and returns; its outcome isn't told here.
    parts_.scope.start_until_cancelled(parts_.choice->refresh_if_old());
}

void RoutingPages::tell_skipped(int64_t count) {
    // A count of 0 is the usual case and stays silent.
    if (count > 0) parts_.banners->show(texts::entries_skipped(count), BannerLevel::warning);
}

// The profile is taken by value, so the coroutine keeps it through the wait even if the list
// changes. There are three ends: a fault opens a dialog, true tells of the switch, and false says
// nothing.
Task<> RoutingPages::select(ProfileRef profile) {
    const auto done = co_await parts_.choice->select(profile->id);
    if (!done)
        tell(*parts_.floats, explain_routing(done.error()));
    else if (*done)
        parts_.banners->show(texts::switched_to(name_of(*profile)));
}

void RoutingPages::change(std::string id, Task<Result<>> change) {
    // A single change runs at a time, whichever profile it's for. One that comes while another is
    // under way is dropped without a message.
    if (changing_->empty())
        parts_.scope.start_until_cancelled(carry_out(std::move(id), std::move(change)));
}

Task<> RoutingPages::carry_out(std::string id, Task<Result<>> change) {
    // Set before the wait, so that the row shows it's busy and change refuses others. It's cleared
    // before the fault is told, so the user can try again as soon as the dialog is there.
    changing_ = std::move(id);
    const auto done = co_await std::move(change);
    changing_ = std::string();
    if (!done) tell(*parts_.floats, explain_routing(done.error()));
}

Task<Result<>> RoutingPages::update(std::string id) {
    // A fault leaves here at once through CO_TRY and is told by carry_out. On success the value is
    // the number of entries that were skipped.
    tell_skipped(CO_TRY(co_await parts_.choice->update_subscription(id)));
    co_return Result<>{};
}

Task<> RoutingPages::refresh() {
    const auto done = co_await parts_.choice->refresh();
    // Stays null on success and also for a fault of another type, so the branches below must test
    // done first.
    const auto* fault = done ? nullptr : done.error().find<RoutingFault>();
    // If the presets couldn't be applied, the user gets the full explanation in a dialog. Any
    // other fault is just a banner, as is success.
    if (done)
        parts_.banners->show(texts::presets_updated(), BannerLevel::success);
    else if (fault && fault->kind == RoutingFaultKind::ApplyFailed)
        tell(*parts_.floats, explain_routing(done.error()));
    else
        parts_.banners->show(texts::presets_not_updated(), BannerLevel::error);
}

void RoutingPages::rename(ProfileRef profile) {
    ask({.title = texts::rename(),
         .text = profile->name,
         .most = kLongestName,
         .find_error = find_name_error,
         .on_answer = [this, id = profile->id](std::string name) {
             change(id, parts_.choice->rename(id, std::move(name)));
         }});
}

void RoutingPages::ask_to_remove(ProfileRef profile) {
    // Runs from the dialog's second action; cancel leaves the profile alone.
    const auto remove = [this, id = profile->id] { change(id, parts_.choice->remove(id)); };
    parts_.floats->show(Dialog{.title = texts::remove(),
                               .text = texts::ask_remove(profile->name),
                               .actions = {{texts::cancel()}, {texts::remove(), remove, true}}});
}

void RoutingPages::open_menu_of(ProfileRef profile) {
    const bool is_custom = profile->kind == RoutingKind::Custom;
    const Deed edit{texts::edit(), [this, profile] { open_custom_page(profile); }};
    const Deed renew{texts::update_now(), [this, id = profile->id] { change(id, update(id)); }};
    const View deeds = Column{
        .children = {Group{
            {Deed{texts::rename(), [this, profile] { rename(profile); }}, is_custom ? edit : renew,
             Deed{texts::remove(), [this, profile] { ask_to_remove(profile); }, true}}}}};
    parts_.floats->show(Dialog{.title = profile->name,
                               .content = Frame{.width = fill, .top = 6, .child = deeds},
                               .actions = {{texts::cancel()}}});
}

View RoutingPages::more_button(ProfileRef profile) {
    const auto open = [this, profile] { open_menu_of(profile); };
    // Any running change disables the button on all rows, not just on its own, as change would
    // drop what is picked in the menu.
    return IconButton{.name = texts::more(),
                      .glyph = glyphs::more,
                      .on_tap = changing_->empty() ? std::function<void()>(open) : nullptr,
                      .subject = profile->name};
}

View RoutingPages::row(ProfileRef profile) {
    const RoutingState& state = *parts_.choice->state;
    // Busy has two sources: a selection that the choice still carries out, and a change started
    // from these pages.
    const bool is_busy = state.pending == profile->id || *changing_ == profile->id;
    const bool is_selected = state.selected == profile->id;
    const std::string title = name_of(*profile), subtitle = about(*profile);
    // Busy goes before selected, so a selected profile that is being updated shows activity in
    // place of its check.
    const View mark = is_busy ? busy_mark() : is_selected ? check_mark() : View();
    // Presets have no menu, since they can't be renamed or removed here.
    const View more =
        profile->is_users_own() ? View([this, profile] { return more_button(profile); }) : View();
    return ListRow{
        .name = title,
        .title = row_title(title),
        .subtitle =
            when(!subtitle.empty(), Text{subtitle, type::subheadline, theme().soft, any_lines}),
        .trail = mark && more ? View(RowEnd{8, {mark, more}})
                 : more       ? View(RowEnd{8, {more}})
                              : mark,
        .selected = is_selected,
        .on_tap = [this, profile] { parts_.scope.start_until_cancelled(select(profile)); }};
}

View RoutingPages::presets() {
    const RoutingState& state = *parts_.choice->state;
    // The button is also told whether a refresh is running, so it can show that by itself.
    const auto renew = [this] { parts_.scope.start_until_cancelled(refresh()); };
    const RoundButton button{texts::refresh(), glyphs::refresh, renew, state.is_refreshing};
    return SectionTitle{
        texts::presets(), {.text = updated(state.updated_at), .color = theme().soft}, button};
}

View RoutingPages::list() {
    const RoutingState& state = *parts_.choice->state;
    std::vector<View> presets, own;
    for (const ProfileRef& profile : state.all()) {
        // Each row is a function that is called when the row is built, so it reads the state at
        // that time and not the one seen here.
        const View row = [this, profile] { return this->row(profile); };
        (profile->is_users_own() ? own : presets).push_back(row);
    }
    // The two rows for adding come after the user's own profiles, so this group has something in
    // it even when there are none.
    own.push_back(ListRow{.name = texts::add_link(),
                          .title = row_title(texts::add_link()),
                          .trail = forward(),
                          .on_tap = [this] { open_link_page(); }});
    own.push_back(ListRow{.name = texts::add_custom(),
                          .title = row_title(texts::add_custom()),
                          .trail = forward(),
                          .on_tap = [this] { open_custom_page(nullptr); }});
    return Page{.bar = back_bar(texts::routing(), parts_.back),
                .children = {[this] { return this->presets(); }, Group{std::move(presets)},
                             SectionTitle{texts::my_routing()}, Group{std::move(own)},
                             Frame{.width = fill,
                                   .top = 16,
                                   .child = Text{texts::direct_is_seen(), type::footnote,
                                                 theme().soft, any_lines, 0.5}}}};
}

void RoutingPages::open_link_page() {
    // The form is made once, outside the function that builds the page, so what was typed survives
    // each new build.
    const auto form = std::make_shared<LinkForm>();
    form->page = parts_.open([this, form] { return link_page(form); });
}

// Holds the form by value, so it stays valid while the save waits, even if the page is left
// meanwhile.
Task<> RoutingPages::save_link(std::shared_ptr<LinkForm> form) {
    // Must come before the checks: while errors are hidden, name_error and link_error return
    // nothing, and an empty form would pass.
    form->shows_errors = true;
    lead_to_error();
    // The button is off while a save runs, but enter in the link field calls this too, so it's
    // checked again here.
    if (*form->is_busy || !form->name_error().empty() || !form->link_error().empty()) co_return;
    form->is_busy = true;
    // Takes away the message of the last try, which would otherwise stand there during this one.
    form->error = std::string();
    const auto skipped = co_await parts_.choice->add_subscription(*form->name, *form->link);
    // Cleared for both outcomes, so that after a fault the form can be corrected and saved again.
    form->is_busy = false;
    if (!skipped) {
        form->error = explain_routing(skipped.error());
        co_return;
    }
    tell_skipped(*skipped);
    // The page closes on success alone; a fault leaves it open with all that was typed.
    parts_.close(form->page);
}

View RoutingPages::link_page(std::shared_ptr<LinkForm> form) {
    // The same function serves the button and enter in the second field, so both go through the
    // same checks.
    const auto save = [this, form] { parts_.scope.start_until_cancelled(save_link(form)); };
    return form_page(texts::add_link(), parts_.back,
                     {note(texts::about_links()), Gap{20},
                      TextField{.text = &form->name,
                                .name = texts::name(),
                                .error = form->name_error(),
                                .most = kLongestName,
                                .takes_focus = true},
                      Gap{12},
                      TextField{.text = &form->link,
                                .name = texts::link(),
                                .error = form->link_error(),
                                .most = kLongestLink,
                                .on_enter = save},
                      message(*form->error), save_button(*form->is_busy, save)});
}

// A null profile opens an empty form for a new one, any other is copied into the form to be
// edited.
void RoutingPages::open_custom_page(ProfileRef profile) {
    const auto form = std::make_shared<CustomForm>(std::move(profile));
    form->page = parts_.open([this, form] { return custom_page(form); });
}

Task<> RoutingPages::save_custom(std::shared_ptr<CustomForm> form) {
    form->shows_errors = true;
    lead_to_error();
    // Asks for the name's error directly, not through shows_errors, which just decides whether the
    // field displays it.
    if (*form->is_busy || !find_name_error(*form->name).empty()) co_return;
    // Taken once, so the entries that are checked are the very ones that are saved, even if the
    // text changes during the wait.
    const std::vector<RoutingEntry> entries = form->entries();
    // Finds the first entry that no rule can be made of. It alone is named in the error, so
    // several wrong lines are corrected one after another.
    const auto wrong = std::ranges::find_if(entries, [](const RoutingEntry& entry) {
        return !RouteRule::of_entry(entry.value, entry.action);
    });
    // Also clears an older message when nothing is wrong.
    form->error = wrong == entries.end() ? "" : texts::wrong_entry(wrong->value);
    if (wrong != entries.end()) co_return;
    form->is_busy = true;
    const auto done =
        co_await parts_.choice->save_custom(form->id, *form->name, entries, *form->rest);
    form->is_busy = false;
    if (done)
        parts_.close(form->page);
    else
        form->error = explain_routing(done.error());
}

View RoutingPages::custom_page(std::shared_ptr<CustomForm> form) {
    std::vector<View> rows{
        Gap{-20},
        label(texts::name()),
        TextField{.text = &form->name,
                  .name = texts::name(),
                  .hint = {},
                  .error = *form->shows_errors ? find_name_error(*form->name) : "",
                  .most = kLongestName},
    };
    // One field for each action, tied to the list of the same number, so that entries gives each
    // line the action under whose label it was typed.
    for (const RouteAction action : kActions) {
        rows.push_back(label(title_of(action)));
        rows.push_back(TextField{.text = &form->lists[size_t(action)],
                                 .name = title_of(action),
                                 .hint = texts::one_per_line(),
                                 .lines = 8,
                                 .least_lines = 3,
                                 .most = 100'000});
    }
    rows.push_back(label(texts::everything_else()));
    std::vector<View> choices;
    // The proxy comes first here, unlike in the fields above, as it's what a new form starts with.
    for (const RouteAction action :
         {RouteAction::Proxy, RouteAction::Direct, RouteAction::Reject}) {
        const bool is_chosen = *form->rest == action;
        choices.push_back(ListRow{.name = title_of(action),
                                  .title = row_title(title_of(action)),
                                  .trail = when(is_chosen, check_mark()),
                                  .selected = is_chosen,
                                  .on_tap = [form, action] { form->rest = action; }});
    }
    rows.push_back(Group{std::move(choices)});
    // Direct and Reject share the other text; the one about the VPN is shown for Proxy alone.
    const bool goes_through_vpn = *form->rest == RouteAction::Proxy;
    rows.push_back(
        Frame{.left = 4,
              .top = 12,
              .child = Text{goes_through_vpn ? texts::rest_through_vpn() : texts::direct_is_seen(),
                            type::footnote, theme().soft, any_lines}});
    // Stands right above the button, since it tells of the last try to save, be it a wrong entry
    // or a fault.
    rows.push_back(message(*form->error));
    const auto save = [this, form] { parts_.scope.start_until_cancelled(save_custom(form)); };
    rows.push_back(save_button(*form->is_busy, save));
    // The id decides the title as it does the save: empty means adding, anything else editing.
    return form_page(form->id.empty() ? texts::add_custom() : texts::edit(), parts_.back,
                     std::move(rows));
}

}  // namespace torvale
