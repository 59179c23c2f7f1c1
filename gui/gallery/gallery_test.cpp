#include "gallery/gallery.h"

#include <gtest/gtest.h>

#include <fstream>
#include <set>

namespace torvale {
namespace {

// Whoever changes how something looks sees here what else it has changed.
TEST(Gallery, LooksAsItIsKnown) {
    std::set<std::string> known;
    std::ifstream file(PICTURES);
    for (std::string line; std::getline(file, line);)
        known.insert(line);
    for (const Known& now : draw_known()) {
        if (known.contains(now.line())) continue;
        const std::string picture = now.name + ".png";
        now.picture.save(picture);
        ADD_FAILURE() << now.name << " looks different, see " << picture
                      << ". If it should: bin/gallery --known";
    }
}

}  // namespace
}  // namespace torvale
