/*
 * Checks that a pane of glass is drawn again only for changes within the area it looks at. Three
 * patches change color one by one: one far away, one on the pane and one behind it. The area that
 * `frame` returns tells how much was painted again.
 */
#include "kit/glass/glass.h"

#include <gtest/gtest.h>

#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/text.h"
#include "toolkit/view/stage.h"

namespace torvale {
namespace {

struct Patch {
    const Cell<bool>* red;
    Size layout(Box&, Size) const { return {80, 80}; }
    void paint(Box& box, Canvas& canvas) const {
        canvas.fill(box.area(), **red ? Color{0xFF0000} : Color{0x0000FF});
    }
};

TEST(Glass, LooksAgainOnlyWhenSomethingBehindItChanges) {
    Cell<bool> near = false, far = false, own = false;
    const View page = Column{.gap = 400, .children = {Patch{&near}, Patch{&far}}};
    const View pane =
        Frame{.left = 20,
              .top = 20,
              .child = OnGlass{GlassStyle::menu, 20,
                               Frame{.width = 100, .height = 100, .child = Patch{&own}}}};
    Stage stage(Stack{.children = {page, pane}});
    const auto behind = [&] {  // a pixel of the pane beside its own patch
        const auto bytes = stage.shown.bytes();
        // The picture has 840 pixels in a row for a width of 420, so pixel 50, 50 is the point 25,
        // 25: inside the pane, which begins at 20, but before its patch at 30.
        return std::vector(bytes.begin() + (50 * 840 + 50) * 4,
                           bytes.begin() + (50 * 840 + 51) * 4);
    };
    const auto before = behind();
    far = true;
    // 80 for the first patch and 400 for the gap. The pane looks no further down than 20 + 100 +
    // 64 = 184.
    EXPECT_EQ(stage.frame(), (Rect{0, 480, 80, 80}));
    own = true;
    EXPECT_EQ(stage.frame(), (Rect{30, 30, 80, 80}));
    EXPECT_EQ(behind(), before);
    EXPECT_TRUE(stage.is_painted_right());
    near = true;
    // More than the patch's own 80, as the pane over it is painted again too.
    EXPECT_GT(stage.frame().height, 100);
    EXPECT_NE(behind(), before);
    EXPECT_TRUE(stage.is_painted_right());
}

}  // namespace
}  // namespace torvale
