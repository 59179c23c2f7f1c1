#pragma once

#include <openssl/base.h>

#include <cstdlib>

#include "crypto/hash.h"

// For the files of this folder: what they share in calling the cryptographic library.
namespace torvale {

const EVP_MD* method_of(Hash hash);

// Its functions fail only where memory ran out or the caller made a mistake in the program.
inline void must_succeed(bool succeeded) {
    if (!succeeded) std::abort();
}

}  // namespace torvale
