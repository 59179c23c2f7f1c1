/*
 * Reads the port from a small file in the helper's folder; text that is no 16-bit number gives
 * InvalidData.
 */
#include "platform/helper_port.h"

#include "base/number.h"
#include "base/text.h"
#include "platform/files.h"

namespace torvale {

Result<uint16_t> read_helper_port(const std::string& folder) {
    const std::string published = TRY(read_file(folder + "/Port", 64));
    if (const auto port = parse_number<uint16_t>(trim(published))) return *port;
    return fail(ErrorKind::InvalidData, "no port is published");
}

}  // namespace torvale
