#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "base/bytes.h"

namespace torvale {

enum class HandshakeType : uint8_t {
    ClientHello = 1,
    ServerHello = 2,
    NewSessionTicket = 4,
    EncryptedExtensions = 8,
    Certificate = 11,
    CertificateVerify = 15,
    Finished = 20,
    KeyUpdate = 24,
    CompressedCertificate = 25,
};

enum class HelloExtension : uint16_t {
    ServerName = 0,
    StatusRequest = 5,
    SupportedGroups = 10,
    PointFormats = 11,
    SignatureAlgorithms = 13,
    Alpn = 16,
    Padding = 21,
    CompressCertificate = 27,
    RecordSizeLimit = 28,
    DelegatedCredentials = 34,
    PreSharedKey = 41,
    SupportedVersions = 43,
    PskModes = 45,
    CertificateSignatures = 50,
    KeyShare = 51,
    QuicParameters = 57,
    EncryptedHello = 0xfe0d,
    RenegotiationInfo = 0xff01,
};

enum class KeyGroup : uint16_t { P256 = 23, X25519 = 29, X25519MlKem768 = 0x11ec };

// The extensions of a hello, from either end.
class HelloExtensions {
  public:
    HelloExtensions() = default;
    explicit HelloExtensions(Bytes list) : list_(list) {}

    bool are_sound() const;  // each one whole, and none of them twice
    std::optional<Bytes> find(HelloExtension type) const;

  private:
    Bytes list_;
};

// What a client says first. It views the message, and takes nothing apart that nobody asks for.
struct ClientHello {
    // Absent for all but one whole hello.
    static std::optional<ClientHello> read(Bytes message);

    std::optional<Bytes> server_name() const;              // the first host name
    std::vector<std::string_view> protocols() const;       // of ALPN; none without that
    std::optional<Bytes> key_share(KeyGroup group) const;  // the first of the group
    bool offers(uint16_t version) const;

    static constexpr size_t kRandomAt = 6;  // in the message, as in the server's hello
    static constexpr size_t kSessionIdAt = 39;

    Bytes message;
    std::span<const uint8_t, 32> random;
    Bytes session_id;
    Bytes suites;
    Bytes compressions;
    HelloExtensions extensions;
};

// The hello in the records that a client sends first.
struct FoundHello {
    std::vector<uint8_t> message;
    size_t end;  // of its records
};
struct NoHello {};
struct UnfinishedHello {
    size_t bytes;                // look again with at least so many in all
    std::vector<uint8_t> begun;  // as far as the message has come
};
std::variant<FoundHello, NoHello, UnfinishedHello> find_hello(Bytes records);

}  // namespace torvale
