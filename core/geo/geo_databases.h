#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/slot.h"
#include "geo/geosite.h"
#include "geo/ip_databases.h"
#include "platform/home.h"

namespace torvale {

enum class GeoKind : uint8_t { Country, Asn, GeoSite };

std::string_view name_of(GeoKind kind);  // MMDB, ASN, GEOSITE: in requests and events
std::optional<GeoKind> geo_kind_from_name(std::string_view name);
std::string_view label_of(GeoKind kind);  // as messages call it

// Why a rule can't have its database, and so which one to download.
struct GeoDatabaseFault : ErrorCause {
    GeoKind kind;
    bool is_missing;  // else it is there but unusable
    std::string message;

    GeoDatabaseFault(GeoKind k, bool missing, std::string text)
        : kind(k), is_missing(missing), message(std::move(text)) {}
    std::string text() const override { return message; }
};

// What the databases take in memory, in bytes.
struct GeoUsage {
    uint64_t country = 0;
    uint64_t asn = 0;
    uint64_t sites = 0;
    uint64_t site_count = 0;  // domain lists in use
};

// The geo databases in the home directory, which rules, DNS and sniffing share. Each is opened when
// somebody first needs it; a new file takes effect for everything that is in use, without compiling
// rules again. Functions that read files take their time and run on any thread but the main loop's;
// the databases themselves are read on the main loop.
class GeoDatabases {
  public:
    explicit GeoDatabases(std::shared_ptr<const Home> home) : home_(std::move(home)) {}

    // The file of this kind, whether it exists or not.
    HomePath path(GeoKind kind) const;

    // Sees to it that a database can be used; opens it if need be.
    Result<> require(GeoKind kind);

    // The domain list that a rule names.
    Result<std::shared_ptr<const GeoSite>> geosite(std::string_view list);

    // Puts a new file to use. Once everything that is in use could be built from it, and before it
    // takes effect, `accept` is called: the moment to put a download in the old file's place. After
    // any failure all stays as it was.
    Result<> replace(GeoKind kind, const OwnedFd& file, const std::function<Result<>()>& accept);
    Result<> reload(GeoKind kind);

    // Opens anew what is in use if somebody else has replaced its file. True: so it was.
    bool follow_file(GeoKind kind);
    void note_file(GeoKind kind);  // which has what is in use

    // Whether a database is open, or a domain list in use.
    bool is_used(GeoKind kind) const;
    GeoUsage usage() const;  // on the main loop

    const Slot<CountryDatabase>& country() const { return country_; }
    const Slot<AsnDatabase>& asn() const { return asn_; }

  private:
    struct Found {
        OwnedFd file;
        std::string path;  // for messages
    };
    Result<Found> open(GeoKind kind) const;
    Result<> put_to_use(GeoKind kind, const OwnedFd& file, const std::function<Result<>()>& accept);
    Result<> replace_geosite(const OwnedFd& file, const std::function<Result<>()>& accept);

    std::shared_ptr<const Home> home_;
    Slot<CountryDatabase> country_;
    Slot<AsnDatabase> asn_;

    std::optional<Home::FileFacts>& read_file(GeoKind kind) { return read_files_[size_t(kind)]; }

    mutable std::mutex mutex_;
    std::array<std::optional<Home::FileFacts>, 3> read_files_;  // by kind: behind what is in use
    std::map<std::string, std::weak_ptr<GeoSite>, std::less<>> sites_;  // by what rules say
    uint64_t generation_ = 0;                                           // of the file behind them
};

}  // namespace torvale
