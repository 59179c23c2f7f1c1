#include "mitm/modules/module.h"

using namespace torvale;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    const mitm::ModuleContext context{.arguments = {{"a", "true"}}, .attachments = {{"a", "b"}}};
    mitm::read_module(text, context);
    return 0;
}
