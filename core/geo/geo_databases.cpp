#include "geo/geo_databases.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <type_traits>
#include <vector>

#include "base/text.h"
#include "base/utf8.h"
#include "log/log.h"

namespace torvale {
namespace {

constexpr uint64_t kLongestFile = 128 << 20;

struct KindTexts {
    std::string_view name;
    std::string_view label;
    std::vector<std::string_view> files;  // the last is the usual one
};

const KindTexts& texts_of(GeoKind kind) {
    static const KindTexts kTexts[] = {
        {"MMDB", "MMDB", {"Country.mmdb", "geoip.db", "geoip.ostradb"}},
        {"ASN", "ASN.mmdb", {"ASN.mmdb"}},
        {"GEOSITE", "GeoSite.dat", {"GeoSite.dat"}},
    };
    return kTexts[static_cast<size_t>(kind)];
}

std::unexpected<Error> unusable(GeoKind kind, const Error& cause) {
    return fail({ErrorKind::InvalidData,
                 std::make_shared<GeoDatabaseFault>(
                     kind, false, fmt::format("{} invalid: {}", label_of(kind), cause.text()))});
}

std::unexpected<Error> undecodable(std::string_view path, const Error& cause) {
    return fail(cause.kind, fmt::format("failed to decode geodata file: {}, base error: {}", path,
                                        cause.text()));
}

Result<std::shared_ptr<const GeoSiteList>> build_list(const OwnedFd& file, std::string_view text) {
    GeoSiteChoice choice = TRY(GeoSiteChoice::parse(text));
    auto domains = TRY(read_geosite_list(file.get(), choice.code));
    return std::make_shared<const GeoSiteList>(TRY(GeoSiteList::build(choice, domains)));
}

// A file without the list "cn" is taken for broken.
Result<> check_geosite(const OwnedFd& file) {
    const auto domains = TRY(read_geosite_list(file.get(), "cn"));
    for (const GeoSiteDomain& domain : domains)
        TRY(domain.check_kind());
    return {};
}

}  // namespace

std::string_view name_of(GeoKind kind) {
    return texts_of(kind).name;
}

std::string_view label_of(GeoKind kind) {
    return texts_of(kind).label;
}

std::optional<GeoKind> geo_kind_from_name(std::string_view name) {
    for (GeoKind kind : {GeoKind::Country, GeoKind::Asn, GeoKind::GeoSite})
        if (name_of(kind) == name) return kind;
    return {};
}

HomePath GeoDatabases::path(GeoKind kind) const {
    // When several are there, the first by name counts. Letter case doesn't.
    const auto& known = texts_of(kind).files;
    std::string found;
    for (FolderEntry& entry : home_->list("").value_or(std::vector<FolderEntry>())) {
        bool is_known = std::ranges::any_of(
            known, [&](std::string_view file) { return equal_ignoring_case(file, entry.name); });
        if (is_known && !entry.is_folder && (found.empty() || entry.name < found))
            found = std::move(entry.name);
    }
    return found.empty() ? known.back().data() : found.c_str();
}

Result<GeoDatabases::Found> GeoDatabases::open(GeoKind kind) const {
    const HomePath path = this->path(kind);
    const std::string text = home_->path() + "/" + path.text();
    auto file = home_->open_file(path);
    if (file) return Found{std::move(*file), text};
    const bool is_there = file.error().os_code != 0 && file.error().kind != ErrorKind::NotFound;
    if (is_there && kind == GeoKind::GeoSite)
        return undecodable(text, file.error().while_doing("failed to open file"));
    if (is_there) return unusable(kind, file.error());
    return fail({ErrorKind::NotFound,
                 std::make_shared<GeoDatabaseFault>(
                     kind, true, fmt::format("can't find {}: {}", label_of(kind), text))});
}

Result<> GeoDatabases::require(GeoKind kind) {
    if (kind != GeoKind::GeoSite) return is_used(kind) ? Result<>() : reload(kind);
    TRY(open(kind));
    return {};
}

Result<std::shared_ptr<const GeoSite>> GeoDatabases::geosite(std::string_view text) {
    const std::string key = to_lower_utf8(text);
    while (true) {
        uint64_t generation;
        {
            std::lock_guard lock(mutex_);
            auto known = sites_.find(key);
            if (auto site = known == sites_.end() ? nullptr : known->second.lock()) return site;
            generation = generation_;
        }
        TRY(GeoSiteChoice::parse(key));
        const Found found = TRY(open(GeoKind::GeoSite));
        auto list = build_list(found.file, key);
        if (!list) return undecodable(found.path, list.error());

        std::lock_guard lock(mutex_);
        if (generation != generation_) continue;  // built from a file that was replaced meanwhile
        auto site = std::make_shared<GeoSite>();
        site->list.replace(std::move(*list));
        std::erase_if(sites_, [](const auto& entry) { return entry.second.expired(); });
        if (sites_.empty())
            read_file(GeoKind::GeoSite) = Home::inspect(found.file).value_or(Home::FileFacts());
        sites_[key] = site;
        return site;
    }
}

Result<> GeoDatabases::reload(GeoKind kind) {
    const auto replaced = replace(kind, TRY(open(kind)).file, [] { return Result<>(); });
    if (!replaced && kind != GeoKind::GeoSite) return unusable(kind, replaced.error());
    return replaced;
}

bool GeoDatabases::follow_file(GeoKind kind) {
    const auto there = home_->inspect(path(kind));
    if (!there || !is_used(kind)) return false;
    {
        std::lock_guard lock(mutex_);
        if (read_file(kind) == *there) return false;
    }
    const auto reloaded = reload(kind);
    if (!reloaded) log_warning("[GEO] {}", reloaded.error().text());
    return reloaded.has_value();
}

Result<> GeoDatabases::replace(GeoKind kind, const OwnedFd& file,
                               const std::function<Result<>()>& accept) {
    TRY(put_to_use(kind, file, accept));
    note_file(kind);  // where a download is now, too
    return {};
}

void GeoDatabases::note_file(GeoKind kind) {
    const auto there = home_->inspect(path(kind));
    std::lock_guard lock(mutex_);
    read_file(kind) = there ? std::optional(*there) : std::nullopt;
}

Result<> GeoDatabases::put_to_use(GeoKind kind, const OwnedFd& file,
                                  const std::function<Result<>()>& accept) {
    if (kind == GeoKind::GeoSite) return replace_geosite(file, accept);
    lseek(file.get(), 0, SEEK_SET);
    auto content = read_all(file, kLongestFile);
    if (!content) return fail(content.error());
    auto install = [&](auto database, auto& slot) -> Result<> {
        if (!database) return fail(database.error());
        TRY(accept());
        using Database = std::remove_cvref_t<decltype(*database)>;
        slot.replace(std::make_shared<const Database>(std::move(*database)));
        return {};
    };
    if (kind == GeoKind::Country)
        return install(CountryDatabase::open(std::move(*content)), country_);
    return install(AsnDatabase::open(std::move(*content)), asn_);
}

Result<> GeoDatabases::replace_geosite(const OwnedFd& file,
                                       const std::function<Result<>()>& accept) {
    if (const auto checked = check_geosite(file); !checked)
        return unusable(GeoKind::GeoSite, checked.error());

    std::map<std::string, std::shared_ptr<const GeoSiteList>> lists;
    while (true) {
        std::string next;
        {
            std::lock_guard lock(mutex_);
            std::vector<std::pair<std::shared_ptr<GeoSite>, std::string>> used;
            for (const auto& [key, known] : sites_)
                if (auto site = known.lock()) used.emplace_back(std::move(site), key);
            auto unbuilt = std::ranges::find_if(
                used, [&](const auto& entry) { return !lists.contains(entry.second); });
            if (unbuilt == used.end()) {
                TRY(accept());
                generation_++;
                for (const auto& [site, key] : used)
                    site->list.replace(lists[key]);
                return {};
            }
            next = unbuilt->second;
        }
        auto list = build_list(file, next);
        if (!list) return undecodable(label_of(GeoKind::GeoSite), list.error());
        lists[next] = std::move(*list);
    }
}

bool GeoDatabases::is_used(GeoKind kind) const {
    if (kind == GeoKind::Country) return country_.is_set();
    if (kind == GeoKind::Asn) return asn_.is_set();
    std::lock_guard lock(mutex_);
    return std::ranges::any_of(sites_, [](const auto& entry) { return !entry.second.expired(); });
}

GeoUsage GeoDatabases::usage() const {
    GeoUsage usage;
    if (const auto* country = country_.get()) usage.country = country->size();
    if (const auto* asn = asn_.get()) usage.asn = asn->size();
    std::lock_guard lock(mutex_);
    for (const auto& [key, known] : sites_)
        if (const auto site = known.lock()) {
            usage.sites += site->list.get()->memory();
            usage.site_count++;
        }
    return usage;
}

}  // namespace torvale
