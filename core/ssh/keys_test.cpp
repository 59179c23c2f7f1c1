#include <gmock/gmock.h>

#include <cstdio>

#include "ssh/private_key.h"
#include "ssh/public_key.h"

namespace torvale::ssh {
namespace {

std::string output_of(const std::string& command) {
    std::string text;
    std::FILE* output = popen(command.c_str(), "r");
    for (int c; (c = std::getc(output)) != EOF;)
        text.push_back(static_cast<char>(c));
    EXPECT_EQ(pclose(output), 0) << command;
    return text;
}

// As ssh-keygen writes it with these options.
std::string make_key(const std::string& options) {
    return output_of("folder=$(mktemp -d) && ssh-keygen -q -f $folder/key " + options +
                     " && cat $folder/key && rm -r $folder");
}

TEST(PrivateKey, SaysWhyItCantBeRead) {
    constexpr const char* kLocked = "the key is passphrase protected";
    const std::string old = make_key("-t rsa -b 2048 -m PEM -N secret");
    std::string triple = old;
    triple.replace(triple.find("AES-128-CBC"), 11, "DES-EDE3-CBC");
    const std::string plain = make_key("-t rsa -b 2048 -m PEM -N ''");
    const std::string own = make_key("-t ed25519 -N secret");
    const std::string small = output_of("openssl genrsa -traditional 1024 2>/dev/null");
    const struct {
        std::string text;
        const char* passphrase;
        const char* error;
    } cases[] = {
        {old, "", "ssh: this private key is passphrase protected"},
        {triple, "secret", "unsupported PEM encryption"},
        {plain, "secret", "ssh: not an encrypted key"},
        {output_of("openssl genpkey -algorithm RSA 2>/dev/null"), "x", "ssh: not an encrypted key"},
        {small, "",
         "x509: failed to parse private key (RSA key rejected: TooSmall (keys from 2048 to 8192 "
         "bits are supported))"},
        {own, "", kLocked},
        {own, "other", kLocked},
        {make_key("-t ecdsa -m PEM -N secret"), "", kLocked},
        {make_key("-t ecdsa -m PKCS8 -N secret"), "other", kLocked},
        {"-----BEGIN OPENSSH PRIVATE KEY-----\nAAAA\n-----END OPENSSH PRIVATE KEY-----", "",
         "cannot decode the key"},
        {"PRIVATE KEY", "", "cannot decode the key"},
    };
    for (const auto& [text, passphrase, error] : cases) {
        const auto key = PrivateKey::read(text, passphrase);
        EXPECT_EQ(key ? "none" : key.error().text(), error) << text;
    }
    // A wrong passphrase leaves something that looks whole once in some hundred cases.
    EXPECT_FALSE(PrivateKey::read(old, "other"));
    EXPECT_TRUE(PrivateKey::read(own, "secret"));
}

TEST(PublicKey, IsReadFromItsLineAlone) {
    const std::string line = output_of(
        "folder=$(mktemp -d) && ssh-keygen -q -t ed25519 -N '' -C 'of a server' -f $folder/key && "
        "cat $folder/key.pub && rm -r $folder");
    const auto key = PublicKey::read_line(line);
    ASSERT_TRUE(key);
    EXPECT_EQ(key->line() + " of a server\n", line);
    const std::string text = key->line().substr(12);
    for (const std::string& wrong : {text, "ssh-rsa " + text, "ssh-ed25519  " + text,
                                     "ssh-ed25519 " + text.substr(0, 40), std::string()})
        EXPECT_FALSE(PublicKey::read_line(wrong)) << wrong;
}

}  // namespace
}  // namespace torvale::ssh
