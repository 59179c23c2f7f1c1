#pragma once

#include "screens/app.h"

namespace torvale {

// What the user should know of his account, and can do about it. Each is nothing when all is well.
View account_problem(App& app);  // its data can't be loaded
View device_limit(App& app);     // this computer can't be registered

View data_offer(App& app);  // where the service sells any

}  // namespace torvale
