/*
 * Declares the conversion of YAML values to JSON, into a writer or a new string.
 */
#pragma once

#include <string>

#include "json/writer.h"
#include "yaml/value.h"

namespace torvale {

void write_json(json::Writer& writer, const YamlValue& value);
std::string to_json(const YamlValue& value);

}  // namespace torvale
