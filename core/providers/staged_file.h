#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/error.h"
#include "crypto/hash.h"
#include "platform/home.h"
#include "providers/resource_fetcher.h"

namespace torvale {

// New content on its way to a place in the home directory. Until it gets there, nobody else sees
// it, and it is gone when it is dropped. All functions block.
class StagedFile {
  public:
    static Result<std::shared_ptr<StagedFile>> create(const Home& home);

    Result<> append(Bytes piece);

    const OwnedFd& file() const { return file_; }
    uint64_t size() const { return size_; }
    std::string digest() const;  // its SHA-256, as text
    Result<std::string> read() const;

    // Whether the file at this place holds the same. It then counts as new from now on.
    Result<bool> confirm(const Home& home, const HomePath& path) const;

  private:
    explicit StagedFile(OwnedFd file) : file_(std::move(file)) {}

    const OwnedFd file_;
    uint64_t size_ = 0;
    Hasher hasher_{Hash::Sha256};
};

struct Download {
    FetchResponse response;  // whatever its status
    std::shared_ptr<const StagedFile> body;
};

// However long the body is, little memory is needed for it.
Task<Result<Download>> download(std::shared_ptr<const Home> home,
                                std::shared_ptr<ResourceFetcher> fetcher, FetchRequest request);

}  // namespace torvale
