#include "providers/staged_file.h"

#include <sys/stat.h>

#include <algorithm>
#include <utility>

#include "async/runtime.h"
#include "base/hex.h"
#include "platform/files.h"

namespace torvale {
namespace {

// From their starts on.
Result<bool> have_same_content(const OwnedFd& a, const OwnedFd& b, uint64_t size) {
    constexpr size_t kPiece = 64 << 10;
    std::string left(kPiece, 0), right(kPiece, 0);
    for (uint64_t at = 0; at < size; at += kPiece) {
        const auto length = ssize_t(std::min<uint64_t>(kPiece, size - at));
        const ssize_t count = pread(a.get(), left.data(), kPiece, off_t(at));
        if (count < 0) return fail_errno(errno);
        if (count != length || pread(b.get(), right.data(), kPiece, off_t(at)) != length ||
            left.compare(0, size_t(length), right, 0, size_t(length)) != 0)
            return false;
    }
    return true;
}

Task<Result<>> append(std::shared_ptr<StagedFile> file, Buffer piece) {
    return run_blocking(
        [file = std::move(file), piece = std::move(piece)] { return file->append(piece.data()); });
}

}  // namespace

Result<std::shared_ptr<StagedFile>> StagedFile::create(const Home& home) {
    OwnedFd file = TRY(home.create_scratch_file());
    return std::shared_ptr<StagedFile>(new StagedFile(std::move(file)));
}

Result<> StagedFile::append(Bytes piece) {
    TRY(write_all(file_, piece));
    hasher_.add(piece);
    size_ += piece.size();
    return {};
}

std::string StagedFile::digest() const {
    return to_hex(hasher_.finish());
}

Result<std::string> StagedFile::read() const {
    if (lseek(file_.get(), 0, SEEK_SET) < 0) return fail_errno(errno);
    return read_all(file_, size_);
}

Result<bool> StagedFile::confirm(const Home& home, const HomePath& path) const {
    const OwnedFd present = TRY(home.open_file(path));
    struct stat facts;
    if (fstat(present.get(), &facts) != 0) return fail_errno(errno);
    if (uint64_t(facts.st_size) != size_ || !TRY(have_same_content(present, file_, size_)))
        return false;
    (void)home.touch(path);  // only so that nobody takes it for old
    return true;
}

Task<Result<Download>> download(std::shared_ptr<const Home> home,
                                std::shared_ptr<ResourceFetcher> fetcher, FetchRequest request) {
    const auto body = CO_TRY(
        co_await run_blocking([home = std::move(home)] { return StagedFile::create(*home); }));
    FetchResponse response = CO_TRY(co_await fetcher->fetch(
        std::move(request), [body](Buffer piece) { return append(body, std::move(piece)); }));
    co_return Download{std::move(response), body};
}

}  // namespace torvale
