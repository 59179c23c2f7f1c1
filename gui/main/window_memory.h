#pragma once

#include "cells/watch.h"
#include "settings/preferences.h"
#include "toolkit/shell/window.h"

namespace torvale {

// Puts the window where the user has left it last, and remembers where he moves it.
class WindowMemory {
  public:
    WindowMemory(Window* window, Cell<Preferences>* preferences);

  private:
    Watch watch_;
};

}  // namespace torvale
