#pragma once

#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "base/address.h"
#include "crypto/stream_cipher.h"
#include "net/buffer.h"
#include "net/stream.h"

namespace torvale::shadowsocks {

// Of the methods from before there was AEAD. Nothing shows whether a client knows the key, or
// whether somebody on the way has changed the text.
struct OldKey {
    const StreamCipher::Method* method;  // null: nothing is encrypted
    std::vector<uint8_t> bytes;

    size_t nonce_size() const { return method ? method->nonce_size : 0; }
};

// Null: it is no such method.
std::shared_ptr<const OldKey> read_old_key(std::string_view method, std::string_view password);

std::vector<uint8_t> draw_nonce(const OldKey& key);

// The nonce is for what this end says.
std::unique_ptr<Stream> encrypt(std::unique_ptr<Stream> stream, std::shared_ptr<const OldKey> key,
                                std::vector<uint8_t> nonce);
inline std::unique_ptr<Stream> encrypt(std::unique_ptr<Stream> stream,
                                       std::shared_ptr<const OldKey> key) {
    std::vector<uint8_t> nonce = draw_nonce(*key);
    return encrypt(std::move(stream), std::move(key), std::move(nonce));
}

// A whole datagram, with a nonce of its own in front.
void encrypt_packet(const OldKey& key, Buffer& data);
Result<> decrypt_packet(const OldKey& key, Buffer& data);

// As those of the first edition.
Result<> seal_packet(const OldKey& key, const Address& peer, Buffer& data);
Result<Address> open_packet(const OldKey& key, Buffer& data);

}  // namespace torvale::shadowsocks
