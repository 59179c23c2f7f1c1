/*
 * Reads and writes an Output as one of two JSON objects, {"inline":true} or {"file":"a.yaml"}.
 * Each shape has a small record of its own, and reading tries them in turn.
 */
#include "ipc/profiles.h"

namespace torvale::ipc {
namespace {

struct IntoAnswer {
    bool asked = false;

    void describe(json::Record& record) { record("inline", asked); }
};

struct IntoFile {
    std::string path;

    void describe(json::Record& record) { record("file", path); }
};

}  // namespace

// `inline` wins over `file`, whatever its value.
void read_json(json::Reader& reader, Output& output) {
    const std::string_view text = reader.raw();
    if (text.starts_with('{')) {
        // Returns without touching `output`, so a file set before the call would remain; the
        // caller should pass a fresh one.
        if (json::read<IntoAnswer>(text)) return;
        if (auto file = json::read<IntoFile>(text)) {
            output.file = std::move(file->path);
            return;
        }
    }
    reader.fail("data did not match any variant of untagged enum Output");
}

void write_json(json::Writer& writer, const Output& output) {
    // An Output without a file is written as inline, so one read from {"inline":false} is written
    // back with true.
    if (output.file)
        json::write_json(writer, IntoFile{*output.file});
    else
        json::write_json(writer, IntoAnswer{true});
}

}  // namespace torvale::ipc
