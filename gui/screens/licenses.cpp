/*
 * Lists the files of the licenses folder and opens each as a page of paragraphs. The folder is
 * read whenever the list is built, and a text only when its page is. A folder or file that can't
 * be read gives an empty page with a working back button.
 */
#include <algorithm>
#include <filesystem>
#include <system_error>
#include <utility>

#include "base/text.h"
#include "platform/files.h"
#include "screens/app.h"
#include "screens/back_bar.h"
#include "texts/format.h"

namespace torvale {
namespace {

constexpr uint64_t kLongest = 4 << 20;

std::vector<std::string> names_in(const std::string& folder) {
    std::vector<std::string> names;
    std::error_code error;
    // With the error code, a folder that can't be opened gives an empty range instead of an
    // exception.
    for (const auto& file : std::filesystem::directory_iterator(folder, error))
        names.push_back(file.path().filename());
    // Sorted by the lower case form, while the names themselves stay as they are, since license
    // needs them to find the file.
    std::ranges::sort(names, {}, [](const std::string& name) { return to_lower(name); });
    return names;
}

View license(App& app, const std::string& name) {
    const auto text = read_file(app.licenses_folder + "/" + name, kLongest);
    std::vector<View> paragraphs{Gap{35}};  // each on its own, as only what is seen is laid out
    for (std::string_view rest = text ? std::string_view(*text) : ""; !rest.empty();) {
        // For the last paragraph find gives npos, which min turns into the rest's length. The same
        // guard below keeps remove_prefix within bounds: "B" has end 1, and 1 is removed, not 3.
        const size_t end = std::min(rest.find("\n\n"), rest.size());
        paragraphs.push_back(
            Text{join_lines(rest.substr(0, end)), type::footnote, theme().text, any_lines});
        paragraphs.push_back(Gap{12});
        rest.remove_prefix(std::min(end + 2, rest.size()));
    }
    return Page{.bar = back_bar(name, [&app] { app.back(); }), .children = std::move(paragraphs)};
}

}  // namespace

View licenses(App& app) {
    std::vector<View> rows;
    for (const std::string& name : names_in(app.licenses_folder))
        rows.push_back(ListRow{
            .name = name, .title = row_title(name), .trail = forward(), .on_tap = [&app, name] {
                // The name is copied into both lambdas, as the list it comes from is gone by the
                // time of a tap.
                app.open([&app, name] { return license(app, name); });
            }});
    return Page{.keep = "licenses",
                .bar = back_bar(texts::licenses(), [&app] { app.back(); }),
                .children = {Gap{35}, Group{std::move(rows)}}};
}

}  // namespace torvale
