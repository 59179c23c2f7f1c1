#include "crypto/age.h"

#include <gmock/gmock.h>

#include <cstdio>

#include "base/byte_budget.h"

namespace torvale {
namespace {

// Made by age-keygen for this test.
constexpr std::string_view kIdentity =
    "# created: today\n"
    "AGE-SECRET-KEY-1TQ96XZ5G9AGQVC6NEFLT9FKR7UD7X8RQ0S04WYSV53HHYFNU875S3SKAV7\n";
constexpr std::string_view kOtherIdentity =
    "AGE-SECRET-KEY-1XWM70AHQ4DSYXDC8ACDY6692KCVE34HQZ8SUQDLATH37G2UFCSVSSGFC7F";

// Encrypts `size` times an "x" to the key above and one more, as the age program does it.
std::string make_file(size_t size) {
    const std::string command =
        "head -c " + std::to_string(size) +
        " /dev/zero | tr '\\0' x | age --armor"
        " -r age1f08nya5a34v4fjxc7y7qws2wmykakluagdc4a7dzq0d0737syvysz7kjkl"
        " -r age1mlnhp5u5endmf64wzlxzrycd9673z3e264f4kuzc8vdpnsj9py0svgfucd";
    std::string file;
    std::FILE* output = popen(command.c_str(), "r");
    for (int c; (c = std::getc(output)) != EOF;)
        file.push_back(static_cast<char>(c));
    EXPECT_EQ(pclose(output), 0);
    return file;
}

TEST(Age, OpensWhatTheProgramMakes) {
    for (size_t size : {0, 13, 65536, 65537, 200'000}) {
        const std::string file = make_file(size);
        EXPECT_TRUE(is_age_file(file));
        auto text = decrypt_age_file(file, kIdentity, size);
        ASSERT_TRUE(text) << text.error().text();
        EXPECT_EQ(*text, std::string(size, 'x'));
        if (size > 0) {
            auto too_long = decrypt_age_file(file, kIdentity, size - 1);
            EXPECT_TRUE(too_long.error().find<BudgetExceeded>());
        }
    }
}

TEST(Age, RefusesWrongKeysAndDamage) {
    const std::string file = make_file(100'000);
    auto error_of = [](std::string_view text, std::string_view identity) {
        auto opened = decrypt_age_file(text, identity);
        return opened ? "none" : opened.error().text();
    };
    EXPECT_EQ(error_of(file, kIdentity), "none");
    EXPECT_EQ(error_of(file, ""), "no key opens this file");
    EXPECT_EQ(error_of(file, kOtherIdentity), "no key opens this file");
    EXPECT_EQ(error_of(file, "age-secret-key-pq-1abc"),
              "post-quantum (AGE-SECRET-KEY-PQ-1) keys are not supported by this core");

    std::string changed_key(kIdentity);
    std::swap(changed_key[40], changed_key[41]);
    EXPECT_EQ(error_of(file, changed_key), "no age secret key on line 2");

    for (size_t at = 40; at < file.size(); at += 997) {
        std::string changed = file;
        changed[at] = changed[at] == 'A' ? 'B' : 'A';
        EXPECT_NE(error_of(changed, kIdentity), "none") << at;
        EXPECT_NE(error_of(file.substr(0, at), kIdentity), "none") << at;
    }
}

}  // namespace
}  // namespace torvale
