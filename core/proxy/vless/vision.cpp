#include "proxy/vless/vision.h"

#include <algorithm>

#include "base/big_endian.h"
#include "base/random.h"

namespace torvale {
namespace {

constexpr uint8_t kHandshake[] = {0x16, 3, 3}, kSealedData[] = {0x17, 3, 3};
constexpr uint8_t kClientHello = 1, kServerHello = 2;
constexpr size_t kRecordHead = 5;

// The extension by which a server chooses TLS 1.3.
constexpr uint8_t kTls13[] = {0, 0x2b, 0, 2, 3, 4};

constexpr ptrdiff_t kLongestContent = 8170;

bool begins_with(Bytes data, Bytes start) {
    return data.size() >= start.size() && std::ranges::equal(data.first(start.size()), start);
}

uint16_t number_at(Bytes data, size_t at) {
    return at + 2 <= data.size() ? big_endian<uint16_t>(data.subspan(at, 2)) : uint16_t{0};
}

// The next block's share of the payload. It ends before the last record where that is possible, so
// that the block behind it begins with one.
Bytes next_content(Bytes payload, const uint8_t* last_record) {
    constexpr ptrdiff_t kShortestCut = 21, kUsual = 4096;
    if (payload.size() <= size_t(kLongestContent)) return payload;
    const auto cut = last_record - payload.data();
    const bool is_good = cut >= kShortestCut && cut <= kLongestContent + 1;
    return payload.first(is_good ? size_t(cut) : kUsual);
}

}  // namespace

void VisionFilter::observe(Bytes data) {
    if (buffers_left_ <= 0) return;
    --buffers_left_;
    if (data.size() > kRecordHead && begins_with(data, Bytes(kHandshake).first(2))) {
        const bool is_server = data[kRecordHead] == kServerHello && begins_with(data, kHandshake);
        is_tls_ |= is_server || data[kRecordHead] == kClientHello;
        if (is_server) {
            has_server_hello_ = true;
            hello_left_ = kRecordHead + number_at(data, 3);
            // Behind the random number and the session.
            constexpr size_t kSession = 43;
            if (data.size() > kSession) suite_ = number_at(data, kSession + 1 + data[kSession]);
        }
    }
    if (hello_left_ > 0) observe_server_hello(data.first(std::min(data.size(), hello_left_)));
}

void VisionFilter::observe_server_hello(Bytes data) {
    hello_left_ -= data.size();
    if (!std::ranges::search(data, kTls13).empty()) {
        may_go_direct_ = suite_ >= 0x1301 && suite_ <= 0x1304;
        buffers_left_ = 0;
    } else if (hello_left_ == 0) {
        buffers_left_ = 0;
    }
}

VisionCommand VisionFilter::command_for(Bytes content) const {
    if (is_tls_ && content.size() > 6 && begins_with(content, kSealedData))
        return may_go_direct_ ? VisionCommand::Direct : VisionCommand::End;
    return has_server_hello_ || buffers_left_ >= 2 ? VisionCommand::Continue : VisionCommand::End;
}

VisionCommand VisionBlocks::add(Bytes& payload, VisionFilter& filter, std::vector<uint8_t>& wire) {
    filter.observe(payload);
    if (payload.empty()) add_block(VisionCommand::Continue, {}, true, wire);
    const auto record = std::ranges::find_end(payload, kSealedData);
    const uint8_t* last_record = record.empty() ? payload.data() : record.data();
    while (!payload.empty()) {
        const Bytes content = next_content(payload, last_record);
        const VisionCommand command = filter.command_for(content);
        add_block(command, content, filter.is_tls(), wire);
        payload = payload.subspan(content.size());
        if (command != VisionCommand::Continue) return command;
    }
    return VisionCommand::Continue;
}

void VisionBlocks::add_block(VisionCommand command, Bytes content, bool is_long,
                             std::vector<uint8_t>& wire) {
    constexpr size_t kNoPaddingFrom = 900;
    size_t padding = 0;
    if (content.size() < kNoPaddingFrom)
        padding = is_long ? kNoPaddingFrom - content.size() + random_below(500) : random_below(256);
    if (user_) wire.insert(wire.end(), user_->bytes.begin(), user_->bytes.end());
    user_.reset();
    wire.push_back(uint8_t(command));
    for (const size_t size : {content.size(), padding}) {
        wire.push_back(uint8_t(size >> 8));
        wire.push_back(uint8_t(size));
    }
    wire.insert(wire.end(), content.begin(), content.end());
    wire.resize(wire.size() + padding);
}

Result<std::optional<VisionHead>> VisionHead::read(Bytes bytes, const Uuid* user) {
    VisionHead head{.length = 5};
    if (user) {
        if (bytes.size() < user->bytes.size()) return std::nullopt;
        if (!begins_with(bytes, user->bytes))
            return fail(ErrorKind::InvalidData, "XTLS Vision server responded unknown UUID");
        bytes = bytes.subspan(user->bytes.size());
        head.length += user->bytes.size();
    }
    if (bytes.size() < 5) return std::nullopt;
    if (bytes[0] > uint8_t(VisionCommand::Direct))
        return fail(ErrorKind::InvalidData,
                    "XTLS Vision read unknown command: " + std::to_string(bytes[0]));
    head.command = VisionCommand(bytes[0]);
    head.content = number_at(bytes, 1);
    head.padding = number_at(bytes, 3);
    return head;
}

}  // namespace torvale
