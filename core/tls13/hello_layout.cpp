#include "tls13/hello_layout.h"

#include <algorithm>
#include <array>

#include "base/random.h"
#include "tls13/writer.h"

namespace torvale {
namespace {

constexpr uint16_t kGrease = HelloLayout::kGrease;

// Both offer settings for HTTP/2 together with the handshake.
constexpr uint16_t kOldApplicationSettings = 0x4469;
constexpr uint16_t kApplicationSettings = 0x44cd;

template <uint16_t... numbers>
constexpr uint16_t kList[] = {numbers...};

constexpr HelloLayout::Numbers kChromeSuites =
    kList<kGrease, 0x1301, 0x1302, 0x1303, 0xc02b, 0xc02f, 0xc02c, 0xc030, 0xcca9, 0xcca8, 0xc013,
          0xc014, 0x009c, 0x009d, 0x002f, 0x0035>;
constexpr HelloLayout::Numbers kChromeSignatures =
    kList<0x0403, 0x0804, 0x0401, 0x0503, 0x0805, 0x0501, 0x0806, 0x0601>;
constexpr HelloLayout::Numbers kAppleSignatures =
    kList<0x0403, 0x0804, 0x0401, 0x0503, 0x0203, 0x0805, 0x0805, 0x0501, 0x0806, 0x0601, 0x0201>;
constexpr HelloLayout::Numbers kNewVersions = kList<kGrease, 0x0304, 0x0303>;
constexpr HelloLayout::Numbers kAllVersions = kList<kGrease, 0x0304, 0x0303, 0x0302, 0x0301>;
constexpr HelloLayout::Numbers kOldGroups = kList<kGrease, 0x001d, 0x0017, 0x0018>;
constexpr HelloLayout::Numbers kAppleGroups = kList<kGrease, 0x001d, 0x0017, 0x0018, 0x0019>;
constexpr HelloLayout::Numbers kOneShare = kList<kGrease, 0x001d>;
constexpr HelloLayout::Numbers kZlib = kList<1>;
constexpr HelloLayout::Numbers kBrotli = kList<2>;
constexpr HelloLayout::Numbers kChromeEchSizes = kList<144, 176, 208, 240>;

// What single browsers send.
constexpr HelloLayout::Numbers kDelegatedSignatures = kList<0x0403, 0x0503, 0x0603, 0x0203>;
constexpr HelloLayout::Numbers kCertificateSignatures =
    kList<0x0804, 0x0403, 0x0807, 0x0805, 0x0806, 0x0401, 0x0501, 0x0601, 0x0503, 0x0603, 0x0201,
          0x0203>;
constexpr uint16_t kRecordSizeLimit = 16385;

bool has(const auto& list, const auto& value) {
    return std::ranges::find(list, value) != std::ranges::end(list);
}

uint16_t grease() {
    return uint16_t(kGrease + 0x1010 * random_below(16));
}

uint16_t one_of(HelloLayout::Numbers numbers) {
    return numbers[random_below(numbers.size())];
}

// GREASE and padding stay where they are.
std::vector<uint16_t> order_of(const HelloLayout& layout) {
    std::vector<uint16_t> order(layout.extensions.begin(), layout.extensions.end());
    if (!layout.shuffles) return order;
    std::vector<uint16_t*> places;
    for (uint16_t& type : order)
        if (type != kGrease && HelloExtension(type) != HelloExtension::Padding)
            places.push_back(&type);
    for (size_t i = places.size(); i > 1; --i)
        std::swap(*places[i - 1], *places[random_below(i)]);
    return order;
}

class HelloWriter {
  public:
    HelloWriter(const HelloContent& content, const ClientKeys& keys)
        : content_(content), layout_(content.layout), keys_(keys) {}

    Result<std::vector<uint8_t>> write() {
        out_.number(1, uint8_t(HandshakeType::ClientHello));
        out_.block(3, [&] {
            out_.number(2, 0x0303);
            out_.bytes(content_.random);
            out_.block(1, [&] { out_.room(&layout_ == &kQuicHello ? 0 : 32); });
            write_numbers(2, layout_.suites, grease());
            out_.block(1, std::array<uint8_t, 1>());
            out_.block(2, [&] {
                for (const uint16_t type : order_of(layout_))
                    write_extension(type);
            });
        });
        if (out_.is_too_long()) return fail(ErrorKind::InvalidInput, "tls field too long");
        return out_.take();
    }

