#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "options/section_reader.h"
#include "outbound/node_config.h"

namespace torvale {

// One kind of node. A new kind is a folder in `proxy` and its line in the catalogue.
struct NodeKind {
    std::string_view type;  // the word for it in profiles
    OutboundKind kind;

    // Reads what only this kind has, in the order in which faults are to be found. Null: there is
    // nothing to read.
    std::shared_ptr<const NodeOptions> (*read)(SectionReader& reader) = nullptr;
};

std::span<const NodeKind> node_kinds();  // in the order in which lists of them are shown

}  // namespace torvale
