#include "http/gzip.h"

#include <zlib.h>

#include <new>

namespace torvale::http {

void GzipReader::End::operator()(z_stream_s* stream) const {
    inflateEnd(stream);
    delete stream;
}

GzipReader::GzipReader(Wrapping wrapping) : stream_(new z_stream_s{}) {
    if (inflateInit2(stream_.get(), int(wrapping)) != Z_OK) throw std::bad_alloc();
}

Result<Buffer> GzipReader::read(Buffer& packed) {
    Buffer out = Buffer::take(Buffer::kStreamRead);
    const auto room = out.free_space();
    stream_->next_out = room.data();
    stream_->avail_out = uInt(room.size());
    for (;;) {
        const Bytes data = packed.data();
        stream_->next_in = const_cast<Bytef*>(data.data());
        stream_->avail_in = uInt(data.size());
        const int state = inflate(stream_.get(), Z_NO_FLUSH);
        packed.consume(data.size() - stream_->avail_in);
        if (state != Z_OK && state != Z_STREAM_END && state != Z_BUF_ERROR) {
            if (stream_->avail_out == room.size())
                return fail(ErrorKind::InvalidData, "corrupt gzip data");
            is_inside_ = true;  // what came before is still good; the next read fails
            break;
        }
        is_inside_ = state != Z_STREAM_END && (is_inside_ || !data.empty());
        // What follows the end of one is another one.
        if (state == Z_STREAM_END) inflateReset(stream_.get());
        if (state == Z_BUF_ERROR || stream_->avail_out == 0 || packed.empty()) break;
    }
    out.fill(room.size() - stream_->avail_out);
    return out;
}

Result<> GzipReader::finish() const {
    if (is_inside_) return fail(ErrorKind::UnexpectedEof);
    return {};
}

}  // namespace torvale::http
