#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace torvale::ipc {

// The label that begins what proofs are made over, so that none for another protocol passes.
inline constexpr std::string_view kProtocol = "quillmont-ipc";

using Nonce = std::array<uint8_t, 16>;

// HMAC-SHA256 with the 32 characters of the token as its key, over the label, one byte for who
// makes the proof (1: the core, 2: the GUI), the core's nonce and the GUI's nonce.
using Proof = std::array<uint8_t, 32>;

// What the GUI sends: its nonce, then its proof. A core that is sent any other length ends the
// handshake without reading on.
using GuiAnswer = std::array<uint8_t, sizeof(Nonce) + sizeof(Proof)>;

// The session token is 32 hexadecimal digits, in lower case.
bool is_session_token(std::string_view text);

// Right after the stream opens, both sides prove that they know the session token, without showing
// it: one that the GUI drew for this run of the core and wrote to
// its standard input. The core begins with a nonce, the GUI answers with a nonce of its own and a
// proof over both, the core ends with its proof. Each message is one frame.
class CoreHandshake {
  public:
    explicit CoreHandshake(std::string_view token);

    const Nonce& opening() const { return nonce_; }
    std::optional<Proof> finish(const GuiAnswer& answer) const;  // nothing: a wrong proof

  private:
    std::string token_;
    Nonce nonce_;
};

class GuiHandshake {
  public:
    GuiHandshake(std::string_view token, const Nonce& opening);

    const GuiAnswer& answer() const { return answer_; }
    bool accepts(const Proof& proof) const;

  private:
    GuiAnswer answer_;
    Proof expected_;
};

}  // namespace torvale::ipc
