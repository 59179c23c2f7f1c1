#include "proxy/ssr/node.h"

namespace torvale {

std::shared_ptr<const NodeOptions> read_ssr_options(SectionReader& reader) {
    ShadowsocksROptions options;
    options.server = read_endpoint(reader);
    options.password = reader.required_text("password");
    options.cipher = reader.required_text("cipher");
    options.obfs = reader.required_text("obfs");
    options.obfs_param = reader.text("obfs-param");
    options.protocol = reader.required_text("protocol");
    options.protocol_param = reader.text("protocol-param");
    return std::make_shared<ShadowsocksROptions>(std::move(options));
}

}  // namespace torvale
