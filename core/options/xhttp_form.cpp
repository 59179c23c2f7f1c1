#include "options/xhttp_form.h"

namespace torvale {

XhttpForm read_xhttp_form(SectionReader& reader) {
    return {.padding_obfuscated = reader.flag("x-padding-obfs-mode"),
            .padding_key = reader.text("x-padding-key"),
            .padding_header = reader.text("x-padding-header"),
            .padding_placement = reader.text("x-padding-placement"),
            .padding_method = reader.text("x-padding-method"),
            .uplink_method = reader.text("uplink-http-method"),
            .session_placement = reader.text("session-placement"),
            .session_key = reader.text("session-key"),
            .sequence_placement = reader.text("seq-placement"),
            .sequence_key = reader.text("seq-key"),
            .uplink_data_placement = reader.text("uplink-data-placement"),
            .uplink_data_key = reader.text("uplink-data-key")};
}

}  // namespace torvale
