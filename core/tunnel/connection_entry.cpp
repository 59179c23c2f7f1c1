#include "tunnel/connection_entry.h"

#include <utility>

#include "base/clock.h"
#include "dial/refusal.h"

namespace torvale {
namespace {

std::atomic<uint64_t> last_given = 0;

FailureKind kind_of(DialRefusal::Reason reason) {
    switch (reason) {
        case DialRefusal::Reason::Loopback:
        case DialRefusal::Reason::TargetRefused:
            return FailureKind::Refused;
        case DialRefusal::Reason::IpNotFound:
            return FailureKind::Dns;
        case DialRefusal::Reason::Ipv6Disabled:
            return FailureKind::Unreachable;
        default:
            return FailureKind::Other;
    }
}

FailureKind kind_of(ErrorKind kind) {
    switch (kind) {
        case ErrorKind::TimedOut:
            return FailureKind::Timeout;
        case ErrorKind::ConnectionRefused:
            return FailureKind::Refused;
        case ErrorKind::Unreachable:
        case ErrorKind::AddressNotAvailable:
            return FailureKind::Unreachable;
        case ErrorKind::PermissionDenied:
        case ErrorKind::ConnectionReset:
        case ErrorKind::NotConnected:
        case ErrorKind::BrokenPipe:
        case ErrorKind::InvalidData:
        case ErrorKind::UnexpectedEof:
            return FailureKind::Handshake;
        default:
            return FailureKind::Other;
    }
}

}  // namespace

ConnectionFailure describe_failure(const Error& error) {
    const auto* refusal = error.find<DialRefusal>();
    return {refusal ? kind_of(refusal->reason) : kind_of(error.kind), error.text()};
}

ConnectionEntry::ConnectionEntry(InboundRequest request)
    : number(++last_given), metadata(std::move(request)) {}

uint64_t ConnectionEntry::last_number() {
    return last_given;
}

void ConnectionEntry::add_upload(uint64_t bytes) {
    upload_.fetch_add(bytes, std::memory_order_relaxed);
    meter_->add_upload(bytes, is_direct_);
}

void ConnectionEntry::add_download(uint64_t bytes) {
    download_.fetch_add(bytes, std::memory_order_relaxed);
    meter_->add_download(bytes, is_direct_);
}

void ConnectionEntry::finish(ConnectionEnd::Reason reason, std::string message) {
    if (!end) end = {reason, Clock::wall(), std::move(message)};
}

void ConnectionEntry::finish(const Error& error) {
    using Reason = ConnectionEnd::Reason;
    switch (error.kind) {
        case ErrorKind::TimedOut:
            return finish(Reason::Timeout, error.text());
        case ErrorKind::ConnectionReset:
        case ErrorKind::BrokenPipe:
            return finish(Reason::Reset, error.text());
        default:
            return finish(Reason::Error, error.text());
    }
}

}  // namespace torvale
