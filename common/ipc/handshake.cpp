/*
 * Makes and checks the proofs by which core and GUI show each other that they hold the same token.
 * Both sides compute the same HMAC over the two nonces, the core's first, and differ only in the
 * role byte.
 */
#include "ipc/handshake.h"

#include <sodium.h>

#include <algorithm>
#include <cassert>

#include "base/random.h"

namespace torvale::ipc {
namespace {

// The byte keeps the two proofs apart, so a side that gets its own proof back does not accept it.
enum class Role : uint8_t { Core = 1, Gui = 2 };

Proof prove(std::string_view token, Role role, const Nonce& core, const Nonce& gui) {
    // The HMAC reads exactly this many bytes from the token, whatever its size.
    assert(token.size() == crypto_auth_hmacsha256_KEYBYTES);
    std::string message(kProtocol);
    message += char(role);
    message += as_text(core);
    message += as_text(gui);
    Proof proof;
    crypto_auth_hmacsha256(proof.data(), as_bytes(message).data(), message.size(),
                           as_bytes(token).data());
    return proof;
}

// Takes as long wherever the first difference is.
bool is_same(const Proof& a, const uint8_t* b) {
    return sodium_memcmp(a.data(), b, a.size()) == 0;
}

}  // namespace

bool is_session_token(std::string_view text) {
    return text.size() == crypto_auth_hmacsha256_KEYBYTES &&
           text.find_first_not_of("0123456789abcdef") == text.npos;
}

CoreHandshake::CoreHandshake(std::string_view token) : token_(token) {
    fill_random(nonce_);
}

// Checks the GUI's proof before it makes its own, so a peer without the token gets nothing
// computed from it.
std::optional<Proof> CoreHandshake::finish(const GuiAnswer& answer) const {
    Nonce gui;
    std::copy_n(answer.begin(), gui.size(), gui.begin());
    if (!is_same(prove(token_, Role::Gui, nonce_, gui), answer.data() + gui.size())) return {};
    return prove(token_, Role::Core, nonce_, gui);
}

GuiHandshake::GuiHandshake(std::string_view token, const Nonce& opening) {
    Nonce nonce;
    fill_random(nonce);
    const Proof proof = prove(token, Role::Gui, opening, nonce);
    std::ranges::copy(proof, std::ranges::copy(nonce, answer_.begin()).out);
    // Computed ahead, so accepts() needs neither the token nor the nonces.
    expected_ = prove(token, Role::Core, opening, nonce);
}

bool GuiHandshake::accepts(const Proof& proof) const {
    return is_same(expected_, proof.data());
}

}  // namespace torvale::ipc
