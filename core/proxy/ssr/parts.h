#pragma once

#include <span>
#include <vector>

#include "crypto/stream_cipher.h"
#include "proxy/ssr/framing.h"

// Of what the framings consist.
namespace torvale::ssr {

inline constexpr size_t kLongestPiece = 8100;

inline void add(std::vector<uint8_t>& out, Bytes bytes) {
    out.insert(out.end(), bytes.begin(), bytes.end());
}
void add_random(std::vector<uint8_t>& out, size_t count);

// The lowest byte first.
void add_number(std::vector<uint8_t>& out, uint32_t number, size_t size);
uint32_t number_in(Bytes bytes);

uint32_t crc_of(Bytes bytes);

std::vector<uint8_t> join(Bytes first, Bytes second);

// The user's key, different for each frame.
std::vector<uint8_t> frame_key(const Account& account, uint32_t frame);

// Says to the server which connection it is, and two numbers more.
std::array<uint8_t, 16> seal_connection(const Account& account, std::string_view protocol,
                                        const Connection& connection, uint16_t one, uint16_t other);

Rc4Cipher join_keys(Bytes user_key, Bytes other);

// A row of numbers that both ends draw from what they know.
class Numbers {
  public:
    explicit Numbers(Bytes seed);
    Numbers(Bytes seed, size_t length);

    uint64_t next();

  private:
    uint64_t first_ = 0, second_ = 0;
};

std::unique_ptr<Framing> make_padded_framing(std::shared_ptr<const Account> account,
                                             Connection connection);
std::unique_ptr<Framing> make_chain_framing(std::shared_ptr<const Account> account,
                                            Connection connection);

}  // namespace torvale::ssr
