/*
 * Keeps the routing profiles in one JSON file, puts the selected one in force and downloads what
 * profiles need. Public calls load the stored state first, do slow downloads without holding
 * turn_, then take turn_, copy the state, change the copy and hand it to commit. commit makes the
 * connection follow the new choice before it publishes and saves the state, so a refused profile
 * leaves both as they were. Downloaded files lie on disk before a profile names them; holding a
 * copy of downloads_ keeps collect_garbage from removing them in that time.
 */
#include "routing/choice.h"

#include <algorithm>
#include <set>
#include <utility>

#include "async/runtime.h"
#include "base/iso_time.h"
#include "base/text.h"
#include "json/json.h"
#include "log/log.h"
#include "routing/subscription.h"
#include "settings/keep_damaged.h"
#include "web/url.h"

namespace torvale {
namespace {

using json::Value;
using ProfileRef = std::shared_ptr<const RoutingProfile>;

constexpr const char* kFolder = "routing";
constexpr const char* kFile = "routing/profiles.json";
constexpr uint64_t kLongestFile = 256 << 20;
// Entries are counted for one custom profile, bytes over all the rule sets of one subscription
// together: 32 << 20 is 33,554,432 bytes, and exactly that many still pass.
constexpr size_t kMostEntries = 2000, kMostSetBytes = 32 << 20;
constexpr auto kPresetsLast = std::chrono::hours(24);

// commit looks for a RoutingFault in whatever put_in_force returns without checking that there is
// one, so errors from there have to be made here.
Error fault(RoutingFaultKind kind, std::string detail = "") {
    return {ErrorKind::Other, std::make_shared<RoutingFault>(kind, std::move(detail))};
}

// One shared object that is not written to the file: RoutingState::all() puts it first, so it can
// be found even when nothing was stored.
ProfileRef all_proxy() {
    static const auto profile =
        std::make_shared<const RoutingProfile>(RoutingProfile{.id = kAllProxyId});
    return profile;
}

// Counts characters, not bytes: in UTF-8 each byte but the first of a character has the form
// 10xxxxxx and is left out. "é" is C3 A9 and counts as one. Callers trim the name first, so one of
// mere spaces arrives empty and is refused.
bool is_name(std::string_view name) {
    const auto is_start = [](char c) { return (c & 0xC0) != 0x80; };
    return !name.empty() &&
           size_t(std::ranges::count_if(name, is_start)) <= RoutingChoice::kLongestName;
}

// Whether they lead traffic the same way.
bool route_alike(const RoutingProfile& a, const RoutingProfile& b) {
    // The id, name and time are left out on purpose: a profile that differs in those alone needs
    // no new start of the routing.
    return a.kind == b.kind && a.rules == b.rules && a.rule_sets == b.rule_sets &&
           a.entries == b.entries && a.default_action == b.default_action;
}

struct Stored {
    RoutingState state;
    int64_t last_id = 0;
    bool is_whole = true;  // else something in it can't be read
};

// None when the text isn't a JSON object. Otherwise what can be read is returned, and fields that
// are absent keep their defaults.
std::optional<Stored> read_file_text(std::string_view text) {
    const auto file = json::read<Value>(text);
    if (!file || !file->as<Value::Object>()) return {};
    Stored stored;
    auto read_list = [&](std::string_view name, bool are_users) {
        RoutingProfiles profiles;
        const auto* list = file->find<Value::Array>(name);
        // A list that is absent counts as empty and leaves is_whole as it is.
        for (const Value& item : list ? *list : Value::Array()) {
            auto profile = json::read<RoutingProfile>(json::write(item));
            // A bad profile, or one in the wrong list, costs itself alone. Clearing is_whole makes
            // read_stored keep a copy of the file before a later save writes it without that
            // profile.
            if (profile && profile->is_valid() && profile->is_users_own() == are_users)
                profiles.push_back(std::make_shared<const RoutingProfile>(*std::move(profile)));
            else
                stored.is_whole = false;
        }
        return profiles;
    };
    stored.state.presets = read_list("built_in", false);
    stored.state.own = read_list("user", true);
    if (const auto* selected = file->find<std::string>("selected"))
        stored.state.selected = *selected;
    if (const auto* time = file->find<std::string>("built_in_updated_at"))
        stored.state.updated_at = *time;
    if (const auto* id = file->find<int64_t>("seq")) stored.last_id = *id;
    return stored;
}

// Writes the keys that read_file_text looks for. The pending id and is_refreshing are left out, as
// they describe work under way that doesn't outlast the program.
std::string write_file_text(const RoutingState& state, int64_t last_id) {
    std::string text;
    json::Writer writer(text);
    auto write_list = [&](std::string_view name, const RoutingProfiles& profiles) {
        writer.key(name);
        writer.begin_array();
        for (const ProfileRef& profile : profiles)
            write_json(writer, *profile);
        writer.end_array();
    };
    writer.begin_object();
    writer.key("version");
    writer.integer(1);
    writer.key("selected");
    writer.string(state.selected);
    writer.key("seq");
    writer.integer(last_id);
    writer.key("built_in_updated_at");
    writer.string(state.updated_at);
    write_list("built_in", state.presets);
    write_list("user", state.own);
    writer.end_object();
    return text;
}

// Does something when it goes, however the function around it ends.
template <class Function>
struct Finally {
    Function function;
    // In a coroutine this also runs when its frame is destroyed while it waits, so flags and
    // routing are put back then, too.
    ~Finally() { function(); }
};
template <class Function>
Finally(Function) -> Finally<Function>;

}  // namespace

// A download that is too large gives "routing: download: too_large"; without a detail the second
// colon goes as well.
std::string RoutingFault::text() const {
    return "routing: " + std::string(word_of(kind)) + (detail.empty() ? "" : ": " + detail);
}

RoutingProfiles RoutingState::all() const {
    RoutingProfiles all{all_proxy()};
    all.insert(all.end(), presets.begin(), presets.end());
    all.insert(all.end(), own.begin(), own.end());
    return all;
}

// all() returns a fresh list, so moving out of it takes the pointer from that copy and leaves the
// state alone. If two profiles had the same id, presets would come before the user's own.
ProfileRef RoutingState::find(std::string_view id) const {
    for (ProfileRef& profile : all())
        if (profile->id == id) return std::move(profile);
    return nullptr;
}

// is_loaded_ is set near the end of read_stored, so those who call meanwhile go through loading_
// as well. The result can be dropped because read_stored reports success in every case and deals
// with failures itself.
Task<> RoutingChoice::load() {
    if (!is_loaded_) (void)co_await loading_.join([this] { return read_stored(); });
}

Task<Result<>> RoutingChoice::read_stored() {
    const auto text =
        co_await run_blocking([home = parts_.home] { return home->read(kFile, kLongestFile); });
    Stored stored;
    if (text) {
        auto read = co_await run_heavy([text = *text] { return read_file_text(text); });
        // What could be read is used even if other parts couldn't. The damaged text is kept aside,
        // and tidying stays off for this run, since the lost profiles may name files that would
        // look unused.
        if (read) stored = *std::move(read);
        if (!read || !stored.is_whole) {
            may_tidy_ = false;
            co_await run_blocking(
                [home = parts_.home, text = *text] { keep_damaged(*home, kFile, text); });
        }
    } else if (text.error().kind != ErrorKind::NotFound) {
        // The file is there but can't be had. Saving now would put defaults over the user's
        // profiles, so changes last just for this run. A file that isn't found is a plain first
        // start and leaves both flags on.
        log_warning("routing: the profiles stay as they are: {}", text.error().text());
        may_save_ = may_tidy_ = false;
    }
    last_id_ = stored.last_id;
    if (stored.state.presets.empty()) stored.state.presets = RoutingPresets::bundled().profiles;
    ProfileRef selected = stored.state.find(stored.state.selected);
    // The selected profile may have been lost with a damaged entry. The id is changed along with
    // it, so that the state names what is really in force.
    if (!selected) {
        selected = all_proxy();
        stored.state.selected = kAllProxyId;
    }
    *parts_.in_force = co_await run_blocking(
        [home = parts_.home, selected] { return write_routing(*selected, *home); });
    // The routing is set before the state and is_loaded_, so whoever finds the choice loaded finds
    // its routing, too. It may still be none, if the profile's files are missing; commit and
    // select look out for that.
    state = std::move(stored.state);
    is_loaded_ = true;
    // This has to wait for the state: with the empty one from before, the stored profiles' files
    // would look as if nobody named them.
    co_await collect_garbage();
    co_return Result<>{};
}

Task<Result<>> RoutingChoice::save() const {
    // Counts as success, so that changes still work in memory when the stored file must not be
    // touched.
    if (!may_save_) co_return Result<>{};
    const auto saved = co_await run_heavy([home = parts_.home, now = *state, id = last_id_] {
        return home->save(kFile, as_bytes(write_file_text(now, id)));
    });
    if (!saved) co_return fail(saved.error().while_doing("save the routing profiles"));
    co_return Result<>{};
}

// Removes the files of rule sets that no profile names any more.
Task<> RoutingChoice::collect_garbage() const {
    // The member itself is one owner of downloads_, so a count above one means that somebody is
    // downloading files that no profile names yet.
    if (!may_tidy_ || downloads_.use_count() > 1) co_return;
    std::set<std::string> named;
    for (const ProfileRef& profile : state->all())
        for (const RuleSetFile& file : profile->rule_sets)
            named.insert(file.path());
    co_await run_blocking([home = parts_.home, named = std::move(named)] {
        const auto files = home->list(kFolder);
        if (!files) return;
        for (const FolderEntry& file : *files) {
            const std::string path = std::string(kFolder) + "/" + file.name;
            // The folder also holds profiles.json, so a file must have one of these two prefixes
            // before it may go.
            const bool is_set = file.name.starts_with("s-") || file.name.starts_with("p-");
            if (is_set && !file.is_folder && !named.contains(path))
                (void)home->remove_file(path.c_str());  // the next time, then
        }
    });
}

Task<Result<>> RoutingChoice::put_in_force(ProfileRef profile) {
    // Writing comes first: if it fails, the routing in force hasn't been touched and the
    // connection needs nothing.
    auto routing = co_await run_blocking(
        [home = parts_.home, profile] { return write_routing(*profile, *home); });
    if (!routing) co_return fail(fault(RoutingFaultKind::DataMissing));
    std::optional<Routing> old = **parts_.in_force;
    *parts_.in_force = std::move(routing);
    bool is_taken = false;
    // The new routing must be in force while reapply runs. Should the core refuse it, or this task
    // end while waiting, the old one is put back.
    const Finally restore{[&] {
        if (!is_taken) *parts_.in_force = std::move(old);
    }};
    is_taken = co_await parts_.reapply();
    co_return is_taken ? Result<>() : fail(fault(RoutingFaultKind::ApplyFailed));
}

// Makes the new profiles and the new choice those that count, or changes nothing.
Task<Result<>> RoutingChoice::commit(RoutingState next) {
    const ProfileRef old = state->find(state->selected), selected = next.find(next.selected);
    if (!selected) co_return fail(fault(RoutingFaultKind::Invalid));
    // Renaming the selected profile, or changing one that isn't selected, ends up alike and leaves
    // the connection alone. With nothing in force it is tried anyway, as the files may have
    // arrived since.
    const bool is_alike = old && route_alike(*old, *selected);
    if (!is_alike || !(*parts_.in_force)->has_value()) {
        const auto done = co_await put_in_force(selected);
        // put_in_force has restored the old routing by the time it returns, but the connection was
        // last told of the new one and has to be told again.
        if (!done && done.error().find<RoutingFault>()->kind == RoutingFaultKind::ApplyFailed) {
            (void)co_await parts_.reapply();  // the old one, which is in force again
            co_return done;
        }
        // One that lacked its files before is in no other's way.
        if (!done && !(is_alike && old->id == selected->id)) co_return done;
    }
    state.update([&](RoutingState& now) {
        // select and refresh_now change these two without having the turn, so the values in `next`
        // may be out of date by now.
        next.pending = now.pending;
        next.is_refreshing = now.is_refreshing;
        now = std::move(next);
    });
    const auto saved = co_await save();
    // Only after a save that worked: otherwise the file on disk may still name the old sets, and
    // the next start would lack them. The new state stays in memory even if saving failed.
    if (saved) co_await collect_garbage();
    co_return saved;
}

Task<Result<bool>> RoutingChoice::select(std::string id) {
    // Tells the latest selection from older ones. If A is selected as number 1 and B as 2 while A
    // waits, A finds 2 at its turn and returns false, and its `settle` leaves B's pending id
    // alone.
    const uint64_t number = ++selections_;
    state.update([&](RoutingState& now) { now.pending = id; });
    const Finally settle{[&] {
        if (number == selections_) state.update([](RoutingState& now) { now.pending.clear(); });
    }};
    co_await load();
    if (const ProfileRef profile = state->find(id);
        profile && profile->kind == RoutingKind::Preset) {
        // Tries whether the preset's files are there, without putting it in force. A refresh may
        // fetch those that lack; it takes turn_ itself, so it has to be done before the lock
        // below.
        const bool is_there = co_await run_blocking(
            [home = parts_.home, profile] { return write_routing(*profile, *home).has_value(); });
        if (!is_there) (void)co_await refresh();  // what is still missing then is told below
    }
    const auto turn = co_await turn_.lock();
    if (number != selections_) co_return false;
    // Read after the turn has come, as the refresh or another call may have changed the profiles.
    // An id that is unknown by now is refused by commit.
    RoutingState next = *state;
    next.selected = id;
    CO_TRY(co_await commit(std::move(next)));
    // commit lets a profile through that was selected already and still lacks its files, which is
    // right for a rename but no success for a selection.
    if (!(*parts_.in_force)->has_value()) co_return fail(fault(RoutingFaultKind::DataMissing));
    co_return true;
}

Task<Result<>> RoutingChoice::replace(RoutingProfile changed) {
    ProfileRef profile = std::make_shared<const RoutingProfile>(std::move(changed));
    RoutingState next = *state;
    // A known id is replaced in its place, so the user's order stays; a new one goes to the end.
    const auto old = std::ranges::find(next.own, profile->id, &RoutingProfile::id);
    if (old == next.own.end())
        next.own.push_back(std::move(profile));
    else
        *old = std::move(profile);
    co_return co_await commit(std::move(next));
}

Task<Result<>> RoutingChoice::rename(std::string id, std::string name) {
    co_await load();
    const auto turn = co_await turn_.lock();
    const ProfileRef profile = state->find(id);
    name = trim(name);
    // Looked up after the turn has come, so a profile that was deleted while this waited is
    // refused and doesn't come back under the new name.
    if (!profile || !profile->is_users_own() || !is_name(name))
        co_return fail(fault(RoutingFaultKind::Invalid));
    RoutingProfile renamed = *profile;
    renamed.name = std::move(name);
    co_return co_await replace(std::move(renamed));
}

Task<Result<>> RoutingChoice::remove(std::string id) {
    co_await load();
    const auto turn = co_await turn_.lock();
    RoutingState next = *state;
    // Presets aren't in this list, so asking to remove one changes nothing and counts as done,
    // like an id that is gone already.
    if (std::erase_if(next.own, [&](const ProfileRef& own) { return own->id == id; }) == 0)
        co_return Result<>{};
    // The selected id must be one that find knows, or commit would refuse the removal.
    if (next.selected == id) next.selected = kAllProxyId;
    co_return co_await commit(std::move(next));
}

Task<Result<>> RoutingChoice::save_custom(std::string id, std::string name,
                                          std::vector<RoutingEntry> entries,
                                          RouteAction default_action) {
    co_await load();
    name = trim(name);
    // One entry that makes no rule refuses the whole profile, where a subscription would skip it
    // and count it.
    const bool are_good = std::ranges::all_of(entries, [](const RoutingEntry& entry) {
        return RouteRule::of_entry(entry.value, entry.action).has_value();
    });
    if (!is_name(name) || !are_good || entries.size() > kMostEntries)
        co_return fail(fault(RoutingFaultKind::Invalid));
    const auto turn = co_await turn_.lock();
    // With a new id the user's input is kept as a new profile. After last_id_ 4 that is "user:5",
    // and commit saves the number with it.
    if (!id.empty() && !state->find(id)) id.clear();  // it was deleted meanwhile
    RoutingProfile profile{.id = id.empty() ? new_id() : id,
                           .kind = RoutingKind::Custom,
                           .name = std::move(name),
                           .updated_at = to_iso_time(Clock::wall()),
                           .entries = std::move(entries),
                           .default_action = default_action};
    co_return co_await replace(std::move(profile));
}

Task<Result<int64_t>> RoutingChoice::add_subscription(std::string name, std::string link) {
    co_await load();
    name = trim(name);
    const auto url = Url::parse(trim(link));
    if (!is_name(name) || !url) co_return fail(fault(RoutingFaultKind::Invalid));
    // Held from before the first file is saved until the turn has come, so that no other call
    // tidies the files away.
    auto download = downloads_;
    RoutingProfile fetched = CO_TRY(co_await fetch(
        {.id = new_id(), .kind = RoutingKind::Subscription, .name = name, .url = url->text}));
    const int64_t skipped = fetched.skipped;
    const auto turn = co_await turn_.lock();
    // Let go once the turn is held, and before replace, since this call's own collect_garbage
    // would otherwise count it and do nothing.
    download.reset();
    CO_TRY(co_await replace(std::move(fetched)));
    co_return skipped;
}

Task<Result<int64_t>> RoutingChoice::update_subscription(std::string id) {
    co_await load();
    const ProfileRef old = state->find(id);
    if (!old || old->kind != RoutingKind::Subscription)
        co_return fail(fault(RoutingFaultKind::Invalid));
    auto download = downloads_;
    RoutingProfile fetched = CO_TRY(co_await fetch(*old));
    const auto turn = co_await turn_.lock();
    download.reset();
    // The download ran without the turn, so the profile may have been deleted or renamed since.
    // The newer name is the one to keep.
    const ProfileRef now = state->find(id);
    if (!now) co_return fail(fault(RoutingFaultKind::Invalid));  // it was deleted meanwhile
    fetched.name = now->name;
    const int64_t skipped = fetched.skipped;
    CO_TRY(co_await replace(std::move(fetched)));
    co_return skipped;
}

// Works on its own copy of the profile, so a failure halfway leaves the state as it was. Sets
// saved by then are named by nobody and go with a later tidying.
Task<Result<RoutingProfile>> RoutingChoice::fetch(RoutingProfile profile) {
    const auto text = co_await parts_.download.get(profile.url);
    if (!text) co_return fail(fault(RoutingFaultKind::Download, text.error().text()));
    if (text->size() > Subscription::kLongest)
        co_return fail(fault(RoutingFaultKind::Download, "too_large"));
    auto read = co_await run_heavy([text = *text] { return Subscription::read(text); });
    if (!read) co_return fail(fault(RoutingFaultKind::Format, read.error().text()));

    profile.rules = std::move(read->rules);
    profile.rule_sets.clear();
    profile.skipped = read->skipped;
    size_t size = 0;
    for (const Subscription::Source& source : read->sources) {
        auto bytes = co_await parts_.download.get(source.url);
        if (!bytes) co_return fail(fault(RoutingFaultKind::Download, bytes.error().text()));
        // Added up over the sets and checked before this one is converted or saved: two of 20 MiB
        // fail at the second.
        size += bytes->size();
        if (size > kMostSetBytes) co_return fail(fault(RoutingFaultKind::Download, "too_large"));
        const auto set = co_await run_heavy([source, bytes = *std::move(bytes)]() mutable {
            return ConvertedRuleSet::read(std::move(bytes), source.behavior, source.format);
        });
        if (!set) {  // one that can't be read costs its rules alone
            // Rules that name the unreadable set must go with it, as they would point to nothing.
            // If 2 lines were skipped before and 3 rules go here, `skipped` is 5.
            profile.skipped += std::erase_if(profile.rules, [&](const RouteRule& rule) {
                return rule.type == RouteRuleType::RuleSet && rule.value == source.name;
            });
            continue;
        }
        profile.skipped += set->skipped;
        // The hash and the format are those of the converted content, which is what gets saved,
        // not of the bytes that came.
        const RuleSetFile file{.name = source.name,
                               .behavior = source.behavior,
                               .format = set->format,
                               .sha256 = sha256_of(set->content)};
        const auto saved = co_await run_blocking([home = parts_.home, file, set = *set] {
            return home->save(file.path().c_str(), as_bytes(set.content));
        });
        if (!saved) co_return fail(saved.error());
        profile.rule_sets.push_back(file);
    }
    profile.updated_at = to_iso_time(Clock::wall());
    co_return profile;
}

Task<Result<>> RoutingChoice::refresh() {
    return refreshing_.join([this] { return refresh_now(); });
}

Task<> RoutingChoice::refresh_if_old() {
    co_await load();
    const auto last = parse_iso_time(state->updated_at);
    // A time that is empty or can't be read counts as old. Presets from 23 hours ago are left
    // alone, those from 24 hours ago are asked for again.
    if (last && Clock::wall() - *last < kPresetsLast) co_return;
    const auto done = co_await refresh();
    if (!done) log_info("routing: background refresh failed: {}", done.error().text());
}

Task<Result<>> RoutingChoice::refresh_now() {
    state.update([](RoutingState& now) { now.is_refreshing = true; });
    const Finally settle{
        [this] { state.update([](RoutingState& now) { now.is_refreshing = false; }); }};
    auto download = downloads_;
    co_await load();
    const auto answer = co_await parts_.ask_for_presets();
    if (!answer) co_return fail(fault(RoutingFaultKind::Download, answer.error().text()));
    if (!answer->find<Value::Array>("items")) co_return fail(fault(RoutingFaultKind::Format));
    const RoutingPresets presets = RoutingPresets::read(*answer);
    // Files come before the turn and before the new presets: others needn't wait for the network,
    // and if one file fails, the old presets stay.
    CO_TRY(co_await download_missing(presets));

    const auto turn = co_await turn_.lock();
    download.reset();
    RoutingState next = *state;
    next.presets = presets.profiles;
    // The state's selected id can be found there, since read_stored and commit let no other
    // through, so what is added isn't null.
    if (!next.find(next.selected))  // the service has dropped what the user has chosen
        next.presets.push_back(state->find(next.selected));
    next.updated_at = to_iso_time(Clock::wall());
    co_return co_await commit(std::move(next));
}

Task<Result<>> RoutingChoice::download_missing(RoutingPresets presets) {
    for (const ProfileRef& profile : presets.profiles)
        for (const RuleSetFile& file : profile->rule_sets) {
            // Files from an earlier attempt are on disk already, so a refresh after a failure
            // fetches just the rest.
            const bool is_there =
                co_await run_blocking([home = parts_.home, file] { return file.is_in(*home); });
            if (is_there) continue;
            // From nowhere but the service itself.
            const auto api = Url::parse(parts_.apis.front() + "/");
            // The link is followed from the API's address with a slash added, so that its last
            // path part stays: from /v1/, "sets/a" gives /v1/sets/a. A single leading slash would
            // lead to the host's root and is cut off. Two of them name a host, and the check below
            // decides on that.
            std::string_view link = presets.urls[file.sha256];
            if (link.starts_with('/') && !link.starts_with("//")) link.remove_prefix(1);
            const auto url = api ? api->follow(link) : std::nullopt;  // below its path
            // A link may be a full address of its own, so its origin has to be that of one of the
            // APIs, not necessarily the first.
            const bool is_services =
                url && std::ranges::any_of(parts_.apis, [&](const std::string& one) {
                    const auto known = Url::parse(one);
                    return known && known->has_origin_of(*url);
                });
            if (!is_services) co_return fail(fault(RoutingFaultKind::DataMissing, "url"));
            const auto reply = co_await parts_.download.fetch(
                {.url = url->text, .most_bytes = RuleSetFile::kLongest});
            if (!reply) co_return fail(fault(RoutingFaultKind::Download, reply.error().text()));
            if (reply->status != 200 || sha256_of(reply->body) != file.sha256)
                co_return fail(fault(RoutingFaultKind::DataMissing, "sha256"));
            // Read just to see that it can be used; what is saved is the body as it came, which is
            // what the hash was checked against.
            const auto set =
                ConvertedRuleSet::read(reply->body, file.behavior, Subscription::SetFormat::Ors);
            if (!set) co_return fail(fault(RoutingFaultKind::DataMissing, set.error().text()));
            const auto saved =
                co_await run_blocking([home = parts_.home, file, body = reply->body] {
                    return home->save(file.path().c_str(), as_bytes(body));
                });
            if (!saved) co_return fail(saved.error());
        }
    co_return Result<>{};
}

}  // namespace torvale
