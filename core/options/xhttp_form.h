#pragma once

#include <string>

#include "options/section_reader.h"

namespace torvale {

// Where requests of the xhttp transport carry what isn't payload. Both ends must have the same.
// Empty texts are not given.
struct XhttpForm {
    bool padding_obfuscated = false;
    std::string padding_key;
    std::string padding_header;
    std::string padding_placement;
    std::string padding_method;
    std::string uplink_method;
    std::string session_placement;
    std::string session_key;
    std::string sequence_placement;
    std::string sequence_key;
    std::string uplink_data_placement;
    std::string uplink_data_key;
};

XhttpForm read_xhttp_form(SectionReader& reader);

}  // namespace torvale
