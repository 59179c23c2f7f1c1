#include "tailnet-node/settings.h"

#include "base/text.h"

namespace torvale::tailnet {

Result<http::Url> check_control_url(std::string_view text) {
    if (text.empty())
        return fail(
            ErrorKind::InvalidInput,
            "this small library joins only the networks of `tailnet-lab serve`: name one as "
            "control-url");
    http::Url url = TRY(http::Url::parse(text));
    const auto ip = IpAddress::parse(url.host);
    if (!url.tls && (ip ? ip->is_loopback() : equal_ignoring_case(url.host, "localhost")))
        return url;
    return fail(ErrorKind::InvalidInput,
                "control-url " + quote(text) +
                    " is out of reach for this small library: it joins only networks of "
                    "`tailnet-lab serve` on this computer, such as http://127.0.0.1:8900");
}

}  // namespace torvale::tailnet
