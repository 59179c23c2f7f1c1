#include "transport/tls_disguise.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/big_endian.h"
#include "base/random.h"

namespace torvale {
namespace {

constexpr size_t kLargestRecord = 16 * 1024;

constexpr uint8_t kCiphers[] = {
    0xc0, 0x2c, 0xc0, 0x30, 0x00, 0x9f, 0xcc, 0xa9, 0xcc, 0xa8, 0xcc, 0xaa, 0xc0, 0x2b,
    0xc0, 0x2f, 0x00, 0x9e, 0xc0, 0x24, 0xc0, 0x28, 0x00, 0x6b, 0xc0, 0x23, 0xc0, 0x27,
    0x00, 0x67, 0xc0, 0x0a, 0xc0, 0x14, 0x00, 0x39, 0xc0, 0x09, 0xc0, 0x13, 0x00, 0x33,
    0x00, 0x9d, 0x00, 0x9c, 0x00, 0x3d, 0x00, 0x3c, 0x00, 0x35, 0x00, 0x2f, 0x00, 0xff};

// Point formats, groups, signature algorithms, encrypt-then-mac and extended master secret.
constexpr uint8_t kLastExtensions[] = {
    0x00, 0x0b, 0x00, 0x04, 0x03, 0x01, 0x00, 0x02, 0x00, 0x0a, 0x00, 0x0a, 0x00, 0x08,
    0x00, 0x1d, 0x00, 0x17, 0x00, 0x19, 0x00, 0x18, 0x00, 0x0d, 0x00, 0x20, 0x00, 0x1e,
    0x06, 0x01, 0x06, 0x02, 0x06, 0x03, 0x05, 0x01, 0x05, 0x02, 0x05, 0x03, 0x04, 0x01,
    0x04, 0x02, 0x04, 0x03, 0x03, 0x01, 0x03, 0x02, 0x03, 0x03, 0x02, 0x01, 0x02, 0x02,
    0x02, 0x03, 0x00, 0x16, 0x00, 0x00, 0x00, 0x17, 0x00, 0x00};

class Writer {
  public:
    Writer& add(std::initializer_list<uint8_t> bytes) { return add(Bytes(bytes)); }
    Writer& add(Bytes bytes) {
        out_.insert(out_.end(), bytes.begin(), bytes.end());
        return *this;
    }
    Writer& add16(size_t number) { return add({uint8_t(number >> 8), uint8_t(number)}); }
    Writer& add_random(size_t count) {
        out_.resize(out_.size() + count);
        fill_random(std::span(out_).last(count));
        return *this;
    }
    Writer& add_time() {
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        uint8_t seconds[4];
        write_big_endian(uint32_t(std::chrono::duration_cast<std::chrono::seconds>(now).count()),
                         seconds);
        return add(seconds);
    }
    std::vector<uint8_t> take() { return std::move(out_); }

