#include "ipc/methods.h"

#include <algorithm>
#include <array>

#include "ipc/method_list.h"

namespace torvale::ipc {
namespace {

template <class... Methods>
constexpr std::array<Method, sizeof...(Methods)> rows_of(MethodList<Methods...>) {
    return {Methods::kMethod...};
}

constexpr std::array kMethods = rows_of(AllMethods());

}  // namespace

const Method* find_method(std::string_view name) {
    const auto method = std::ranges::find(kMethods, name, &Method::name);
    return method == kMethods.end() ? nullptr : method;
}

std::vector<std::string> advertised_methods(bool with_mitm, bool with_debug) {
    std::vector<std::string> names;
    for (const Method& method : kMethods)
        if (method.gate == Gate::None || (method.gate == Gate::Mitm ? with_mitm : with_debug))
            names.emplace_back(method.name);
    return names;
}

}  // namespace torvale::ipc
