#pragma once

#include "json/value.h"

namespace torvale {

// Brings stored settings of earlier versions into today's form. Values of another kind than they
// should have are left for the repair.
void upgrade_settings(json::Value& settings);

}  // namespace torvale
