#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <string>
#include <utility>

namespace torvale {

enum class ErrorKind : uint8_t {
    Other,
    TimedOut,
    Cancelled,
    ConnectionRefused,
    ConnectionReset,
    BrokenPipe,
    NotConnected,
    AddressInUse,
    AddressNotAvailable,
    Unreachable,
    UnexpectedEof,
    InvalidData,   // a peer or a file broke its format
    InvalidInput,  // the caller asked for something that can't be
    Unsupported,
    NotFound,
    AlreadyExists,
    PermissionDenied,
    OutOfResources,  // descriptors, memory, buffers
};

struct Error;

// What an error is about, as a type that a caller can recognise. Layers pass it on untouched.
struct ErrorCause {
    virtual ~ErrorCause() = default;
    virtual std::string text() const = 0;
    virtual const Error* source() const { return nullptr; }  // the error behind this one
};

// Why an operation failed: a kind to branch on, the system's code if it has one, and a cause.
// Copying is cheap.
struct Error {
    ErrorKind kind = ErrorKind::Other;
    int os_code = 0;
    std::shared_ptr<const ErrorCause> cause = {};

    Error(ErrorKind k) : kind(k) {}
    Error(ErrorKind k, std::shared_ptr<const ErrorCause> c) : kind(k), cause(std::move(c)) {}
    Error(ErrorKind k, std::string message);

    static Error from_errno(int code);

    // The same error, its text led by what was being done: "open a.yaml: no such file".
    Error while_doing(std::string what) const;

    // The first cause of this type, looking through every error behind this one.
    template <class Cause>
    const Cause* find() const {
        for (const Error* e = this; e && e->cause; e = e->cause->source())
            if (auto* found = dynamic_cast<const Cause*>(e->cause.get())) return found;
        return nullptr;
    }

    std::string text() const;
};

template <class T = void>
using Result = std::expected<T, Error>;

inline std::unexpected<Error> fail(Error error) {
    return std::unexpected(std::move(error));
}

inline std::unexpected<Error> fail(ErrorKind kind, std::string message) {
    return std::unexpected(Error(kind, std::move(message)));
}

inline std::unexpected<Error> fail_errno(int code) {
    return std::unexpected(Error::from_errno(code));
}

// The value of a Result, or the way out of the function with its error. CO_TRY does the same in a
// coroutine: `Buffer b = CO_TRY(co_await stream.read());`
#define TRY(expression)                                         \
    ({                                                          \
        auto result_ = (expression);                            \
        if (!result_) [[unlikely]]                              \
            return ::torvale::fail(std::move(result_).error()); \
        std::move(result_).value();                             \
    })
#define CO_TRY(expression)                                         \
    ({                                                             \
        auto result_ = (expression);                               \
        if (!result_) [[unlikely]]                                 \
            co_return ::torvale::fail(std::move(result_).error()); \
        std::move(result_).value();                                \
    })

}  // namespace torvale
