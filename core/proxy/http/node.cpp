/*
 * Reads an HTTP node's options from its section, one after the other, and returns them as shared
 * constant options of the general type.
 */
#include "proxy/http/node.h"

namespace torvale {

std::shared_ptr<const NodeOptions> read_http_options(SectionReader& reader) {
    HttpOptions options;
    options.server = read_endpoint(reader);
    options.tls = read_plain_tls(reader);
    options.username = reader.text("username");
    options.password = reader.text("password");
    options.headers = reader.text_map("headers");
    return std::make_shared<HttpOptions>(std::move(options));
}

}  // namespace torvale