  private:
    std::vector<uint8_t> out_;
};

std::vector<uint8_t> client_hello(std::string_view host, Bytes ticket) {
    const size_t size = host.size() + ticket.size();
    Writer hello;
    hello.add({0x16, 0x03, 0x01}).add16(212 + size);
    hello.add({0x01, 0x00}).add16(208 + size).add({0x03, 0x03});
    hello.add_time().add_random(28).add({32}).add_random(32);
    hello.add16(sizeof kCiphers).add(kCiphers).add({0x01, 0x00});
    hello.add16(79 + size).add({0x00, 0x23}).add16(ticket.size()).add(ticket);
    hello.add({0x00, 0x00}).add16(host.size() + 5).add16(host.size() + 3);
    hello.add({0x00}).add16(host.size()).add(as_bytes(host)).add(kLastExtensions);
    return hello.take();
}

// Up to the first bytes, which stand in a record of their own.
std::vector<uint8_t> server_hello(Bytes data) {
    Writer hello;
    hello.add({0x16, 0x03, 0x01, 0x00, 0x5b, 0x02, 0x00, 0x00, 0x57, 0x03, 0x03});
    hello.add_time().add_random(28).add({32}).add_random(32);
    hello.add({0xcc, 0xa8, 0x00, 0x00, 0x00, 0xff, 0x01, 0x00, 0x01, 0x00, 0x00, 0x17, 0x00, 0x00});
    hello.add({0x00, 0x0b, 0x00, 0x02, 0x01, 0x00, 0x14, 0x03, 0x03, 0x00, 0x01, 0x01});
    hello.add({0x17, 0x03, 0x03}).add16(data.size()).add(data);
    return hello.take();
}

}  // namespace

std::unique_ptr<Stream> TlsDisguise::client(std::unique_ptr<Stream> below, std::string host) {
    constexpr size_t kBeforeLength = 105;
    return std::unique_ptr<Stream>(new TlsDisguise(
        std::move(below), [host](Bytes data) { return client_hello(host, data); }, kBeforeLength,
        false));
}

std::unique_ptr<Stream> TlsDisguise::server(std::unique_ptr<Stream> below) {
    constexpr size_t kBeforeTicket = 140;
    return std::unique_ptr<Stream>(
        new TlsDisguise(std::move(below), server_hello, kBeforeTicket, true));
}

// Nothing is consumed before the whole header is there, so that a dropped read loses nothing.
Task<Result<bool>> TlsDisguise::next_piece() {
    constexpr size_t kBeforeName = 7;
    if (next_ == Next::HelloEnd) {
        const Bytes name = CO_TRY(co_await reader_.need(kBeforeName + 2));
        const size_t size = big_endian<uint16_t>(name.subspan(kBeforeName, 2));
        const size_t rest = kBeforeName + 2 + size + sizeof kLastExtensions;
        CO_TRY(co_await reader_.need(rest));
        reader_.consume(rest);
        next_ = Next::Record;
    }
    const size_t skipped = next_ == Next::Hello ? peers_hello_ : kRecordHeader - 2;
    const auto header = co_await reader_.need(skipped + 2);
    if (!header && header.error().kind == ErrorKind::UnexpectedEof && reader_.buffered().empty())
        co_return false;
    left_ = big_endian<uint16_t>(CO_TRY(header).subspan(skipped, 2));
    reader_.consume(skipped + 2);
    next_ = next_ == Next::Hello && peer_is_client_ ? Next::HelloEnd : Next::Record;
    co_return true;
}

Task<Result<Buffer>> TlsDisguise::read() {
    while (left_ == 0)
        if (!CO_TRY(co_await next_piece())) co_return Buffer();
    Buffer data = CO_TRY(co_await reader_.read(left_));
    if (data.empty()) co_return fail(ErrorKind::UnexpectedEof);
    left_ -= data.size();
    co_return data;
}

Task<Result<>> TlsDisguise::write_first(Bytes data) {
    const std::vector<uint8_t> hello = std::exchange(write_hello_, nullptr)(data);
    co_return co_await below_->write(hello);
}

Task<Result<>> TlsDisguise::write(Bytes data) {
    if (write_hello_) {
        const Bytes first = data.first(std::min(data.size(), kLargestRecord));
        CO_TRY(co_await write_first(first));
        data = data.subspan(first.size());
    }
    while (!data.empty()) {
        const Bytes record = data.first(std::min(data.size(), kLargestRecord));
        CO_TRY(co_await write_buffer(Buffer::copy_of(record, kRecordHeader)));
        data = data.subspan(record.size());
    }
    co_return Result<>{};
}

Task<Result<>> TlsDisguise::write_buffer(Buffer buffer) {
    if (write_hello_ || buffer.size() > kLargestRecord) co_return co_await write(buffer.data());
    if (buffer.empty()) co_return Result<>{};
    const size_t size = buffer.size();
    auto header = buffer.prepend(kRecordHeader);
    if (header.empty()) co_return co_await write(buffer.data());
    std::ranges::copy(std::initializer_list<uint8_t>{0x17, 0x03, 0x03}, header.begin());
    write_big_endian(size, header.subspan(3));
    co_return co_await below_->write_buffer(std::move(buffer));
}

Task<Result<>> TlsDisguise::shutdown() {
    if (write_hello_) CO_TRY(co_await write_first(Bytes()));
    co_return co_await below_->shutdown();
}

}  // namespace torvale
