#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "rules/program_builder.h"

namespace torvale {

// Rules with rule sets and a folder for geo databases of their own.
class RulesTest : public testing::Test {
  protected:
    RulesTest() {
        std::string name = testing::TempDir() + "rules-XXXXXX";
        folder = mkdtemp(name.data());
        geo = std::make_shared<GeoDatabases>(Home::open(folder).value());
        sources = {geo, &rule_sets};
    }
    ~RulesTest() override { std::filesystem::remove_all(folder); }

    void write(const std::string& name, const std::string& content) {
        std::ofstream(folder + "/" + name, std::ios::binary) << content;
    }

    std::string folder;
    std::shared_ptr<GeoDatabases> geo;
    RuleSetTable rule_sets;
    RuleSources sources;
};

}  // namespace torvale
