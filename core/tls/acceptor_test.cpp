#include "tls/acceptor.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openssl/pool.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <filesystem>

#include "async/race.h"
#include "async/runtime.h"
#include "base/hex.h"
#include "crypto/hash.h"
#include "net/pipe.h"
#include "net/tcp_listener.h"
#include "net/testing.h"
#include "platform/home.h"
#include "platform/testing.h"
#include "tls/connector.h"
#include "tls/self_signed.h"
#include "tls/testing.h"
#include "tls/trust_store.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using testing::EchIdentity;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using testing::Identity;
using testing::must;

class TlsAcceptorTest : public ::testing::Test {
  public:
    std::unique_ptr<TlsAcceptors> acceptors() const {
        return std::make_unique<TlsAcceptors>(
            home_, TaskScope(Loop::here(), std::make_shared<TaskTracker>(), Token()));
    }

    const testing::TemporaryFolder folder_;
    const std::shared_ptr<const Home> home_ = must(Home::open(folder_.path));
};

std::string digest_of_server(const Stream& stream) {
    const SSL* session = static_cast<const TlsStream&>(stream).session();
    const CRYPTO_BUFFER* own = sk_CRYPTO_BUFFER_value(SSL_get0_peer_certificates(session), 0);
    return to_hex(hash_of(Hash::Sha256, {CRYPTO_BUFFER_data(own), CRYPTO_BUFFER_len(own)}));
}

struct Meeting {
    std::string certificate;  // its digest
    std::string alpn;
    bool used_ech = false;
};

Task<Result<Meeting>> meet(const TlsAcceptor* acceptor, TlsClientOptions options) {
    options.skip_cert_verify = true;
    const auto client =
        must(make_tls_connectors(TrustStore::with({}), nullptr)->get(std::move(options)));
    auto [near, far] = make_pipe();
    Meeting meeting;
    const auto connect = [](auto client, auto near, Meeting* meeting) -> Task<Result<>> {
        const auto made = CO_TRY(co_await client->connect(std::move(near), "hidden.test", {}));
        meeting->certificate = digest_of_server(*made.stream);
        meeting->alpn = made.alpn;
        co_return Result<>{};
    };
    const auto accept = [](auto accepting, Meeting* meeting) -> Task<Result<>> {
        const auto stream = CO_TRY(co_await std::move(accepting));
        meeting->used_ech = SSL_ech_accepted(stream->session());
        co_return Result<>{};
    };
    CO_TRY(co_await try_both(connect(client, std::move(near), &meeting),
                             accept(acceptor->accept(std::move(far), 5s), &meeting)));
    co_return meeting;
}

// Greets one client.
Task<Result<>> greet(TcpListener* port, const TlsAcceptor* acceptor) {
    auto stream = CO_TRY(co_await port->accept());
    const auto secured = CO_TRY(co_await acceptor->accept(std::move(stream), 5s));
    EXPECT_EQ(secured->alpn(), "second");
    CO_TRY(co_await secured->write(as_bytes("welcome\n")));
    co_return co_await secured->shutdown();
}

// Another maker's client, which shows the certificate of that name, if any. Gives what it prints.
Task<std::string> call_from_outside(std::string address, std::string folder, std::string flags) {
    co_return co_await run_blocking([=] {
        testing::shell(
            fmt::format("cd {} && (openssl s_client -connect {} -alpn first,second "
                        "-CAfile root -verify_return_error -ign_eof {} < /dev/null > said 2>&1 "
                        "|| true)",
                        folder, address, flags));
        return must(read_file(folder + "/said", 1 << 20));
    });
}