  private:
    void write_numbers(size_t length_size, HelloLayout::Numbers numbers, uint16_t grease = 0) {
        out_.block(length_size, [&] {
            for (const uint16_t number : numbers)
                out_.number(2, number == kGrease ? grease : number);
        });
    }

    void write_extension(uint16_t type) {
        if (type == kGrease) {
            // Two of them are never equal.
            const bool is_first = first_grease_ == 0;
            uint16_t number = grease();
            if (number == first_grease_) number ^= 0x1010;
            if (is_first) first_grease_ = number;
            out_.number(2, number);
            out_.block(2, [&] { out_.room(is_first ? 0 : 1); });
            return;
        }
        if (HelloExtension(type) == HelloExtension::Padding) return write_padding();
        if (is_left_out(HelloExtension(type))) return;
        out_.number(2, type);
        out_.block(2, [&] { write_body(type); });
    }

    bool is_left_out(HelloExtension type) const {
        return (type == HelloExtension::ServerName && content_.server_name.empty()) ||
               (type == HelloExtension::Alpn && content_.alpn.empty()) ||
               ((uint16_t(type) == kApplicationSettings ||
                 uint16_t(type) == kOldApplicationSettings) &&
                !has(content_.alpn, "h2"));
    }

    void write_body(uint16_t type) {
        switch (HelloExtension(type)) {
            case HelloExtension::ServerName:
                out_.block(2, [&] {
                    out_.number(1, 0);
                    out_.block(2, as_bytes(content_.server_name));
                });
                return;
            case HelloExtension::RenegotiationInfo:
                return out_.number(1, 0);
            case HelloExtension::PointFormats:
                return out_.number(2, 0x0100);
            case HelloExtension::StatusRequest:
                out_.number(1, 1);
                return out_.number(4, 0);
            case HelloExtension::PskModes:
                return out_.number(2, 0x0101);
            case HelloExtension::SupportedGroups:
                return write_groups();
            case HelloExtension::Alpn:
                out_.block(2, [&] {
                    for (const std::string& name : content_.alpn)
                        out_.block(1, as_bytes(name));
                });
                return;
            case HelloExtension::SignatureAlgorithms:
                return write_numbers(2, layout_.signatures);
            case HelloExtension::CertificateSignatures:
                return write_numbers(2, kCertificateSignatures);
            case HelloExtension::DelegatedCredentials:
                return write_numbers(2, kDelegatedSignatures);
            case HelloExtension::KeyShare:
                return write_key_shares();
            case HelloExtension::SupportedVersions:
                return write_numbers(1, layout_.versions, grease());
            case HelloExtension::CompressCertificate:
                return write_numbers(1, layout_.certificate_compressions);
            case HelloExtension::RecordSizeLimit:
                return out_.number(2, kRecordSizeLimit);
            case HelloExtension::QuicParameters:
                return out_.bytes(content_.quic_parameters);
            case HelloExtension::EncryptedHello:
                return write_ech_grease();
            default:
                break;
        }
        if (type == kApplicationSettings || type == kOldApplicationSettings)
            out_.block(2, [&] { out_.block(1, as_bytes("h2")); });
    }

    void write_groups() {
        std::vector<uint16_t> groups(layout_.groups.begin(), layout_.groups.end());
        if (!keys_.ml_kem) std::erase(groups, uint16_t(KeyGroup::X25519MlKem768));
        write_numbers(2, groups, group_grease_);
    }

    void write_key_shares() {
        out_.block(2, [&] {
            for (const uint16_t group : layout_.key_shares) {
                if (KeyGroup(group) == KeyGroup::X25519MlKem768 && !keys_.ml_kem) continue;
                out_.number(2, group == kGrease ? group_grease_ : group);
                out_.block(2, [&] {
                    if (group == kGrease)
                        out_.number(1, 0);
                    else
                        out_.bytes(keys_.share(KeyGroup(group)));
                });
            }
        });
    }

