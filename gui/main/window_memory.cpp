#include "main/window_memory.h"

namespace torvale {

WindowMemory::WindowMemory(Window* window, Cell<Preferences>* preferences) {
    const WindowPlace known = (*preferences)->settings.window;
    const auto remember = [preferences](const Rect& place) {
        preferences->update([&](Preferences& now) {
            now.settings.window = {.width = place.width,
                                   .height = place.height,
                                   .top = place.y,
                                   .left = place.x,
                                   .scale = {}};
        });
    };
    watch_ = Watch([window] { return window->state()->place; }, remember);
    if (known.width > 0 && known.height > 0) {
        WindowState state = *window->state();
        state.place = {known.left.value_or(state.place.x), known.top.value_or(state.place.y),
                       known.width, known.height};
        window->set(state);
    }
}

}  // namespace torvale