TEST_F(TlsAcceptorTest, AsksStrangersForCertificates) {
    const Identity root({.name = "root", .is_authority = true});
    const Identity server({.issuer = &root});
    const Identity known(
        {.name = "known", .issuer = &root, .usage = "clientAuth", .curve = NID_secp521r1});
    const Identity unknown({.name = "unknown"});
    folder_.write("root", root.certificate_pem());
    folder_.write("known", known.certificate_pem() + known.key_pem());
    folder_.write("unknown", unknown.certificate_pem() + unknown.key_pem());
    const std::pair<ClientAuth, std::vector<std::string>> cases[] = {
        {ClientAuth::None, {"none", "unknown", "known"}},
        {ClientAuth::Request, {"none", "unknown", "known"}},
        {ClientAuth::RequireAny, {"unknown", "known"}},
        {ClientAuth::VerifyIfGiven, {"none", "known"}},
        {ClientAuth::RequireAndVerify, {"known"}},
    };
    for (const auto& [mode, expected] : cases) {
        const ListenerTls options{.certificate = server.certificate_pem(),
                                  .private_key = server.key_pem(),
                                  .client_auth = mode,
                                  .client_auth_certificate = "root"};
        const auto admitted = [](TlsAcceptorTest* test, ListenerTls options,
                                 const char* version) -> Task<std::vector<std::string>> {
            const auto acceptor =
                must(test->acceptors()->build("in", options, {.alpn = {"second", "first"}}));
            const auto port = must(TcpListener::open({*IpAddress::parse("127.0.0.1"), 0}));
            std::vector<std::string> admitted;
            for (const std::string name : {"none", "unknown", "known"}) {
                std::string flags = version;
                if (name != "none") flags += fmt::format(" -cert {0} -key {0}", name);
                Result<> greeted;
                const auto serve = [](auto* port, auto* acceptor, auto* outcome) -> Task<> {
                    *outcome = co_await greet(port, acceptor);
                    co_await Event().wait();
                };
                const std::string said = std::get<0>(co_await race(
                    call_from_outside(port->address().text(), test->folder_.path, flags),
                    serve(port.get(), acceptor.get(), &greeted)));
                EXPECT_EQ(greeted.has_value(), said.contains("\nwelcome\n")) << said;
                EXPECT_FALSE(said.contains("TLS session ticket:")) << said;
                if (greeted) admitted.push_back(name);
            }
            co_return admitted;
        };
        for (const char* version : {"-tls1_2", "-tls1_3"})
            EXPECT_EQ(Runtime().run(admitted(this, options, version)), expected)
                << int(mode) << version;
    }
}

// Many clients come all the time. Gives whom they met, in order, and every fault.
struct Crowd {
    std::vector<std::string> seen;
    std::vector<std::string> faults;
    int visits = 0;

    Task<> visit(const TlsAcceptor* acceptor, TlsClientOptions options) {
        for (;;) {
            const auto meeting = co_await meet(acceptor, options);
            ++visits;
            if (!meeting)
                faults.push_back(meeting.error().text());
            else if (seen.empty() || seen.back() != meeting->certificate)
                seen.push_back(meeting->certificate);
            co_await sleep(20ms);
        }
    }
};

// What these capture and refer to lives until the loop has ended.
// NOLINTBEGIN(cppcoreguidelines-avoid-capturing-lambda-coroutines)
// NOLINTBEGIN(cppcoreguidelines-avoid-reference-coroutine-parameters)
TEST_F(TlsAcceptorTest, FollowsItsFilesUnderLoad) {
    const Identity first({}), second({});
    const EchIdentity old_keys("public.test", 1), new_keys("public.test", 2);
    folder_.write("cert", first.certificate_pem());
    folder_.write("key", first.key_pem());
    folder_.write("ech", old_keys.pem);
    Crowd crowd;
    const auto scenario = [&]() -> Task<> {
        const auto acceptor = must(acceptors()->build(
            "in", {.certificate = "cert", .private_key = "key", .ech_key = "ech"}, {}));
        const auto uses = [&](const EchIdentity& ech) -> Task<bool> {
            const auto meeting = co_await meet(acceptor.get(), {.ech_config_list = ech.config});
            co_return meeting && meeting->used_ech;
        };
        const auto change = [&]() -> Task<> {
            co_await sleep(1s);
            folder_.write("cert", second.certificate_pem());  // the key is still the other's
            co_await sleep(5s);
            EXPECT_THAT(crowd.seen, ElementsAre(first.digest()));
            folder_.write("key", second.key_pem());
            co_await sleep(5s);
            EXPECT_THAT(crowd.seen, ElementsAre(first.digest(), second.digest()));
            folder_.write("cert", "nothing");
            std::filesystem::remove(folder_.path / "key");
            EXPECT_TRUE(co_await uses(old_keys));
            folder_.write("ech", new_keys.pem);
            co_await sleep(5s);
            EXPECT_TRUE(co_await uses(new_keys));
            EXPECT_FALSE(co_await uses(old_keys));
            folder_.write("ech", "broken\n");
            co_await sleep(5s);
            EXPECT_TRUE(co_await uses(new_keys));
        };
        const auto visit = [&] { return crowd.visit(acceptor.get(), {}); };
        (void)co_await race(change(), race(race(visit(), visit()), race(visit(), visit())));
    };
    Runtime(0, Loop::Time::Virtual).run(scenario());
    EXPECT_THAT(crowd.seen, ElementsAre(first.digest(), second.digest()));
    EXPECT_THAT(crowd.faults, ElementsAre());
    EXPECT_GT(crowd.visits, 1000);
}

