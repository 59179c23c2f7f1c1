#pragma once

#include <cstdint>
#include <string_view>

#include "base/byte_writer.h"
#include "base/bytes.h"

namespace torvale::ssh {

enum class Message : uint8_t {
    Disconnect = 1,
    Ignore = 2,
    Unimplemented = 3,
    Debug = 4,
    ServiceRequest = 5,
    ServiceAccepted = 6,
    Extensions = 7,
    KeyExchangeBegin = 20,
    NewKeys = 21,
    KeyAgreement = 30,
    KeyAgreementReply = 31,
    LoginRequest = 50,
    LoginRefused = 51,
    LoginAccepted = 52,
    LoginBanner = 53,
    GlobalRequest = 80,
    GlobalRequestDone = 81,
    GlobalRequestRefused = 82,
    ChannelOpen = 90,
    ChannelOpened = 91,
    ChannelRefused = 92,
    ChannelWindow = 93,
    ChannelData = 94,
    ChannelExtendedData = 95,
    ChannelEnd = 96,
    ChannelClose = 97,
    ChannelRequest = 98,
    ChannelRequestRefused = 100,
};

// What this end says. Texts and bytes begin with their length.
class Writer : public ByteWriter {
  public:
    Writer() = default;
    explicit Writer(Message kind) { byte(uint8_t(kind)); }

    Writer& byte(uint8_t value) {
        number(1, value);
        return *this;
    }
    Writer& count(uint32_t value) {
        number(4, value);
        return *this;
    }
    Writer& text(std::string_view value) { return text(as_bytes(value)); }
    Writer& text(Bytes value) {
        block(4, value);
        return *this;
    }

    // A number of any size, never a negative one.
    Writer& integer(Bytes value) {
        while (!value.empty() && value[0] == 0)
            value = value.subspan(1);
        block(4, [&] {
            if (!value.empty() && value[0] >= 0x80) byte(0);
            bytes(value);
        });
        return *this;
    }
};

}  // namespace torvale::ssh
