#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "ipc/params.h"

// What both ends of the link know of a method. Each method is a type that stands beside its
// records:
//
//     struct ProxySelect : RequestMethod<"proxy.select", ProxySelectParams, ProxySelectResult> {};
//
// The core answers it, a client calls it, and neither compiles with other params or another result.
// Methods are listed in ipc/method_list.h.
namespace torvale::ipc {

enum class MethodKind : uint8_t {
    Request,  // answered once
    Stream,   // answered with a subscription, then with items until that ends
    Hello,    // the first call of every connection
};

enum class Lane : uint8_t {
    Inline,      // begins before the next message is read
    Serialized,  // one after the other, in the order of their arrival
    Concurrent,
};

enum class Gate : uint8_t { None, Mitm, Debug };

// What happens to the items of a subscription whose reader is slow.
enum class StreamClass : uint8_t {
    Latest,      // only the newest is kept
    DropOldest,  // the reader is told how many were lost
    Resync,      // all are dropped, and the reader begins anew
};

// A method as those see it who handle all alike.
struct Method {
    std::string_view name;
    MethodKind kind;
    Lane lane;
    Gate gate = Gate::None;
    std::optional<StreamClass> stream_class = {};
};

template <size_t Size>
struct MethodName {
    consteval MethodName(const char (&name)[Size]) { std::copy_n(name, Size, text); }

    char text[Size];
};

// `Nothing` and `void` stand for no params and no result.
template <MethodName kName, class P = Nothing, class R = void, Lane kLane = Lane::Concurrent,
          Gate kGate = Gate::None>
struct RequestMethod {
    using Params = P;
    using Result = R;

    static constexpr Method kMethod{kName.text, MethodKind::Request, kLane, kGate};
};

template <MethodName kName, class P = Nothing, class R = void>
using SerializedMethod = RequestMethod<kName, P, R, Lane::Serialized>;

template <MethodName kName, class P = Nothing, class R = void>
using MitmMethod = RequestMethod<kName, P, R, Lane::Concurrent, Gate::Mitm>;

// Its params have a member `credit`, or are a `StreamCredit` and nothing else. The snapshot comes
// with the answer, before all items; `void`: there is none.
template <MethodName kName, StreamClass kClass, class P, class I, class S = void>
struct StreamMethod {
    using Params = P;
    using Item = I;
    using Snapshot = S;

    static constexpr StreamClass kStreamClass = kClass;
    static constexpr Method kMethod{kName.text, MethodKind::Stream, Lane::Inline, Gate::None,
                                    kClass};
};

// The only way for items and snapshots into JSON, so that a stream gives those of its method.
template <class Method>
std::string write_item(const typename Method::Item& item) {
    return json::write(item);
}
template <class Method>
std::string write_snapshot(const typename Method::Snapshot& snapshot) {
    return json::write(snapshot);
}

}  // namespace torvale::ipc
