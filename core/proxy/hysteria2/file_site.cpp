#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <optional>
#include <utility>
#include <variant>

#include "async/runtime.h"
#include "base/percent.h"
#include "base/text.h"
#include "base/utf8.h"
#include "http/date.h"
#include "http/file_rules.h"
#include "http_head/media_type.h"
#include "platform/home.h"
#include "proxy/hysteria2/site.h"

namespace torvale::hysteria2 {
namespace {

constexpr size_t kPiece = 32 * 1024;
constexpr std::string_view kKeptInLinks = "$&+,/:;=@";

struct Folder {
    HomePath path;
    http::FileTime changed;
};
struct File {
    OwnedFd file;
    uint64_t size;
    http::FileTime changed;
    std::string_view type;
};
using Entry = std::variant<Folder, File>;

// "/a/c" for "/a/./b/../c//".
std::string clean_path(std::string_view path) {
    std::vector<std::string_view> parts;
    for (const std::string_view part : Split(path, '/')) {
        if (part.empty() || part == ".") continue;
        if (part != "..")
            parts.push_back(part);
        else if (!parts.empty())
            parts.pop_back();
    }
    return fmt::format("/{}", fmt::join(parts, "/"));
}

std::string_view last_part(std::string_view path) {
    while (path.ends_with('/'))
        path.remove_suffix(1);
    return path.substr(path.rfind('/') + 1);
}

// Such names mean devices elsewhere, and no site has them.
bool is_device(std::string_view part) {
    std::string name = to_lower(part.substr(0, part.find_first_of(".:")));
    while (name.ends_with(' '))
        name.pop_back();
    if (is_one_of(name, {"con", "prn", "aux", "nul", "conin$", "conout$"})) return true;
    if (!name.starts_with("com") && !name.starts_with("lpt")) return false;
    return is_one_of(name.substr(3), {"1", "2", "3", "4", "5", "6", "7", "8", "9", "¹", "²", "³"});
}

bool is_sound(std::string_view path) {
    using namespace std::string_view_literals;
    if (path.find_first_of("\0:\\"sv) != path.npos) return false;
    for (const std::string_view part : Split(path, '/'))
        if (is_device(part)) return false;
    return true;
}

// Whoever publishes the home doesn't mean the nodes in it, with their passwords.
bool holds_nodes(const std::string& path) {
    const std::string lower = to_lower(path);
    const bool is_profile =
        !lower.contains('/') && (lower.ends_with(".yaml") || lower.ends_with(".yml"));
    return is_profile || lower == "proxies" || lower.starts_with("proxies/");
}

http::FileTime time_of(const Home::FileFacts& facts) {
    const auto changed = std::chrono::floor<std::chrono::seconds>(facts.modified);
    if (changed.time_since_epoch().count() == 0) return {};
    return changed;
}

Result<std::vector<uint8_t>> read_piece(const OwnedFd& file, uint64_t at, size_t size) {
    std::vector<uint8_t> piece(size);
    const ssize_t count = pread(file.get(), piece.data(), size, off_t(at));
    if (count < 0) return fail_errno(errno);
    piece.resize(size_t(count));
    return piece;
}

// Blocks.
Result<Entry> open_entry(const Home& home, const std::string& folder, const std::string& name) {
    const HomePath path = TRY(home.resolve_for_profile(folder + name));
    if (holds_nodes(path.text())) return fail(ErrorKind::PermissionDenied);
    if (const auto found = home.open_folder(path))
        return Folder{path, time_of(TRY(Home::inspect(*found)))};
    File opened{.file = TRY(home.open_file(path))};
    const Home::FileFacts facts = TRY(Home::inspect(opened.file));
    opened.size = facts.size;
    opened.changed = time_of(facts);
    opened.type = http::media_type_of_name(path.text());
    if (opened.type.empty())
        opened.type = http::media_type_of_content(TRY(read_piece(opened.file, 0, 512)));
    return opened;
}

PageAnswer refusal_for(const Error& error) {
    if (error.kind == ErrorKind::NotFound || error.os_code == ENOTDIR)
        return refusal(404, "404 page not found");
    if (error.kind == ErrorKind::PermissionDenied) return refusal(403, "403 Forbidden");
    return refusal(500, "500 Internal Server Error");
}

void add_time(http::FileTime changed, http::Headers& headers) {
    if (changed) headers.add("last-modified", http::write_date(*changed));
}

std::string escape_html(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        switch (c) {
            case '&':
                escaped += "&amp;";
                break;
            case '<':
                escaped += "&lt;";
                break;
            case '>':
                escaped += "&gt;";
                break;
            case '"':
                escaped += "&#34;";
                break;
            case '\'':
                escaped += "&#39;";
                break;
            default:
                escaped += c;
        }
    }
    return escaped;
}

// Relative, so that a colon in it begins no scheme.
std::string link_to(std::string_view name) {
    const bool has_scheme = name.substr(0, name.find('/')).contains(':');
    return (has_scheme ? "./" : "") + percent_encode(name, kKeptInLinks);
}

PageAnswer list(const std::vector<FolderEntry>& entries, http::FileTime changed) {
    std::vector<std::string> names;
    for (const FolderEntry& entry : entries)
        names.push_back(entry.name + (entry.is_folder ? "/" : ""));
    std::ranges::sort(names);
    PageAnswer page;
    page.body = "<!doctype html>\n<meta name=\"viewport\" content=\"width=device-width\">\n<pre>\n";
    for (const std::string& name : names)
        page.body += fmt::format("<a href=\"{}\">{}</a>\n", link_to(name), escape_html(name));
    page.body += "</pre>\n";
    add_time(changed, page.headers);
    page.headers.add("content-type", "text/html; charset=utf-8");
    return page;
}

class FileSite final : public WebSite {
  public:
    FileSite(std::shared_ptr<const Home> home, std::string folder)
        : home_(std::move(home)), folder_(std::move(folder)) {}

