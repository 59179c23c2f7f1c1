#include "proxy/snell/mode.h"

namespace torvale {

Result<SnellMode> parse_snell_mode(std::string_view psk, std::string_view word) {
    if (psk.size() < 12 || psk.size() > 255)
        return fail(ErrorKind::InvalidInput,
                    "snell v6 psk length must be between 12 and 255 bytes");
    if (word.empty() || word == "default") return SnellMode::Default;
    if (word == "unshaped") return SnellMode::Unshaped;
    if (word == "unsafe-raw") return SnellMode::UnsafeRaw;
    return fail(ErrorKind::InvalidInput, "snell v6 unknown mode: " + std::string(word));
}

}  // namespace torvale
