#pragma once

#include <string>

#include "json/reader.h"
#include "json/writer.h"
#include "yaml/value.h"

namespace torvale {

void write_json(json::Writer& writer, const YamlValue& value);
std::string to_json(const YamlValue& value);

// Of two members with the same name the later one counts.
void read_json(json::Reader& reader, YamlValue& value);
Result<YamlValue> from_json(std::string_view text);

}  // namespace torvale
