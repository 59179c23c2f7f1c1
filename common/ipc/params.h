#pragma once

#include <cstdint>
#include <optional>

#include "json/json.h"

namespace torvale::ipc {

// For methods without params or without a result.
struct Nothing {
    void describe(json::Record&) {}
};

// Stands among the params of every stream method, as `credit` where it isn't all of them.
struct StreamCredit {
    std::optional<uint32_t> credit;        // events that may be sent at once
    std::optional<uint32_t> max_batch_ms;  // how long items gather
    std::optional<uint32_t> max_batch_bytes;

    void describe(json::Record& record) {
        record("credit", credit);
        record("maxBatchMs", max_batch_ms);
        record("maxBatchBytes", max_batch_bytes);
    }
};

inline StreamCredit& credit_of(StreamCredit& params) {
    return params;
}
StreamCredit& credit_of(auto& params) {
    return params.credit;
}

}  // namespace torvale::ipc