TEST_F(TlsAcceptorTest, SaysWhatCannotBeUsed) {
    const Identity own({}), other({});
    folder_.write("cert", own.certificate_pem());
    folder_.write("key", own.key_pem());
    folder_.write("other", other.key_pem());
    const std::string cert = own.certificate_pem(), key = own.key_pem();
    const std::pair<ListenerTls, const char*> cases[] = {
        {{.certificate = cert, .private_key = key}, ""},
        {{.certificate = "cert", .private_key = "key"}, ""},
        {{.certificate = cert, .private_key = other.key_pem()}, "private-key: "},
        {{.certificate = "cert", .private_key = "other"}, "private-key: "},
        {{.certificate = cert, .private_key = "key"}, "certificate: "},
        {{.certificate = "key", .private_key = "key"}, "certificate: no certificate in the PEM"},
        {{.certificate = "cert", .private_key = "missing"}, "private-key: "},
        {{.certificate = "../cert", .private_key = "key"}, "certificate: path is outside"},
        {{.certificate = cert, .private_key = key, .ech_key = "a\n"},
         "ech-key: invalid ECH keys pem"},
        {{.certificate = cert, .private_key = key, .ech_key = "missing"}, "ech-key: "},
        {{.certificate = cert,
          .private_key = key,
          .client_auth = ClientAuth::RequireAndVerify,
          .client_auth_certificate = "key"},
         "client-auth-cert: no certificate in the PEM"},
    };
    Runtime().run([](TlsAcceptorTest* test, auto& cases) -> Task<> {
        for (const auto& [options, fault] : cases) {
            const auto made = test->acceptors()->build("in", options, {});
            const std::string text = made ? "" : made.error().text();
            EXPECT_THAT(text, ::testing::StartsWith(fault));
            EXPECT_EQ(made.has_value(), !*fault) << text;
            EXPECT_THAT(text, ::testing::Not(HasSubstr("BEGIN")));
        }
        co_return;
    }(this, cases));
}
// NOLINTEND(cppcoreguidelines-avoid-reference-coroutine-parameters)
// NOLINTEND(cppcoreguidelines-avoid-capturing-lambda-coroutines)

TEST_F(TlsAcceptorTest, KeepsItsOwnCertificateFromOneBuildToTheNext) {
    Runtime().run([](TlsAcceptorTest* test) -> Task<> {
        const auto acceptors = test->acceptors();
        const auto build = [&](const char* name) {
            return must(acceptors->build(name, {}, {.is_quic = true}));
        };
        auto first = build("a");
        const Meeting before = must(co_await meet(first.get(), {.alpn = {"h2", "h3"}}));
        EXPECT_EQ(before.alpn, "h3");
        first = build("a");
        EXPECT_EQ(must(co_await meet(first.get(), {})).certificate, before.certificate);
        const auto other = build("b");
        EXPECT_NE(must(co_await meet(other.get(), {})).certificate, before.certificate);
    }(this));
}

TEST(SelfSigned, SaysNothingOfItsOwner) {
    using namespace std::chrono;
    const int first_day =
        int((sys_days(year(1) / 1 / 1) - floor<days>(system_clock::now())).count());
    const struct {
        SelfSignedFor use;
        int key;
        long serial;
        int days_left;
    } cases[] = {{SelfSignedFor::Quic, EVP_PKEY_RSA, 1, 365},
                 {SelfSignedFor::Jls, EVP_PKEY_EC, 1, 365},
                 {SelfSignedFor::Reality, EVP_PKEY_ED25519, 0, first_day}};
    for (const auto& [use, key, serial, days_left] : cases) {
        const auto made = must(make_self_signed(use));
        const uint8_t* data = made->certificate().data();
        const bssl::UniquePtr<X509> certificate(
            d2i_X509(nullptr, &data, long(made->certificate().size())));
        ASSERT_TRUE(certificate);
        EXPECT_EQ(EVP_PKEY_id(made->key()), key);
        EXPECT_EQ(ASN1_INTEGER_get(X509_get0_serialNumber(certificate.get())), serial);
        EXPECT_EQ(X509_NAME_entry_count(X509_get_subject_name(certificate.get())), 0);
        EXPECT_EQ(X509_verify(certificate.get(), made->key()), 1);
        int days = 0, seconds = 0;
        ASSERT_TRUE(
            ASN1_TIME_diff(&days, &seconds, nullptr, X509_get0_notAfter(certificate.get())));
        EXPECT_NEAR(days, days_left, 1);
    }
}

}  // namespace
}  // namespace torvale
