#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/error.h"

struct bio_st;

namespace torvale {

struct PemSection {
    std::string label;  // such as "CERTIFICATE"
    std::string data;
};

// Reads the sections of a text one by one and ignores what stands around them. The text must
// outlive it.
class PemReader {
  public:
    explicit PemReader(std::string_view text);

    // Nothing at the end of the text. After an error, reading goes on behind the broken section.
    Result<std::optional<PemSection>> next();

  private:
    std::unique_ptr<bio_st, int (*)(bio_st*)> text_;
};

std::string write_pem(std::string_view label, Bytes data, std::string_view line_end = "\n");

}  // namespace torvale
