#include "api/named_files.h"

#include <utility>

#include "async/runtime.h"
#include "platform/home.h"

namespace torvale {
namespace {

Result<> write_file(const Home& home, const std::string& path, std::string_view text) {
    const HomePath file = TRY(home.resolve(path));
    if (file.text().empty()) return fail(ErrorKind::PermissionDenied, "path has no file name");
    TRY(home.save(file, as_bytes(text)));
    return {};
}

}  // namespace

ipc::ApiResult<std::string> read_callers_file(const Home* home, const std::string& path,
                                              uint64_t limit) {
    auto bytes = read_named_file(home, path, limit);
    if (bytes) return *std::move(bytes);
    if (bytes.error().kind == ErrorKind::NotFound)
        return fail(ipc::ApiError::not_found("file", path));
    return fail(ipc::ApiError::rejected(while_opening(path, bytes.error()).text()));
}

Task<ipc::ApiResult<ipc::TextResult>> deliver(ApiContext* api, ipc::Output output,
                                              std::string text) {
    if (!output.file) co_return ipc::TextResult{.text = std::move(text)};
    CO_TRY(require_init(*api->engine));
    const uint64_t size = text.size();
    const auto written =
        co_await run_blocking([home = api->engine->home(), path = *output.file,
                               text = std::move(text)] { return write_file(*home, path, text); });
    if (written) co_return ipc::TextResult{.file = std::move(output.file), .size = size};
    const bool is_refused = written.error().kind == ErrorKind::PermissionDenied;
    ipc::ApiError::Data about = ipc::Internal{};
    if (is_refused) about = ipc::InvalidParams{"output.file"};
    co_return fail(ipc::ApiError(std::move(about), written.error().text()));
}

}  // namespace torvale