    // As if it hid another hello.
    void write_ech_grease() {
        out_.number(1, 0);
        out_.number(2, 1);
        out_.number(2, one_of(layout_.ech_ciphers));
        fill_random(out_.room(1));
        out_.block(2, [&] { fill_random(out_.room(32)); });
        out_.block(2, [&] { fill_random(out_.room(one_of(layout_.ech_sizes))); });
    }

    // Some servers once choked on hellos of these sizes. It comes last.
    void write_padding() {
        constexpr size_t kFrom = 256, kUpTo = 512, kHead = 4;
        const size_t size = out_.size();
        if (size < kFrom || size >= kUpTo) return;
        out_.number(2, uint16_t(HelloExtension::Padding));
        out_.block(2, [&] { out_.room(size + kHead < kUpTo ? kUpTo - size - kHead : 1); });
    }

    const HelloContent& content_;
    const HelloLayout& layout_;
    const ClientKeys& keys_;
    const uint16_t group_grease_ = grease();
    uint16_t first_grease_ = 0;
    TlsWriter out_;
};

}  // namespace

constexpr HelloLayout kChromeHello{
    .browser = "Chrome",
    .suites = kChromeSuites,
    .extensions = kList<kGrease, 0, 23, 0xff01, 10, 11, 35, 16, 5, 13, 18, 51, 45, 43, 27,
                        kApplicationSettings, 0xfe0d, kGrease>,
    .groups = kList<kGrease, 0x11ec, 0x001d, 0x0017, 0x0018>,
    .key_shares = kList<kGrease, 0x11ec, 0x001d>,
    .signatures = kChromeSignatures,
    .versions = kNewVersions,
    .certificate_compressions = kBrotli,
    .ech_ciphers = kList<1>,
    .ech_sizes = kChromeEchSizes,
    .shuffles = true,
};
constexpr HelloLayout kChrome120Hello{
    .browser = "Chrome",
    .suites = kChromeSuites,
    .extensions = kList<kGrease, 0, 23, 0xff01, 10, 11, 35, 16, 5, 13, 18, 51, 45, 43, 27,
                        kOldApplicationSettings, 0xfe0d, kGrease, 21>,
    .groups = kOldGroups,
    .key_shares = kOneShare,
    .signatures = kChromeSignatures,
    .versions = kNewVersions,
    .certificate_compressions = kBrotli,
    .ech_ciphers = kList<1>,
    .ech_sizes = kChromeEchSizes,
    .shuffles = true,
};
constexpr HelloLayout kEdgeHello{
    .browser = "Edge",
    .suites = kChromeSuites,
    .extensions =
        kList<kGrease, 0, 23, 0xff01, 10, 11, 35, 16, 5, 13, 18, 51, 45, 43, 27, kGrease, 21>,
    .groups = kOldGroups,
    .key_shares = kOneShare,
    .signatures = kChromeSignatures,
    .versions = kAllVersions,
    .certificate_compressions = kBrotli,
};
constexpr HelloLayout kQqHello{
    .browser = "QQBrowser",
    .suites = kChromeSuites,
    .extensions = kList<kGrease, 0, 23, 0xff01, 10, 11, 35, 16, 5, 13, 18, 51, 45, 43, 27,
                        kOldApplicationSettings, kGrease, 21>,
    .groups = kOldGroups,
    .key_shares = kOneShare,
    .signatures = kChromeSignatures,
    .versions = kAllVersions,
    .certificate_compressions = kBrotli,
};
constexpr HelloLayout kSafariHello{
    .browser = "Safari",
    .suites = kList<kGrease, 0x1301, 0x1302, 0x1303, 0xc02c, 0xc02b, 0xcca9, 0xc030, 0xc02f, 0xcca8,
                    0xc00a, 0xc009, 0xc014, 0xc013, 0x009d, 0x009c, 0x0035, 0x002f, 0xc008, 0xc012,
                    0x000a>,
    .extensions = kList<kGrease, 0, 23, 0xff01, 10, 11, 16, 5, 13, 18, 51, 45, 43, 27, kGrease, 21>,
    .groups = kAppleGroups,
    .key_shares = kOneShare,
    .signatures = kAppleSignatures,
    .versions = kAllVersions,
    .certificate_compressions = kZlib,
};
constexpr HelloLayout kIosHello{
    .browser = "iOS",
    .suites = kList<kGrease, 0x1301, 0x1302, 0x1303, 0xc02c, 0xc02b, 0xcca9, 0xc030, 0xc02f, 0xcca8,
                    0xc024, 0xc023, 0xc00a, 0xc009, 0xc028, 0xc027, 0xc014, 0xc013, 0x009d, 0x009c,
                    0x003d, 0x003c, 0x0035, 0x002f, 0xc008, 0xc012, 0x000a>,
    .extensions = kList<kGrease, 0, 23, 0xff01, 10, 11, 16, 5, 13, 18, 51, 45, 43, kGrease, 21>,
    .groups = kAppleGroups,
    .key_shares = kOneShare,
    .signatures = kAppleSignatures,
    .versions = kAllVersions,
};
constexpr HelloLayout kFirefoxHello{
    .browser = "Firefox",
    .suites = kList<0x1301, 0x1303, 0x1302, 0xc02b, 0xc02f, 0xcca9, 0xcca8, 0xc02c, 0xc030, 0xc00a,
                    0xc009, 0xc013, 0xc014, 0x009c, 0x009d, 0x002f, 0x0035>,
    .extensions = kList<0, 23, 0xff01, 10, 11, 35, 16, 5, 34, 51, 43, 13, 45, 28, 0xfe0d>,
    .groups = kList<0x001d, 0x0017, 0x0018, 0x0019, 0x0100, 0x0101>,
    .key_shares = kList<0x001d, 0x0017>,
    .signatures = kList<0x0403, 0x0503, 0x0603, 0x0804, 0x0805, 0x0806, 0x0401, 0x0501, 0x0601,
                        0x0203, 0x0201>,
    .versions = kList<0x0304, 0x0303>,
    .ech_ciphers = kList<1, 3>,
    .ech_sizes = kList<239>,
};
constexpr HelloLayout kPlainHello{
    .browser = "Chrome",
    .suites = kList<0xc02b, 0xc02f, 0xc02c, 0xc030, 0xcca9, 0xcca8, 0xc009, 0xc013, 0xc00a, 0xc014,
                    0x1301, 0x1302, 0x1303>,
    .extensions = kList<0, 11, 0xff01, 23, 18, 5, 10, 13, 50, 16, 43, 51>,
    .groups = kList<0x11ec, 0x11eb, 0x11ed, 0x001d, 0x0017, 0x0018, 0x0019>,
    .key_shares = kList<0x11ec, 0x001d>,
    .signatures =
        kList<0x0804, 0x0403, 0x0807, 0x0805, 0x0806, 0x0401, 0x0501, 0x0601, 0x0503, 0x0603>,
    .versions = kList<0x0304, 0x0303>,
};

constexpr HelloLayout kQuicHello{
    .browser = "Chrome",
    .suites = kList<0x1301, 0x1302, 0x1303>,
    .extensions = kList<0, 10, 13, 16, 43, 45, 51, 57>,
    .groups = kList<0x001d>,
    .key_shares = kList<0x001d>,
    .signatures = kChromeSignatures,
    .versions = kList<0x0304>,
    .shuffles = true,
};

Result<OwnHello> write_client_hello(const HelloContent& content) {
    for (const std::string& name : content.alpn)
        if (name.empty() || name.size() > 255)
            return fail(ErrorKind::InvalidInput, "invalid ALPN protocol \"" + name + '"');
    const auto has_share = [&](KeyGroup group) {
        return has(content.layout.key_shares, uint16_t(group));
    };
    OwnHello hello{content.layout, {}, {}};
    if (has_share(KeyGroup::P256)) hello.keys.p256 = P256PrivateKey::generate();
    if (has_share(KeyGroup::X25519MlKem768) && content.post_quantum)
        hello.keys.ml_kem = MlKemPrivateKey::generate();
    hello.message = TRY(HelloWriter(content, hello.keys).write());
    return hello;
}

}  // namespace torvale
