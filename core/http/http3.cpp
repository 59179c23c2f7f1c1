/*
 * Turns HTTP/3 into calls on QUIC streams: field lists are packed with nghttp3's QPACK coders,
 * wrapped in frames and written, and the peer's frames are read back under the protocol's order
 * rules. A client starts by sending its settings, then hears the server's one-way streams in the
 * background, which fill a shared PeerNotices. Each request gets a stream of its own, on which
 * Http3Stream keeps the order of fields and body while Http3Frames finds where frames begin and
 * end. A breach by the peer is kept as a fault code beside the returned error, for the owner of
 * the connection to act on.
 */
#include "http/http3.h"

#include <fmt/format.h>
#include <nghttp3/nghttp3.h>

#include <algorithm>
#include <utility>

#include "async/race.h"
#include "base/quic_number.h"
#include "base/quic_reader.h"

namespace torvale::http {
namespace {

constexpr uint64_t kData = 0, kHeaders = 1, kSettings = 4, kGoAway = 7;
constexpr uint64_t kControlStream = 0, kPushStream = 1, kEncoderStream = 2, kDecoderStream = 3;
constexpr uint64_t kHeadLimit = 6, kExtendedConnect = 8, kDatagrams = 0x33;  // settings
constexpr size_t kLongestSettings = 4096;
// Datagrams carry the stream id divided by this, so the ids 0, 4 and 8 travel as 0, 1 and 2.
constexpr uint64_t kRequestStep = 4;  // between the streams that a client opens for requests

enum Fault : uint64_t {
    kStreamCreation = 0x103,
    kClosedCriticalStream = 0x104,
    kFrameUnexpected = 0x105,
    kFrameError = 0x106,
    kExcessiveLoad = 0x107,
    kSettingsError = 0x109,
    kMissingSettings = 0x10a,
    kDecompressionFailed = 0x200,
    kEncoderStreamError = 0x201,
    kDecoderStreamError = 0x202,
};

// Frames that HTTP/3 has no use for, as only HTTP/2 has.
bool is_of_http2(uint64_t frame) {
    return frame == 2 || frame == 6 || frame == 8 || frame == 9;
}
// Types that are not known here pass, so that hear_control skips them. Settings pass too; that
// they come first and once is checked there.
bool may_be_on_control_stream(uint64_t frame) {
    constexpr uint64_t kPushPromise = 5;
    return frame != kData && frame != kHeaders && frame != kPushPromise && !is_of_http2(frame);
}
bool may_be_in_request(uint64_t frame) {
    constexpr uint64_t kCancelPush = 3, kPushPromise = 5, kMaxPushId = 13;
    return frame != kCancelPush && frame != kSettings && frame != kPushPromise &&
           frame != kGoAway && frame != kMaxPushId && !is_of_http2(frame);
}

// No entry of either end's table is ever used: each head stands for itself.
struct Encoder {
    Encoder() { nghttp3_qpack_encoder_new(&coder, 0, nghttp3_mem_default()); }
    ~Encoder() { nghttp3_qpack_encoder_del(coder); }

    nghttp3_qpack_encoder* coder;
};

// The stream context holds how far the parsing of one field section has come, so a Decoder serves
// a single section and unpack_fields makes a new one for each call.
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

// nghttp3 allocates the content while it encodes, so it has to be freed with the same allocator
// that the encoder was given. What data() returns is valid only as long as this object.
struct PackedBuffer : nghttp3_buf {
    PackedBuffer() { nghttp3_buf_init(this); }
    ~PackedBuffer() { nghttp3_buf_free(this, nghttp3_mem_default()); }

