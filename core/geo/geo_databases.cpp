#include "geo/geo_databases.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <type_traits>
#include <vector>

#include "base/byte_budget.h"
#include "base/text.h"
#include "base/utf8.h"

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

class File {
  public:
    explicit File(const std::string& path) : fd_(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {}
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    ~File() {
        if (fd_ >= 0) close(fd_);
    }
    int fd() const { return fd_; }

  private:
    int fd_;
};

Result<std::string> read_whole(int file) {
    struct stat status;
    if (fstat(file, &status) != 0) return fail_errno(errno);
    TRY(ByteBudget(kLongestFile).spend(status.st_size));
    std::string content(status.st_size, 0);
    size_t done = 0;
    while (done < content.size()) {
        ssize_t got = pread(file, content.data() + done, content.size() - done, done);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return fail_errno(errno);
        if (got == 0) break;
        done += got;
    }
    content.resize(done);
    return content;
}

Result<std::shared_ptr<const GeoSiteList>> build_list(int file, std::string_view text) {
    GeoSiteChoice choice = TRY(GeoSiteChoice::parse(text));
    auto domains = TRY(read_geosite_list(file, choice.code));
    return std::make_shared<const GeoSiteList>(TRY(GeoSiteList::build(choice, domains)));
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

std::string GeoDatabases::path(GeoKind kind) const {
    // When several are there, the first by name counts. Letter case doesn't.
    const auto& known = texts_of(kind).files;
    std::string found;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(folder_, error), end; !error && entry != end;
         entry.increment(error)) {
        std::string name = entry->path().filename();
        std::error_code unknown;
        bool is_known = std::ranges::any_of(
            known, [&](std::string_view file) { return equal_ignoring_case(file, name); });
        if (is_known && !std::filesystem::is_directory(entry->symlink_status(unknown)) &&
            (found.empty() || name < found))
            found = name;
    }
    return folder_ + "/" + (found.empty() ? std::string(known.back()) : found);
}

Result<std::string> GeoDatabases::find(GeoKind kind) const {
    std::string file = path(kind);
    std::error_code error;
    if (std::filesystem::is_regular_file(file, error)) return file;
    return fail({ErrorKind::NotFound,
                 std::make_shared<GeoDatabaseFault>(
                     kind, true, fmt::format("can't find {}: {}", label_of(kind), file))});
}

Result<> GeoDatabases::require(GeoKind kind) {
    if (kind == GeoKind::GeoSite) {
        TRY(find(kind));
        return {};
    }
    return is_used(kind) ? Result<>() : reload(kind);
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
        const std::string file_path = TRY(find(GeoKind::GeoSite));
        File file(file_path);
        if (file.fd() < 0)
            return undecodable(file_path,
                               Error::from_errno(errno).while_doing("failed to open file"));
        auto list = build_list(file.fd(), key);
        if (!list) return undecodable(file_path, list.error());

        std::lock_guard lock(mutex_);
        if (generation != generation_) continue;  // built from a file that was replaced meanwhile
        auto site = std::make_shared<GeoSite>();
        site->list.replace(std::move(*list));
        std::erase_if(sites_, [](const auto& entry) { return entry.second.expired(); });
        sites_[key] = site;
        return site;
    }
}

Result<> GeoDatabases::reload(GeoKind kind) {
    File file(TRY(find(kind)));
    if (file.fd() < 0) return unusable(kind, Error::from_errno(errno));
    return replace(kind, file.fd(), [] { return Result<>(); });
}

Result<> GeoDatabases::replace(GeoKind kind, int file, const std::function<Result<>()>& accept) {
    if (kind == GeoKind::GeoSite) return replace_geosite(file, accept);
    auto content = read_whole(file);
    if (!content) return unusable(kind, content.error());
    auto install = [&](auto database, auto& slot) -> Result<> {
        if (!database) return unusable(kind, database.error());
        TRY(accept());
        using Database = std::remove_cvref_t<decltype(*database)>;
        slot.replace(std::make_shared<const Database>(std::move(*database)));
        return {};
    };
    if (kind == GeoKind::Country)
        return install(CountryDatabase::open(std::move(*content)), country_);
    return install(AsnDatabase::open(std::move(*content)), asn_);
}

// A file without the list "cn" is taken for broken.
Result<> GeoDatabases::replace_geosite(int file, const std::function<Result<>()>& accept) {
    auto usual = build_list(file, "cn");
    if (!usual) return unusable(GeoKind::GeoSite, usual.error());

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

}  // namespace torvale
