#pragma once

#include <gtest/gtest.h>

#include <string>

#include "platform/testing.h"
#include "rules/program_builder.h"

namespace torvale {

// Rules with rule sets and a folder for geo databases of their own.
class RulesTest : public ::testing::Test {
  protected:
    RulesTest() {
        geo = std::make_shared<GeoDatabases>(Home::open(folder).value());
        sources = {geo, &rule_sets};
    }

    void write(const std::string& name, const std::string& content) {
        temporary.write(name, content);
    }

    const testing::TemporaryFolder temporary;
    const std::string folder = temporary.path;
    std::shared_ptr<GeoDatabases> geo;
    RuleSetTable rule_sets;
    RuleSources sources;
};

}  // namespace torvale
