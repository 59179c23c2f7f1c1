#include "proxy/socks5/node.h"

namespace torvale {

std::shared_ptr<const NodeOptions> read_socks5_options(SectionReader& reader) {
    Socks5Options options;
    options.server = read_endpoint(reader);
    options.tls = read_plain_tls(reader);
    options.username = reader.text("username");
    options.password = reader.text("password");
    return std::make_shared<Socks5Options>(std::move(options));
}

}  // namespace torvale
