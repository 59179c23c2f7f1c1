#include "base/error.h"

#include <cerrno>
#include <cstring>

namespace torvale {
namespace {

struct Message : ErrorCause {
    std::string message;

    explicit Message(std::string text) : message(std::move(text)) {}
    std::string text() const override { return message; }
};

struct Doing : ErrorCause {
    std::string what;
    Error behind;

    Doing(std::string doing, Error error) : what(std::move(doing)), behind(std::move(error)) {}
    std::string text() const override { return what + ": " + behind.text(); }
    const Error* source() const override { return &behind; }
};

ErrorKind kind_of_errno(int code) {
    switch (code) {
        case ETIMEDOUT:
            return ErrorKind::TimedOut;
        case ECANCELED:
            return ErrorKind::Cancelled;
        case ECONNREFUSED:
            return ErrorKind::ConnectionRefused;
        case ECONNRESET:
        case ECONNABORTED:
            return ErrorKind::ConnectionReset;
        case EPIPE:
            return ErrorKind::BrokenPipe;
        case ENOTCONN:
            return ErrorKind::NotConnected;
        case EADDRINUSE:
            return ErrorKind::AddressInUse;
        case EADDRNOTAVAIL:
            return ErrorKind::AddressNotAvailable;
        case ENETUNREACH:
        case EHOSTUNREACH:
        case ENETDOWN:
            return ErrorKind::Unreachable;
        case EINVAL:
            return ErrorKind::InvalidInput;
        case EOPNOTSUPP:
        case ENOSYS:
        case EAFNOSUPPORT:
        case EPROTONOSUPPORT:
            return ErrorKind::Unsupported;
        case ENOENT:
            return ErrorKind::NotFound;
        case EEXIST:
            return ErrorKind::AlreadyExists;
        case EACCES:
        case EPERM:
            return ErrorKind::PermissionDenied;
        case EMFILE:
        case ENFILE:
        case ENOBUFS:
        case ENOMEM:
            return ErrorKind::OutOfResources;
        default:
            return ErrorKind::Other;
    }
}

const char* text_of_kind(ErrorKind kind) {
    switch (kind) {
        case ErrorKind::Other:
            return "failed";
        case ErrorKind::TimedOut:
            return "timed out";
        case ErrorKind::Cancelled:
            return "cancelled";
        case ErrorKind::ConnectionRefused:
            return "connection refused";
        case ErrorKind::ConnectionReset:
            return "connection reset";
        case ErrorKind::BrokenPipe:
            return "broken pipe";
        case ErrorKind::NotConnected:
            return "not connected";
        case ErrorKind::AddressInUse:
            return "address in use";
        case ErrorKind::AddressNotAvailable:
            return "address not available";
        case ErrorKind::Unreachable:
            return "unreachable";
        case ErrorKind::UnexpectedEof:
            return "early eof";
        case ErrorKind::InvalidData:
            return "invalid data";
        case ErrorKind::InvalidInput:
            return "invalid input";
        case ErrorKind::Unsupported:
            return "unsupported";
        case ErrorKind::NotFound:
            return "not found";
        case ErrorKind::AlreadyExists:
            return "already exists";
        case ErrorKind::PermissionDenied:
            return "permission denied";
        case ErrorKind::OutOfResources:
            return "out of resources";
    }
    return "failed";
}

}  // namespace

Error::Error(ErrorKind k, std::string message)
    : kind(k), cause(std::make_shared<Message>(std::move(message))) {}

Error Error::from_errno(int code) {
    Error error(kind_of_errno(code));
    error.os_code = code;
    return error;
}

Error Error::while_doing(std::string what) const {
    Error outer(kind, std::make_shared<Doing>(std::move(what), *this));
    outer.os_code = os_code;
    return outer;
}

std::string Error::text() const {
    if (cause) return cause->text();
    if (os_code) return strerrordesc_np(os_code);
    return text_of_kind(kind);
}

}  // namespace torvale
