#pragma once

#include "toolkit/view/view.h"

namespace torvale {

struct Wordmark {  // the program's mark and its name
    double height = 28;
    bool operator==(const Wordmark&) const = default;
    Access access(Box&) const { return {Role::image, "quillmont"}; }
    Size layout(Box& box, Size offered) const;
    void paint(Box& box, Canvas& canvas) const;
};

}  // namespace torvale
