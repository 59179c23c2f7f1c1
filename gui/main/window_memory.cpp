#include "main/window_memory.h"

#include <utility>

namespace torvale {

WindowMemory::WindowMemory(Window* window, Cell<Preferences>* preferences) {
    const WindowPlace known = (*preferences)->settings.window;
    const auto place = [window] {
        return std::pair(window->state()->place, window->state()->scale);
    };
    watch_ = Watch(place, [preferences](const auto& seen) {
        const auto& [place, scale] = seen;
        preferences->update([&](Preferences& now) {
            now.settings.window = {.width = place.width,
                                   .height = place.height,
                                   .top = place.y,
                                   .left = place.x,
                                   .scale = scale};
        });
    });
    if (known.width <= 0 || known.height <= 0) return;
    WindowState state = *window->state();
    state.place.width = known.width, state.place.height = known.height;
    if (known.left && known.top) {
        state.place.x = *known.left, state.place.y = *known.top;
        state.scale = known.scale.value_or(state.scale);
    }
    window->set(state);
}

}  // namespace torvale
