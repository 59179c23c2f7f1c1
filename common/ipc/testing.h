#pragma once

#include <gtest/gtest.h>

#include <string>

#include "json/json.h"

namespace torvale::ipc {

inline void expect_sound(const json::Record& record, const void* empty, void* again) {
    std::string text, rewritten;
    json::Writer writer(text), rewriter(rewritten);
    record.write(writer, empty);
    json::Reader reader(text);
    record.read(reader, again);
    EXPECT_TRUE(reader.finish()) << text;
    record.write(rewriter, again);
    EXPECT_EQ(rewritten, text);
}

template <class... Records>
void expect_all_sound() {
    auto expect = []<class T>(T empty, T again) {
        expect_sound(json::Record::of<T>(), &empty, &again);
    };
    (expect(Records(), Records()), ...);
}

}  // namespace torvale::ipc