    Bytes data() const { return {pos, size_t(last - pos)}; }
};

// The view borrows the counted buffer's bytes, so use it before giving up the reference.
std::string_view take_text(nghttp3_rcbuf* buffer) {
    const nghttp3_vec text = nghttp3_rcbuf_get_buf(buffer);
    return {reinterpret_cast<const char*>(text.base), text.len};
}

// A frame is its type, the length of its content and the content. Three bytes of type kHeaders
// become 01 03 and those three, five bytes in a buffer that is taken at its full size at once.
Buffer frame_of(uint64_t type, Bytes content) {
    std::vector<uint8_t> head;
    add_quic_number(type, head);
    add_quic_number(content.size(), head);
    Buffer frame = Buffer::take(head.size() + content.size());
    std::ranges::copy(head, frame.append(head.size()).begin());
    std::ranges::copy(content, frame.append(content.size()).begin());
    return frame;
}

// Content is a run of name and value pairs, and empty content is valid: it leaves the defaults. A
// forbidden or repeated name sets the fault but reading goes on, so the caller must look at
// `fault` before it relies on the result.
Http3Settings read_settings(Bytes content, std::optional<uint64_t>* fault) {
    constexpr uint64_t kFirstOfHttp2 = 2, kLastOfHttp2 = 5;
    Http3Settings settings;
    std::set<uint64_t> names;
    QuicReader reader(content);
    while (!reader.left().empty()) {
        const uint64_t name = reader.number(), value = reader.number();
        // One check after both reads also catches a name whose value is missing.
        if (reader.has_failed()) {
            *fault = kFrameError;
            break;
        }
        if (!names.insert(name).second || (name >= kFirstOfHttp2 && name <= kLastOfHttp2))
            *fault = kSettingsError;
        if (name == kHeadLimit) settings.longest_head = value;
        if (name == kExtendedConnect) settings.extended_connect = value == 1;
        if (name == kDatagrams) settings.datagrams = value == 1;
    }
    return settings;
}

}  // namespace

// The fields are encoded by a fresh coder without a table, so the result depends on nothing sent
// earlier and can be decoded alone. The pairs only point into `fields`, which must stay unchanged
// until the encoder has run.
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
    // The section's prefix is made apart from the fields but has to stand before them. `table`
    // would hold instructions for the peer's table; with a capacity of 0 there are none to pass
    // on.
    std::vector<uint8_t> all(prefix.data().begin(), prefix.data().end());
    all.insert(all.end(), packed.data().begin(), packed.data().end());
    return all;
}

// Decodes one field at a time until the section is complete. InvalidData means that the bytes make
// no sense, OutOfResources that the head is too long; receive_fields treats the two differently.
Result<Headers> unpack_fields(Bytes packed) {
    constexpr size_t kCostOfField = 32;
    const Decoder decoder;
    Headers fields;
    size_t size = 0;
    for (;;) {
        nghttp3_qpack_nv pair;
        uint8_t flags = 0;
        // The final 1 says that `packed` is the whole section, so a cut one is an error and not a
        // wait for more. The count returned is how many bytes were used up.
        const auto count = nghttp3_qpack_decoder_read_request(
            decoder.coder, decoder.stream, &pair, &flags, packed.data(), packed.size(), 1);
        if (count == NGHTTP3_ERR_QPACK_HEADER_TOO_LARGE)
            return fail(ErrorKind::OutOfResources, "a head that is too long");
        if (count < 0) return fail(ErrorKind::InvalidData, "unreadable HTTP/3 fields");
        packed = packed.subspan(size_t(count));
        if (flags & NGHTTP3_QPACK_DECODE_FLAG_EMIT) {
            fields.add(take_text(pair.name), take_text(pair.value));
            // Each field costs 32 bytes beyond its text, so ":method" with "GET" counts as 7 + 3 +
            // 32 = 42. This also bounds the number of tiny fields: at most 32768 fit into 1 << 20.
            size += take_text(pair.name).size() + take_text(pair.value).size() + kCostOfField;
            // The decoder hands over a reference to both texts. They are given up before the
            // length check, as its early return would otherwise leak them.
            nghttp3_rcbuf_decref(pair.name);
            nghttp3_rcbuf_decref(pair.value);
            if (size > kLongestHead)
                return fail(ErrorKind::OutOfResources, "a head that is too long");
        }
        if (flags & NGHTTP3_QPACK_DECODE_FLAG_FINAL) return fields;
        // Blocked means waiting for table entries, which cannot come with a table of capacity 0. A
        // round that uses no bytes and reports nothing would repeat forever.
        if (flags & NGHTTP3_QPACK_DECODE_FLAG_BLOCKED || (count == 0 && flags == 0))
            return fail(ErrorKind::InvalidData, "unreadable HTTP/3 fields");
    }
}

// Keeps no record of what was sent before, so the caller has to put head, body and closing fields
// in order.
Task<Result<>> Http3Stream::send_fields(Headers fields) {
    co_return co_await below_->write_buffer(frame_of(kHeaders, pack_fields(fields)));
}