    Task<> answer(const http::Headers* request, http::Http3Stream* stream,
                  std::shared_ptr<const ServerContext>) const override {
        const std::string_view method = request->find(":method").value_or("");
        auto found = co_await find(request, method);
        if (auto* page = std::get_if<PageAnswer>(&found))
            (void)co_await write_answer(stream, std::move(*page), method == "HEAD");  // else gone
        else
            co_await send(std::get<File>(std::move(found)), request, method, stream);
    }

  private:
    using Found = std::variant<PageAnswer, File>;

    Task<Result<Entry>> open(std::string name) const {
        if (!is_sound(name)) co_return fail(ErrorKind::NotFound);
        co_return co_await run_blocking([home = home_, folder = folder_, name = std::move(name)] {
            return open_entry(*home, folder, name);
        });
    }

    Task<Found> find(const http::Headers* request, std::string_view method) const {
        const std::string_view target = request->find(":path").value_or("/");
        const size_t end = std::min(target.find('?'), target.size());
        const std::string_view query = target.substr(end);
        const auto redirect = [&](std::string to) {
            PageAnswer answer{.status = 301};
            answer.headers.add("location",
                               std::move(to) + std::string(query.size() > 1 ? query : ""));
            return answer;
        };
        std::string path = repair_utf8(percent_decode(target.substr(0, end)));
        if (!path.starts_with('/')) path = "/" + path;
        if (path.ends_with("/index.html")) co_return redirect("./");

        auto entry = co_await open(clean_path(path));
        if (!entry) co_return refusal_for(entry.error());
        const std::string_view name = last_part(path);
        const bool is_folder = std::holds_alternative<Folder>(*entry);
        if (is_folder != path.ends_with('/')) {
            if (is_folder) co_return redirect(link_to(std::string(name) + "/"));
            if (name.empty() || name == ".")
                co_return refusal(500, "http: attempting to traverse a non-directory");
            co_return redirect("../" + percent_encode(name, kKeptInLinks));
        }
        if (is_folder)
            if (auto index = co_await open(clean_path(path + "/index.html")))
                entry = std::move(index);
        if (auto* file = std::get_if<File>(&*entry)) co_return std::move(*file);

        const Folder& folder = std::get<Folder>(*entry);
        if (http::is_unchanged(method, *request, folder.changed))
            co_return PageAnswer{.status = 304};
        const auto entries = co_await run_blocking(
            [home = home_, place = folder.path] { return home->list(place); });
        if (!entries) co_return refusal_for(entries.error());
        co_return list(*entries, folder.changed);
    }

    static Task<> send(File file, const http::Headers* request, std::string_view method,
                       http::Http3Stream* stream) {
        using enum http::WantedRange::Kind;
        const bool without_body = method == "HEAD";
        const auto verdict = http::judge_conditions(method, *request, file.changed);
        PageAnswer answer{.status = verdict.status};
        auto range = http::read_range(verdict.range, file.size);
        if (range.kind == Outside && file.size == 0) range.kind = Whole;
        if (verdict.status != 200) {
            add_time(file.changed, answer.headers);
        } else if (range.kind == Malformed) {
            answer = refusal(416, "invalid range");
        } else if (range.kind == Outside) {
            answer = refusal(416, "invalid range: failed to overlap");
            answer.headers.add("content-range", fmt::format("bytes */{}", file.size));
        }
        if (answer.status != 200) {
            (void)co_await write_answer(stream, std::move(answer), without_body);  // else gone
            co_return;
        }
        const bool is_part = range.kind == Part;
        const uint64_t start = is_part ? range.start : 0;
        const uint64_t length = is_part ? range.length : file.size;
        http::Headers head;
        head.add(":status", is_part ? "206" : "200");
        add_time(file.changed, head);
        head.add("content-type", file.type);
        head.add("accept-ranges", "bytes");
        if (is_part)
            head.add("content-range",
                     fmt::format("bytes {}-{}/{}", start, start + std::max<uint64_t>(length, 1) - 1,
                                 file.size));
        head.add("content-length", std::to_string(length));
        add_date(head);
        if (!co_await stream->send_fields(std::move(head))) co_return;
        if (without_body || co_await send_content(std::move(file.file), start, length, stream))
            (void)co_await stream->shutdown();  // else gone
    }

    // False: it is not all there, and the client knows.
    static Task<bool> send_content(OwnedFd file, uint64_t at, uint64_t left,
                                   http::Http3Stream* stream) {
        const auto shared = std::make_shared<const OwnedFd>(std::move(file));
        while (left > 0) {
            const auto size = size_t(std::min<uint64_t>(left, kPiece));
            const auto piece =
                co_await run_blocking([shared, at, size] { return read_piece(*shared, at, size); });
            if (!piece || piece->empty()) {
                stream->reset();
                co_return false;
            }
            if (!co_await stream->write(*piece)) co_return false;
            at += piece->size();
            left -= piece->size();
        }
        co_return true;
    }

    const std::shared_ptr<const Home> home_;
    const std::string folder_;
};

}  // namespace

Result<std::shared_ptr<const WebSite>> make_file_site(std::shared_ptr<const Home> home,
                                                      const std::string& folder) {
    if (!home) return fail(ErrorKind::Unsupported, "there is no home for files here");
    const auto open = [&]() -> Result<OwnedFd> {
        return home->open_folder(TRY(home->resolve_for_profile(folder)));
    };
    if (const auto found = open(); !found) return fail(found.error().while_doing(folder));
    return std::make_shared<FileSite>(std::move(home), folder);
}

}  // namespace torvale::hysteria2
