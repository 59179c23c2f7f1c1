#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"

namespace torvale::ssh {

// A key that a server proves itself with.
struct PublicKey {
    std::string algorithm;
    std::vector<uint8_t> bytes;  // as on the wire, which name the algorithm too

    // Keys that this program can't check are read too.
    static Result<PublicKey> read(Bytes bytes);

    // As files keep them: "ssh-ed25519 AAAA… comment".
    static Result<PublicKey> read_line(std::string_view line);
    std::string line() const;

    // Fails for anything but what the owner of the key has signed by its own algorithm.
    Result<> check(Bytes data, Bytes signature) const;

    bool operator==(const PublicKey&) const = default;
};

// Whether there are keys of this algorithm, whoever can check them.
bool is_key_algorithm(std::string_view name);

}  // namespace torvale::ssh
