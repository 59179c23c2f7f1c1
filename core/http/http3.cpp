#include "http/http3.h"

#include <nghttp3/nghttp3.h>

#include <algorithm>
#include <utility>

#include "base/quic_number.h"
#include "base/quic_reader.h"

namespace torvale::http {
namespace {

constexpr uint64_t kData = 0, kHeaders = 1, kSettings = 4;
constexpr uint64_t kControlStream = 0;
constexpr size_t kLongestHead = 64 * 1024;

// No entry of either end's table is ever used: each head stands for itself.
struct Encoder {
    Encoder() { nghttp3_qpack_encoder_new(&coder, 0, nghttp3_mem_default()); }
    ~Encoder() { nghttp3_qpack_encoder_del(coder); }

    nghttp3_qpack_encoder* coder;
};

struct Decoder {
    Decoder() {
        nghttp3_qpack_decoder_new(&coder, 0, 0, nghttp3_mem_default());
        nghttp3_qpack_stream_context_new(&stream, 0, nghttp3_mem_default());
    }
    ~Decoder() {
        nghttp3_qpack_stream_context_del(stream);
        nghttp3_qpack_decoder_del(coder);
    }

    nghttp3_qpack_decoder* coder;
    nghttp3_qpack_stream_context* stream;
};

struct PackedBuffer : nghttp3_buf {
    PackedBuffer() { nghttp3_buf_init(this); }
    ~PackedBuffer() { nghttp3_buf_free(this, nghttp3_mem_default()); }

    Bytes data() const { return {pos, size_t(last - pos)}; }
};

std::string_view take_text(nghttp3_rcbuf* buffer) {
    const nghttp3_vec text = nghttp3_rcbuf_get_buf(buffer);
    return {reinterpret_cast<const char*>(text.base), text.len};
}

Buffer frame_of(uint64_t type, Bytes content) {
    std::vector<uint8_t> head;
    add_quic_number(type, head);
    add_quic_number(content.size(), head);
    Buffer frame = Buffer::take(head.size() + content.size());
    std::ranges::copy(head, frame.append(head.size()).begin());
    std::ranges::copy(content, frame.append(content.size()).begin());
    return frame;
}

}  // namespace

std::vector<uint8_t> pack_fields(const Headers& fields) {
    std::vector<nghttp3_nv> pairs;
    const auto bytes = [](std::string_view text) {
        return reinterpret_cast<uint8_t*>(const_cast<char*>(text.data()));
    };
    for (const auto& [name, value] : fields)
        pairs.push_back(
            {bytes(name), bytes(value), name.size(), value.size(), NGHTTP3_NV_FLAG_NONE});
    const Encoder encoder;
    PackedBuffer prefix, packed, table;
    nghttp3_qpack_encoder_encode(encoder.coder, &prefix, &packed, &table, 0, pairs.data(),
                                 pairs.size());
    std::vector<uint8_t> all(prefix.data().begin(), prefix.data().end());
    all.insert(all.end(), packed.data().begin(), packed.data().end());
    return all;
}

Result<Headers> unpack_fields(Bytes packed) {
    const Decoder decoder;
    Headers fields;
    for (;;) {
        nghttp3_qpack_nv pair;
        uint8_t flags = 0;
        const auto count = nghttp3_qpack_decoder_read_request(
            decoder.coder, decoder.stream, &pair, &flags, packed.data(), packed.size(), 1);
        if (count < 0) return fail(ErrorKind::InvalidData, "unreadable HTTP/3 fields");
        packed = packed.subspan(size_t(count));
        if (flags & NGHTTP3_QPACK_DECODE_FLAG_EMIT) {
            fields.add(take_text(pair.name), take_text(pair.value));
            nghttp3_rcbuf_decref(pair.name);
            nghttp3_rcbuf_decref(pair.value);
        }
        if (flags & NGHTTP3_QPACK_DECODE_FLAG_FINAL) return fields;
        if (flags & NGHTTP3_QPACK_DECODE_FLAG_BLOCKED || (count == 0 && flags == 0))
            return fail(ErrorKind::InvalidData, "unreadable HTTP/3 fields");
    }
}

Task<Result<>> Http3Stream::send_fields(Headers fields) {
    co_return co_await below_->write_buffer(frame_of(kHeaders, pack_fields(fields)));
}

Task<Result<bool>> Http3Stream::find_frame(uint64_t type) {
    for (;;) {
        if (left_ > 0 && type_ == type) co_return true;
        if (left_ > 0) {
            const size_t there = CO_TRY(co_await reader_.need(1)).size();
            const auto count = size_t(std::min<uint64_t>(there, left_));
            reader_.consume(count);
            left_ -= count;
            continue;
        }
        QuicReader head(reader_.buffered());
        const uint64_t next_type = head.number(), size = head.number();
        if (!head.has_failed()) {
            reader_.consume(reader_.buffered().size() - head.left().size());
            type_ = next_type;
            left_ = size;
            continue;
        }
        const bool is_between = reader_.buffered().empty();
        const auto more = co_await reader_.more();
        if (!more && is_between && more.error().kind == ErrorKind::UnexpectedEof) co_return false;
        CO_TRY(more);
    }
}

Task<Result<Headers>> Http3Stream::receive_fields() {
    if (!CO_TRY(co_await find_frame(kHeaders))) co_return fail(ErrorKind::UnexpectedEof);
    if (left_ > kLongestHead)
        co_return fail(ErrorKind::InvalidData, "an HTTP/3 head that is too long");
    const auto size = size_t(left_);
    auto fields = unpack_fields(CO_TRY(co_await reader_.need(size)).first(size));
    reader_.consume(size);
    left_ = 0;
    co_return fields;
}

Task<Result<Buffer>> Http3Stream::read() {
    if (!CO_TRY(co_await find_frame(kData))) co_return Buffer();
    Buffer data = CO_TRY(co_await reader_.read(size_t(left_)));
    if (data.empty()) co_return fail(ErrorKind::UnexpectedEof);
    left_ -= data.size();
    co_return data;
}

Task<Result<>> Http3Stream::write(Bytes data) {
    if (data.empty()) co_return Result<>{};
    co_return co_await below_->write_buffer(frame_of(kData, data));
}

Task<Result<std::unique_ptr<quic::QuicStream>>> open_control_stream(
    std::shared_ptr<quic::Connection> connection) {
    auto stream = CO_TRY(co_await connection->open_one_way());
    std::vector<uint8_t> bytes;
    add_quic_number(kControlStream, bytes);
    add_quic_number(kSettings, bytes);
    add_quic_number(0, bytes);  // all as usual
    CO_TRY(co_await stream->write(bytes));
    co_return stream;
}

Task<> hear_control_stream(std::unique_ptr<quic::QuicStream> stream) {
    for (;;) {
        const auto data = co_await stream->read();
        if (!data || data->empty()) co_return;
    }
}

}  // namespace torvale::http
