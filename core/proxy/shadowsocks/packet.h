#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <vector>

#include "base/address.h"
#include "crypto/aes.h"
#include "crypto/replay_window.h"
#include "net/buffer.h"
#include "proxy/shadowsocks/opening.h"

// How each datagram travels in one of its own, sealed with its address. All of this works in place.
namespace torvale::shadowsocks {

// Some write IP addresses as names.
Address without_literal(Address address);

// Also where the storage has no room left for it.
std::span<uint8_t> prepend(Buffer& data, size_t size);

Result<> add_address(const Address& peer, Buffer& data);
Result<Address> take_address(Buffer& data);

// In the first edition, each stands alone.
Result<> seal_packet(const AeadKey& key, const Address& peer, Buffer& data);
Result<Address> open_packet(const AeadKey& key, Buffer& data);

// In the second one, each has a number within its sender's session.
struct PacketName {
    uint64_t session;
    uint64_t number;
};

// Of one session's numbers. One may be so far behind the newest.
using PacketWindow = ReplayWindow<8128 + 1>;

// What datagrams of the second edition are sealed with under one key. AES seals the name in a block
// of its own and the rest under a key of the session; ChaCha seals all of it at once.
class PacketKey {
  public:
    explicit PacketKey(std::shared_ptr<const AeadKey> key);

    const AeadKey& key() const { return *key_; }
    const KeyHash& hash() const { return hash_; }

    // Absent: there are no keys of sessions.
    std::optional<Aead> begin(uint64_t session) const;

    // `session` is what `begin` gave. The name stands before the data, which may have identities.
    void seal(const std::optional<Aead>& session, const PacketKey& name_key, Bytes identities,
              PacketName name, Buffer& data) const;

    // The data begins with the bare name after this.
    Result<PacketName> open_name(Buffer& data) const;
    // Leaves the rest, without the name.
    Result<> open_rest(const std::optional<Aead>& session, Buffer& data) const;

    void mask(std::span<uint8_t, 16> block) const { blocks_->cipher.encrypt(block); }
    void unmask(std::span<uint8_t, 16> block) const { blocks_->decipher.decrypt(block); }

  private:
    struct Blocks {
        AesBlockCipher cipher;
        AesBlockDecipher decipher;
    };

    const std::shared_ptr<const AeadKey> key_;
    const KeyHash hash_;
    std::optional<Blocks> blocks_;  // absent: the next one is there
    std::optional<Aead> whole_;
};

// One end's session of the second edition.
class PacketSender {
  public:
    // `identities` are the keys of the servers on the way.
    PacketSender(std::shared_ptr<const PacketKey> key, uint64_t first_number,
                 const std::vector<std::shared_ptr<const AeadKey>>& identities = {});

    uint64_t session() const { return session_; }

    // A server says whose session it answers.
    Result<> seal(std::optional<uint64_t> answered, const Address& peer, Buffer& data);

  private:
    struct Identity {
        PacketKey key;
        KeyHash next;
    };

    const std::shared_ptr<const PacketKey> key_;
    const uint64_t session_;
    const std::optional<Aead> cipher_;
    std::vector<Identity> identities_;
    uint64_t next_number_;
};

// Takes off what `PacketSender` has put before the payload. A client gives its own session.
Result<Address> take_packet_head(std::optional<uint64_t> answered, Buffer& data);

}  // namespace torvale::shadowsocks
