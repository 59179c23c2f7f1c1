#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "async/task.h"
#include "base/core_events.h"
#include "platform/home.h"
#include "providers/provider_fetch.h"
#include "providers/resource_fetcher.h"
#include "providers/staged_file.h"

namespace torvale {

class FileWatch;

// From which URL each file of the home came, as far as that is known.
using FileOrigins = std::map<std::string, std::string>;

// What everything needs that is kept up to date.
struct UpkeepServices {
    std::shared_ptr<const Home> home;
    std::shared_ptr<ResourceFetcher> fetcher;
    std::shared_ptr<EventSink> events;  // null: nobody watches
    std::function<void()> changed;      // there is new content; may be empty
    std::shared_ptr<FileOrigins> origins = std::make_shared<FileOrigins>();
};

// There was nothing to take: a server could not be reached, or refused.
struct DownloadFailed : ErrorCause {
    Error reason;
    std::string provider;

    DownloadFailed(Error error, std::string name)
        : reason(std::move(error)), provider(std::move(name)) {}
    std::string text() const override { return reason.text(); }
    const Error* source() const override { return &reason; }
};

// The SHA-256 of a provider's file, as text.
std::string digest_of(std::string_view file);

// Something that a profile takes from outside, as a file of the user's or a download, and that
// stays up to date. New content takes effect only when it can be used; a download is kept in the
// provider's file for the next start. Lives on the main loop.
class Provider : public std::enable_shared_from_this<Provider> {
  public:
    using Services = UpkeepServices;

    virtual ~Provider() = default;

    const std::optional<HomePath>& file() const { return source_.file; }
    std::optional<std::chrono::system_clock::time_point> updated_at() const { return updated_at_; }
    bool has_source_of(const Provider& other) const;

    // Fetches or reads again what there is now. Refused while an update runs. What can't be used
    // leaves the content as it is. The cause of a failed download is `DownloadFailed`.
    Task<Result<>> update();

    // The same with content that somebody else has fetched.
    Task<Result<>> load(std::string content);
    bool is_updating() const { return is_updating_; }

    // For as long as the provider is in use.
    Task<> keep_up_to_date();

  protected:
    struct Source {
        ResourceKind kind;
        std::string name;
        std::optional<HomePath> file;  // absent when all stands in the profile itself
        std::chrono::seconds interval{};
    };
    // Without `fetch` the file is the user's.
    Provider(Source source, const ProviderFetch* fetch, Services services);

    // Makes new content ready for use and gives what puts it to use. Reading the content takes time
    // and memory.
    using Reader = std::function<Result<std::string>()>;
    using Install = std::move_only_function<void()>;
    virtual Task<Result<Install>> prepare(Reader read) = 0;

    // What the server said beside the content, also when it gave none.
    virtual Task<> take_headers(HeaderList) { co_return; }

    // What the content was made of, and when that was written.
    void set_version(std::string digest, std::chrono::system_clock::time_point written_at);

    const Services& services() const { return services_; }
    const std::string& digest() const { return digest_; }
    std::optional<std::chrono::system_clock::time_point> written_at() const { return written_at_; }

  private:
    using Time = std::chrono::system_clock::time_point;
    struct Content {
        Reader read;
        std::string digest;
        Time time;                                   // of the provider's file
        std::shared_ptr<const StagedFile> download;  // to be kept there; null: it is there already
    };
    class Update;

    // These tell whether the content is new.
    Task<Result<bool>> pull();
    Task<Result<bool>> take(Content content);
    Task<Result<bool>> take_foreign(std::string text);

    static Content content_of(std::shared_ptr<const StagedFile> file);
    Task<Result<>> run(Task<Result<bool>> change, bool is_first = false);
    void log_failure(const Error& error, bool is_first) const;
    Task<Result<Content>> fetch();
    Task<Result<Content>> read_file();
    Task<Result<Time>> keep(std::shared_ptr<const StagedFile> download);
    Task<> catch_up();
    Task<> keep_fetching();
    bool is_from_elsewhere() const;
    Task<> follow_file(FileWatch changes);

    const Source source_;
    const std::optional<ProviderFetch> fetch_;
    const Services services_;
    std::string digest_;
    std::optional<Time> written_at_;
    std::optional<Time> updated_at_;  // or looked for an update in vain
    bool is_updating_ = false;
};

// The most that a provider's file may hold: 64 MiB unless the profile says otherwise.
uint64_t size_limit_of(const ProviderFetch* fetch);

}  // namespace torvale
