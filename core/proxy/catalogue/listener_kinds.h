#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "options/listener_config.h"
#include "options/section_reader.h"

namespace torvale {

// One kind of listener. A new kind is a folder in `proxy` and its line in the catalogue.
struct ListenerKind {
    std::string_view type;  // the word for it in profiles

    // Reads what only this kind has, in the order in which faults are to be found. Null: there is
    // nothing to read.
    std::shared_ptr<const ListenerOptions> (*read)(SectionReader& reader) = nullptr;
};

std::span<const ListenerKind> listener_kinds();

}  // namespace torvale