// Skips what is left of the current frame, then parses the next head from the buffered bytes,
// reading more until both numbers are whole. Nothing of a head is consumed before that, and
// progress is stored after each wait, so a dropped call can simply be made again.
Task<Result<bool>> Http3Frames::next() {
    for (;;) {
        if (left_ > 0) {
            const auto there = co_await reader_.need(1);
            if (!there) co_return cut_off(there.error());
            // With 10 bytes left and 14 buffered, 10 go and the other 4 begin the next frame. The
            // minimum is taken in 64 bits, as a frame's length may exceed size_t.
            const auto count = size_t(std::min<uint64_t>(there->size(), left_));
            reader_.consume(count);
            left_ -= count;
            continue;
        }
        QuicReader head(reader_.buffered());
        const uint64_t type = head.number(), size = head.number();
        if (!head.has_failed()) {
            reader_.consume(reader_.buffered().size() - head.left().size());
            type_ = type;
            left_ = size;
            co_return true;
        }
        // Has to be noted before reading on: an end of the stream with nothing buffered falls
        // between frames and is a proper one, while an end inside a head is a cut frame.
        const bool is_between = reader_.buffered().empty();
        const auto more = co_await reader_.more();
        if (!more && is_between && more.error().kind == ErrorKind::UnexpectedEof) co_return false;
        if (!more) co_return cut_off(more.error());
    }
}

std::unexpected<Error> Http3Frames::refuse(uint64_t fault) {
    fault_ = fault;
    return fail(ErrorKind::InvalidData, fmt::format("the peer breaks HTTP/3: {:#x}", fault));
}

// Only an end of the stream inside a frame is a breach of the protocol. Other errors pass on
// without a fault, and hear_control then picks its own.
std::unexpected<Error> Http3Frames::cut_off(Error error) {
    if (error.kind == ErrorKind::UnexpectedEof) fault_ = kFrameError;
    return fail(std::move(error));
}

// Needs left() above 0. Returns what comes in, up to the end of the frame, and counts it off so
// that next() skips only the rest.
Task<Result<Buffer>> Http3Frames::read() {
    Buffer data = CO_TRY(co_await reader_.read(size_t(left_)));
    if (data.empty()) co_return cut_off(ErrorKind::UnexpectedEof);
    left_ -= data.size();
    co_return data;
}

Task<Result<std::vector<uint8_t>>> Http3Frames::read_whole(size_t limit) {
    // Checked before anything is buffered, so a length that the peer merely claims costs no
    // memory. No fault is set, which leaves the choice of one to the caller.
    if (left_ > limit) co_return fail(ErrorKind::InvalidData, "an HTTP/3 frame that is too long");
    const auto size = size_t(left_);
    const auto there = co_await reader_.need(size);
    if (!there) co_return cut_off(there.error());
    const Bytes content = there->first(size);
    // The content is a view into the reader's buffer, so it is copied before those bytes are
    // consumed.
    std::vector<uint8_t> whole(content.begin(), content.end());
    reader_.consume(size);
    left_ = 0;
    co_return whole;
}

// Frames of unknown types fall through to the next round, where next() skips their content. Once
// closing fields were seen, any further data or fields are refused.
Task<Result<bool>> Http3Stream::next_part() {
    while (CO_TRY(co_await frames_.next())) {
        const bool is_part = frames_.type() == kData || frames_.type() == kHeaders;
        if (!may_be_in_request(frames_.type()) || (is_part && is_behind_body_))
            co_return frames_.refuse(kFrameUnexpected);
        if (is_part) co_return true;
    }
    co_return false;
}

Task<Result<Headers>> Http3Stream::receive_fields() {
    if (!CO_TRY(co_await next_part())) co_return fail(ErrorKind::UnexpectedEof);
    if (frames_.type() != kHeaders) co_return frames_.refuse(kFrameUnexpected);
    auto fields = unpack_fields(CO_TRY(co_await frames_.read_whole(kLongestHead)));
    // Unreadable fields are a fault of the whole connection. A head that unpacks to too much comes
    // back as a plain error, with fault() still empty.
    if (!fields && fields.error().kind == ErrorKind::InvalidData)
        co_return frames_.refuse(kDecompressionFailed);
    co_return fields;
}

// An empty buffer tells the caller that the body is over, so empty data frames are passed over.
// For data of 0 and 5 bytes, then fields, then the end, the first call returns some of the 5; once
// those are read, a call meets the fields, marks the body as over, skips them and returns empty.
Task<Result<Buffer>> Http3Stream::read() {
    while (frames_.left() == 0 || frames_.type() != kData) {
        if (!CO_TRY(co_await next_part())) co_return Buffer();
        is_behind_body_ = frames_.type() == kHeaders;
    }
    co_return co_await frames_.read();
}

