/*
 * Restores the window's stored size, place and scale once, and keeps the stored ones up to date
 * through a watch on the window's state.
 */
#include "main/window_memory.h"

#include <utility>

namespace torvale {

WindowMemory::WindowMemory(Window* window, Cell<Preferences>* preferences) {
    // A copy, taken before the watch exists, so that nothing the watch writes can change what is
    // restored below.
    const WindowPlace known = (*preferences)->settings.window;
    const auto place = [window] {
        return std::pair(window->state()->place, window->state()->scale);
    };
    watch_ = Watch(place, [window, preferences](const auto& seen) {
        const auto& [place, scale] = seen;
        preferences->update([&](Preferences& now) {
            WindowPlace& known = now.settings.window;
            // The size is stored whatever state the window is in, the place and scale just while
            // it is free.
            known.width = place.width, known.height = place.height;
            if (window->state()->is_free)
                known.top = place.y, known.left = place.x, known.scale = scale;
        });
    });
    WindowState state = *window->state();
    if (known.width > 0 && known.height > 0)
        state.place.width = known.width, state.place.height = known.height;
    constexpr double kOnNoScreen = -1e5;  // which leads to the middle of the pointer's one
    state.place.x = known.left.value_or(kOnNoScreen),
    state.place.y = known.top.value_or(kOnNoScreen);
    state.scale = known.scale.value_or(state.scale);
    window->set(state);
}

}  // namespace torvale
