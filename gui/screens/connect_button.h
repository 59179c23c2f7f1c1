#pragma once

#include "screens/app.h"

namespace torvale {

// The big one in the middle of the home screen, with what it has to say.
View connect_button(App& app);

}  // namespace torvale
