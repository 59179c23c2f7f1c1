#pragma once

#include <linux/netlink.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <utility>
#include <vector>

#include "base/bytes.h"

namespace torvale {

// What follows the fixed part of a netlink message, put together piece by piece.
class NetlinkAttributes {
  public:
    NetlinkAttributes& put(uint16_t type, Bytes value) {
        const nlattr head{uint16_t(NLA_HDRLEN + value.size()), type};
        const size_t at = bytes_.size();
        bytes_.resize(at + NLA_ALIGN(head.nla_len));
        std::memcpy(&bytes_[at], &head, sizeof head);
        std::memcpy(&bytes_[at] + NLA_HDRLEN, value.data(), value.size());
        return *this;
    }
    NetlinkAttributes& put(uint16_t type, const NetlinkAttributes& inner) {
        return put(type | NLA_F_NESTED, inner.bytes());
    }
    NetlinkAttributes& put_text(uint16_t type, std::string_view text) {
        std::vector<uint8_t> value(text.begin(), text.end());
        value.push_back(0);
        return put(type, value);
    }
    template <class T>
    NetlinkAttributes& put_value(uint16_t type, const T& value) {
        return put(type, Bytes(reinterpret_cast<const uint8_t*>(&value), sizeof value));
    }

    Bytes bytes() const { return bytes_; }

    // The whole message behind its netlink header.
    template <class Head>
    std::vector<uint8_t> behind(const Head& head) const {
        std::vector<uint8_t> message(NLMSG_ALIGN(sizeof head));
        std::memcpy(message.data(), &head, sizeof head);
        message.insert(message.end(), bytes_.begin(), bytes_.end());
        return message;
    }

  private:
    std::vector<uint8_t> bytes_;
};

// Calls `each` with the type and the value of every attribute.
template <class Each>
void read_attributes(Bytes attributes, Each each) {
    while (attributes.size() >= NLA_HDRLEN) {
        nlattr head;
        std::memcpy(&head, attributes.data(), sizeof head);
        if (head.nla_len < NLA_HDRLEN || head.nla_len > attributes.size()) return;
        each(uint16_t(head.nla_type & NLA_TYPE_MASK),
             attributes.first(head.nla_len).subspan(NLA_HDRLEN));
        attributes =
            attributes.subspan(std::min(attributes.size(), size_t(NLA_ALIGN(head.nla_len))));
    }
}

// Bytes that are missing count as zeros.
template <class T>
T value_of(Bytes attribute) {
    T value{};
    std::memcpy(&value, attribute.data(), std::min(sizeof value, attribute.size()));
    return value;
}

// The fixed part of a message, and the attributes behind it.
template <class Head>
std::pair<Head, Bytes> read_message(const nlmsghdr& message) {
    const Bytes body(static_cast<const uint8_t*>(NLMSG_DATA(&message)),
                     message.nlmsg_len - NLMSG_HDRLEN);
    return {value_of<Head>(body),
            body.subspan(std::min(body.size(), size_t(NLMSG_ALIGN(sizeof(Head)))))};
}

}  // namespace torvale