void Http3Stream::reset() {
    constexpr uint64_t kInternalError = 0x102;
    if (auto* stream = dynamic_cast<quic::QuicStream*>(below_.get())) stream->reset(kInternalError);
}

Task<Result<>> Http3Stream::write(Bytes data) {
    if (data.empty()) co_return Result<>{};
    co_return co_await below_->write_buffer(frame_of(kData, data));
}

// Puts the frame's head into the spare room before the content, which saves a copy; 1000 bytes
// need 1 + 2 = 3 bytes of it. The size is taken first, since prepending makes the buffer longer.
// Without enough room, write() copies everything into a new frame.
Task<Result<>> Http3Stream::write_buffer(Buffer buffer) {
    if (buffer.empty()) co_return Result<>{};
    std::vector<uint8_t> head;
    add_quic_number(kData, head);
    add_quic_number(buffer.size(), head);
    const auto room = buffer.prepend(head.size());
    if (room.empty()) co_return co_await write(buffer.data());
    std::ranges::copy(head, room.begin());
    co_return co_await below_->write_buffer(std::move(buffer));
}

Task<Result<>> send_settings(std::shared_ptr<quic::Connection> connection, Http3Settings own) {
    std::vector<uint8_t> settings;
    const auto add = [&](uint64_t name, uint64_t value) {
        // A value of 0 means "not said" and is left out. With only datagrams on, the stream begins
        // 00 04 02 33 01: its kind, the frame's type and length, then one pair. With nothing to
        // say, an empty settings frame still goes out, as the peer expects one first.
        if (value == 0) return;
        add_quic_number(name, settings);
        add_quic_number(value, settings);
    };
    add(kHeadLimit, own.longest_head);
    add(kExtendedConnect, own.extended_connect);
    add(kDatagrams, own.datagrams);
    std::vector<uint8_t> bytes;
    add_quic_number(kControlStream, bytes);
    add_quic_number(kSettings, bytes);
    add_quic_number(settings.size(), bytes);
    bytes.insert(bytes.end(), settings.begin(), settings.end());
    const auto stream = CO_TRY(co_await connection->open_one_way());
    // The stream must outlast this call, since its end is a fault to the peer, just as
    // hear_control treats it.
    stream->leave_open();
    co_return co_await stream->write(bytes);
}

// Holding `self` keeps the notices alive while this runs, even when the client is gone.
Task<> PeerNotices::hear(std::shared_ptr<PeerNotices> self,
                         std::unique_ptr<quic::QuicStream> stream) {
    stream->leave_open();  // a peer may end the connection over the loss of this one
    StreamReader reader(*stream);
    const auto kind = co_await read_quic_number(&reader);
    if (!kind) co_return;
    if (*kind > kDecoderStream) {
        while (const auto data = co_await reader.read(SIZE_MAX))
            if (data->empty()) break;
        co_return;
    }
    // Stands for push streams and for a second stream of a kind that may be there only once. The
    // insertion both checks for that and records the kind.
    uint64_t fault = kStreamCreation;
    if (*kind != kPushStream && self->kinds_.insert(*kind).second)
        fault = *kind == kControlStream ? co_await self->hear_control(&reader, stream.get())
                                        : co_await hear_table(&reader, *kind);
    // Several streams are heard side by side; the first fault is the one that is kept.
    if (!self->fault_) self->fault_ = fault;
}

Task<uint64_t> PeerNotices::hear_control(StreamReader* reader, quic::QuicStream* stream) {
    // Bytes behind the stream's kind may have been read along with it. They are handed on, or the
    // first frame would lose its beginning.
    Http3Frames frames(*stream, reader->take_rest());
    for (;;) {
        const auto is_there = co_await frames.next();
        // A frame that was cut off has set its own fault. A clean end has not, but this stream may
        // not end at all.
        if (!is_there || !*is_there) co_return frames.fault().value_or(kClosedCriticalStream);
        const bool is_settings = frames.type() == kSettings;
        if (!settings_ && !is_settings) co_return kMissingSettings;
        if (!may_be_on_control_stream(frames.type()) || (settings_ && is_settings))
            co_return kFrameUnexpected;
        if (frames.type() == kGoAway) is_leaving_ = true;
        if (!is_settings) continue;
        const auto said = co_await frames.read_whole(kLongestSettings);
        if (!said) co_return frames.fault().value_or(kExcessiveLoad);
        std::optional<uint64_t> fault;
        // Stored before the waiters are woken, as they look at it again. This happens even with a
        // fault, which is returned only afterwards.
        settings_ = read_settings(*said, &fault);
        told_.wake_all();
        if (fault) co_return *fault;
    }
}

