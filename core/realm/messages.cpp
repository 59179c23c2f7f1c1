#include "realm/messages.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>

#include "base/hex.h"
#include "base/host_port.h"
#include "base/percent.h"
#include "base/random.h"
#include "json/value.h"

namespace torvale::realm {
namespace {

Result<> read_bytes(const json::Value& peer, std::string_view name, std::span<uint8_t> out) {
    const std::string* text = peer.find<std::string>(name);
    const auto bytes = from_hex(text ? *text : "");
    if (!bytes) return fail(bytes.error().while_doing(fmt::format("decode {}", name)));
    if (bytes->size() != out.size())
        return fail(ErrorKind::InvalidData,
                    fmt::format("invalid {} length: {}", name, bytes->size()));
    std::ranges::copy(*bytes, out.begin());
    return {};
}

Result<PunchSecret> read_secret(const json::Value& peer) {
    PunchSecret secret;
    TRY(read_bytes(peer, "nonce", secret.nonce));
    TRY(read_bytes(peer, "obfs", secret.key));
    return secret;
}

}  // namespace

void keep_few(std::vector<SocketAddress>& addresses) {
    addresses.resize(std::min(addresses.size(), kMostAddresses));
}

PunchSecret PunchSecret::draw() {
    PunchSecret secret;
    fill_random(secret.key);
    fill_random(secret.nonce);
    return secret;
}

Result<Peer> read_peer(std::string_view json, BadAddresses bad) {
    const auto value = json::read<json::Value>(json);
    if (!value) return fail(value.error().while_doing("decode response"));
    Peer peer;
    const auto* addresses = value->find<json::Value::Array>("addresses");
    for (const json::Value& item : addresses ? *addresses : json::Value::Array()) {
        const auto* text = item.as<std::string>();
        if (const auto address = text ? parse_socket_address(*text) : std::nullopt)
            peer.addresses.push_back(*address);
        else if (bad == BadAddresses::Refuse)
            return fail(ErrorKind::InvalidData,
                        "decode response: invalid address " + json::write(item));
    }
    keep_few(peer.addresses);
    auto secret = read_secret(*value);
    if (!secret) return fail(secret.error().while_doing("decode connect response metadata"));
    peer.secret = *secret;
    peer.nonce = *value->find<std::string>("nonce");
    return peer;
}

Meeting meeting_of(std::span<const SocketAddress> own, const PunchSecret& secret) {
    return {texts_of(own), to_hex(secret.nonce), to_hex(secret.key)};
}

std::vector<std::string> texts_of(std::span<const SocketAddress> addresses) {
    std::vector<std::string> texts;
    for (const SocketAddress& address : addresses)
        texts.push_back(address.text());
    return texts;
}

std::string encode_segment(std::string_view text) {
    return percent_encode(text, "$&+:=@");
}

std::unexpected<Error> refuse(const Reason& reason) {
    return fail(Error(ErrorKind::InvalidInput, std::make_shared<Refusal>(reason)));
}

std::unexpected<Error> refuse_request(std::string_view message) {
    return refuse({400, "bad_request", message});
}

}  // namespace torvale::realm
