#include "camouflage/own_client.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/random.h"

namespace torvale {

Result<OwnHello> write_hello(const TlsClientOptions& options, const HelloLayout& layout,
                             const ServerName& name, bool post_quantum) {
    std::array<uint8_t, 32> random;
    fill_random(random);
    return write_client_hello(
        {.layout = layout,
         .server_name = name.ip ? std::string_view() : std::string_view(name.text),
         .alpn = options.alpn,
         .random = random,
         .post_quantum = post_quantum});
}

void set_session_id(OwnHello* hello, std::span<const uint8_t, 32> id) {
    std::ranges::copy(id, hello->message.begin() + ClientHello::kSessionIdAt);
}

Result<> judge_site(const CertificatePolicy& policy, const ServerFlight& flight,
                    const ServerName& name) {
    const std::vector<Bytes> chain(flight.certificates.begin(), flight.certificates.end());
    TRY(policy.judge(chain, name));
    return flight.proof.check(chain[0]);
}

}  // namespace torvale