// What the peer's tables hold and have taken, which is nothing.
Task<uint64_t> PeerNotices::hear_table(StreamReader* reader, uint64_t kind) {
    // Only one of the two is used, by the stream's kind. They live outside the loop because an
    // instruction may be split between two reads.
    const Decoder decoder;
    const Encoder encoder;
    for (;;) {
        const auto data = co_await reader->read(SIZE_MAX);
        if (!data || data->empty()) co_return kClosedCriticalStream;
        const uint8_t* bytes = data->data().data();
        const bool is_encoder = kind == kEncoderStream;
        // The roles cross: what the peer's encoder says is for a decoder here, and the reverse.
        const auto taken =
            is_encoder ? nghttp3_qpack_decoder_read_encoder(decoder.coder, bytes, data->size())
                       : nghttp3_qpack_encoder_read_decoder(encoder.coder, bytes, data->size());
        if (taken < 0) co_return is_encoder ? kEncoderStreamError : kDecoderStreamError;
    }
}

// Returns at once if the settings are there already. It has no end of its own if they never come,
// which is why server_settings() races it against the connection's end.
Task<Http3Settings> PeerNotices::wait_for_settings() {
    while (!settings_)
        co_await told_.wait();
    co_return *settings_;
}

Task<Result<std::shared_ptr<Http3Client>>> Http3Client::start(
    std::shared_ptr<quic::Connection> connection, Http3Settings own, TaskScope scope) {
    CO_TRY(co_await send_settings(connection, own));
    // The constructor is private, so std::make_shared cannot reach it. The child token lets the
    // client's destructor stop the hearing without cancelling the caller's scope.
    std::shared_ptr<Http3Client> client(
        new Http3Client(std::move(connection), scope.token().child()));
    const TaskScope hearing = scope.with_token(client->over_);
    hearing.spawn_until_cancelled(hear_server(client->connection_, client->server_, hearing));
    co_return client;
}

// Takes the connection and the notices rather than the client. Holding the client would keep it
// alive, and its destructor, which ends this task, would not run.
Task<> Http3Client::hear_server(std::shared_ptr<quic::Connection> connection,
                                std::shared_ptr<PeerNotices> server, TaskScope scope) {
    for (;;) {
        auto stream = co_await connection->accept();
        if (!stream) co_return;
        if ((*stream)->is_one_way())
            scope.spawn_until_cancelled(PeerNotices::hear(server, std::move(*stream)));
    }
}

Task<Result<Http3Settings>> Http3Client::server_settings() {
    const auto outcome = co_await race(server_->wait_for_settings(), connection_->closed());
    if (outcome.index() == 0) co_return std::get<0>(outcome);
    co_return fail(std::get<1>(outcome));
}

Task<Result<Http3Client::Request>> Http3Client::request(Headers head) {
    auto stream = CO_TRY(co_await connection_->open());
    // Read now, because the stream is moved away on the next line.
    const uint64_t id = stream->id();
    auto request = std::make_unique<Http3Stream>(std::move(stream));
    CO_TRY(co_await request->send_fields(std::move(head)));
    co_return Request{std::move(request), id};
}

// Writes the request's number before the content, in place if there is room. Otherwise the
// datagram is replaced by a copy with just enough room in front, so the second prepend fits.
void add_request(uint64_t request, Buffer& datagram) {
    std::vector<uint8_t> number;
    add_quic_number(request / kRequestStep, number);
    if (datagram.prepend(number.size()).empty()) {
        Buffer roomy = Buffer::copy_of(datagram.data(), number.size());
        datagram = std::move(roomy);
        (void)datagram.prepend(number.size());
    }
    std::ranges::copy(number, datagram.mutable_data().begin());
}

// The reverse of add_request: a leading 2 gives stream 8, and the datagram keeps only what
// follows. If no number can be read, it is left as it was.
std::optional<uint64_t> take_request(Buffer& datagram) {
    QuicReader reader(datagram.data());
    const uint64_t number = reader.number();
    if (reader.has_failed()) return {};
    datagram.consume(datagram.size() - reader.left().size());
    return number * kRequestStep;
}

}  // namespace torvale::http
