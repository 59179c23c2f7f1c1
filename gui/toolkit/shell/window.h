#pragma once

#include <functional>

#include "toolkit/view/ui.h"

namespace torvale {

// Begins what windows need, once in a program. Pictures need none of it.
void start(int& count, char** arguments);

// Shows the window until it is closed; gives the program's exit code.
int show(Ui& ui, Size size, std::function<void()> on_first_frame);

}  // namespace torvale
