#pragma once

#include <cstdint>
#include <memory>

#include "base/error.h"
#include "net/buffer.h"

struct z_stream_s;

namespace torvale::http {

// What stands around deflated data: the head and the sum of gzip, those of zlib, or nothing. The
// numbers are what the library calls window bits.
enum class Wrapping : int8_t { Gzip = 16 + 15, Zlib = 15, None = -15 };

// Unpacks gzip data, and its relatives, as it arrives, in pieces of bounded size, however much
// there is in it.
class GzipReader {
  public:
    explicit GzipReader(Wrapping wrapping = Wrapping::Gzip);

    // Consumes packed data and gives what it holds. An empty buffer: all of `packed` is used.
    Result<Buffer> read(Buffer& packed);

    // Fails when the data broke off. Call it after the last piece.
    Result<> finish() const;

  private:
    struct End {
        void operator()(z_stream_s* stream) const;
    };

    std::unique_ptr<z_stream_s, End> stream_;
    bool is_inside_ = false;  // of packed data that has not ended
};

}  // namespace torvale::http
