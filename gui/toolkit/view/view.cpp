/*
 * Keeps the tree of boxes in step with the views that describe it, and builds, lays out and paints
 * again what has changed. `hold` matches new views with old boxes, so that a box and its motions
 * outlive a rebuild, and `become` builds a box when its view differs. In a frame the tree goes
 * through `refresh`, `layout`, `collect` and then `paint`, as each relies on what the one before
 * has left. `animate` and `clock` mark the phase under way, which `refresh` then repeats in the
 * next frame.
 */
#include "toolkit/view/view.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "toolkit/view/ui.h"

namespace torvale {

// Input gets an empty Reading, as a handler has nothing to run again when a cell changes later.
// The other phases pass their number along.
Now::Now(Box* box, Phase phase)
    : reader_(phase == Phase::input ? Reading() : Reading{box, int(phase)}) {
    doing = {box, phase};
}

void Box::cell_changed(int purpose) {
    const Phase phase{purpose};
    if (phase == Phase::build) rebuild();
    if (phase == Phase::layout) relayout();
    if (phase == Phase::paint) repaint();
    ui.stir();
}

// Children go first, while their parent is still whole. The Ui holds plain pointers to boxes, so
// they must be taken out here, and what was painted counts as lost so that the place is painted
// over.
Box::~Box() {
    children.clear();
    if (ui.focus_ == this) ui.focus_ = nullptr, ui.stale_flags_ = true;
    std::erase(ui.rivals_, this);
    std::erase(ui.hovered_, this);
    if (view->paints) ui.lost_ = ui.lost_.joined(painted_);
}

double Box::animate(std::string_view name, double target, Spring spring,
                    std::optional<double> from) {
    if (ui.still) return put(name, target), target;
    auto it = motions_.find(name);
    // Without `from` a new motion starts at rest on its target, so nothing moves the first time.
    if (it == motions_.end()) put(name, from.value_or(target)), it = motions_.find(name);
    auto [value, speed] = it->second.at(ui.now);
    // A new target starts from the present value and speed: one at 40 with a speed of 300 goes on
    // from there, without a jump.
    if (it->second.target != target)
        it->second = {ui.now, value, speed, target, spring};
    else if (std::abs(value - target) < 2e-3 && std::abs(speed) < 2e-2)
        return target;
    // Asks for one more frame. Once the value has settled, the return above skips this and the
    // frames stop.
    clock();
    return value;
}

double Box::clock() {
    // One bit for each phase, so a value read only while painting doesn't cause a build.
    moving_ |= 1u << unsigned(doing.phase);
    ui.stirred_ = true;
    return ui.now;
}

Color Box::animate(std::string_view name, Color target, Spring spring) {
    std::string part_of(name);
    // Each channel moves under a name of its own: 0x336699 gives three motions, towards 51, 102
    // and 153. A spring may pass its target, hence the clamp before they are joined again.
    auto side = [&](std::string part_of, uint32_t to) {
        uint32_t now = 0;
        for (int shift : {16, 8, 0}) {
            double part = animate(part_of + char('0' + shift), to >> shift & 255, spring);
            now |= uint32_t(std::clamp(std::lround(part), 0L, 255L)) << shift;
        }
        return now;
    };
    return {side(part_of + "-light", target.light), side(part_of + "-dark", target.dark),
            animate(part_of + "-alpha", target.alpha, spring),
            animate(part_of + "-dark-alpha", target.dark_alpha, spring)};
}

void Box::put(std::string_view name, double value, double speed) {
    // What moves never aims exactly there, so that `animate` takes it over wherever that leads.
    const double aim = speed == 0 ? value : std::nextafter(value, HUGE_VAL);
    motions_.insert_or_assign(std::string(name), Motion{ui.now, value, speed, aim, {1, 2}});
}

// Moves both ends alike, so the distance left and the speed stay as they are. An unknown name is
// ignored, unlike in `motion`.
void Box::shift(std::string_view name, double by) {
    if (auto it = motions_.find(name); it != motions_.end())
        it->second.from += by, it->second.target += by;
}

const Motion& Box::motion(std::string_view name) const {
    auto it = motions_.find(name);
    if (it == motions_.end()) throw std::runtime_error("nothing moves as " + std::string(name));
    return it->second;
}

double Box::value(std::string_view name) const {
    return motion(name).at(ui.now).first;
}

double Box::speed(std::string_view name) const {
    return motion(name).at(ui.now).second;
}

bool Box::focused() const {
    return ui.focus_ == this && ui.keyboard_;
}

// The cell is made at the first question, with the state of that moment. Focus in a box further
// inside counts too.
bool Box::has_focus() {
    if (!has_focus_) has_focus_ = std::make_unique<Cell<bool>>(holds(ui.focus_));
    return **has_focus_;
}

bool Box::hovered() {
    if (!hovered_)
        hovered_ = std::make_unique<Cell<bool>>(std::ranges::count(ui.hovered_, this) > 0);
    return **hovered_;
}

bool Box::holds(const Box* box) const {
    while (box && box != this)
        box = box->parent;
    return box != nullptr;
}

std::vector<Box*> Box::as_read() const {
    std::vector<Box*> all;
    // Two rounds keep the order within both groups: of A, B and C with only B read first, it gives
    // B, A, C.
    for (const bool first : {true, false})
        for (const auto& child : children)
            if (child->view->is_read_first == first) all.push_back(child.get());
    return all;
}

void Box::take_focus() {
    ui.set_focus(this);
}

void Box::rebuild() {
    stale_build_ = ui.stale_ = true;
    ui.stir();
}

void Box::repaint_at(double time) {
    if (repaints_at_ <= time) return;  // who paints then asks again
    repaints_at_ = time;
    // The box may be gone by then, so the timer holds it only weakly. `repaints_at_` is reset
    // before the repaint, or later requests would be taken for ones already made.
    ui.after(time - ui.now, [self = weak_from_this()] {
        const auto box = self.lock();
        if (!box) return;
        box->repaints_at_ = fill;
        box->repaint(), box->ui.stir();
    });
}

void Box::renew() {
    // Without `relayout` an equal offered size would give back the old layout.
    rebuild(), relayout(), repaint(), picture_.drop();
    for (auto& child : children)
        child->renew();
}

std::vector<Box::Slot> Box::flatten(const std::vector<View>& views) {
    std::vector<Slot> slots;
    for (const View& view : views) {
        if (view && !view->group) slots.push_back({view});
        if (!view || !view->group) continue;
        auto first = slots.size();
        for (const View& row : view->children())
            if (row) slots.push_back({row, {false, false}});
        // Of three rows the first gets the start edge and the last the end edge; a single row gets
        // both. A group without rows leaves no trace.
        if (slots.size() > first) slots[first].edge.first = slots.back().edge.last = true;
    }
    return slots;
}

std::shared_ptr<void> Box::kept(const std::string& name, std::type_index type) {
    // The first state under a name and type stays: later boxes get that one, and their own
    // `state_` isn't stored.
    return ui.kept_.try_emplace({name, type}, state_).first->second;
}

void Box::hold(std::vector<Slot> slots) {
    auto old = std::exchange(children, {});
    size_t next = 0, kept = 0;  // most lists keep their order: look there first
    for (Slot& slot : slots) {
        std::shared_ptr<Box> box;
        // Searches in a circle from just behind the last match. With A, B, C, D before and A, C, D
        // now, A is found at once, C after passing B, and D at once; B is left over.
        for (size_t n = 0; n < old.size() && !box; ++n) {
            auto& other = old[(next + n) % old.size()];
            // Boxes already taken are null here. One with another parent was summoned away by a
            // child built earlier in this loop.
            if (!other || other->parent != this || other->nth_ != slot.nth ||
                !other->view->same(*slot.view))
                continue;
            box = std::move(other);
            next += n + 1, ++kept;
        }
        if (!box && slot.view->roams) box = summon(slot.view);
        if (!box) box = std::make_shared<Box>(ui, this);
        box->nth_ = slot.nth;
        box->become(slot);
        children.push_back(std::move(box));
    }
    if (kept < old.size()) repaint();
    if (kept < old.size() || kept < slots.size()) relayout();
    // The leftovers live on until the frame ends, so that a roaming one can still be summoned by a
    // later build.
    for (auto& box : old)
        if (box) ui.removed_.push_back(std::move(box));
}

// Takes a roaming box from where it was. That place gets a new one, in case it's built once more.
std::shared_ptr<Box> Box::summon(const View& view) {
    auto box = ui.roaming_[view->key].lock();
    if (!box || !box->view->same(*view)) return nullptr;
    auto& others = box->parent->children;
    if (auto it = std::ranges::find(others, box); it != others.end()) {
        *it = std::make_shared<Box>(ui, box->parent);
        (*it)->view = box->view, (*it)->version = box->version;
        (*it)->rebuild();
    }
    // The whole subtree is renewed, as what its new surroundings offer may differ.
    box->parent = this;
    box->renew();
    return box;
}

void Box::become(const Slot& slot) {
    // Comes before the comparison, since a row's edge can change while its view stays equal, as
    // when another row is added behind the last.
    if (slot.edge != ListEdge{} || offered<ListEdge>()) offer(slot.edge);
    if (view && (view == slot.view || view->equals(*slot.view))) return;
    view = slot.view;
    if (view->roams) ui.roaming_[view->key] = weak_from_this();
    version = ++ui.versions_;
    repaint();
    relayout();
    build();
}

void Box::build() {
    // Cleared first, so that a rebuild asked for during the build isn't lost.
    stale_build_ = false;
    if (view->mounts) return;  // holds its children itself, in layout()
    view->offer(*this);
    Now now(this, Phase::build);
    hold(flatten(view->children()));
}

// What has changed or moves is built, laid out or painted again; parents first.
void Box::refresh() {
    // The marks are taken away here and set again by `clock` if the phase still finds something
    // moving; otherwise they lapse.
    const auto moves = [moving = std::exchange(moving_, 0u)](Phase phase) {
        return moving >> unsigned(phase) & 1;
    };
    if (moves(Phase::build)) stale_build_ = true;
    if (moves(Phase::layout)) relayout();
    if (moves(Phase::paint)) repaint();
    if (stale_build_) build();
    for (auto& child : children)
        child->refresh();
}

Size Box::layout(Size offered) {
    if (!stale_layout_ && offered == offered_) return size;
    offered_ = offered;
    Now now(this, Phase::layout);
    size = view->layout(*this, offered);
    // Cleared only afterwards, because a view that mounts calls `hold` during its layout, which
    // marks this very box stale.
    stale_layout_ = false;
    return size;
}

// Compares with what was last shown, adds what differs, and says whether anything did. What is
// warped may be seen anywhere in that area.
bool Box::collect(Point origin, Rect clip, Rect& damage, const Rect* warp) {
    // With an empty clip nothing is seen, so a box just hidden damages the place where it was
    // painted.
    if (hidden) clip = {};
    Rect place{at.x, at.y, size.width, size.height}, area = place.moved(origin);
    const Rect seen = (warp ? *warp : area.grown(view->bleed)).cut(clip);
    // Who paints what is below it once more, in another way, needs all of it as it is now.
    const Rect looked_at = hidden ? Rect() : view->looks_at(*this).moved({area.x, area.y});
    if (!looked_at.empty() && (looked_at != looked_at_ || !damage.cut(looked_at).empty()))
        ++below, damage = damage.joined(looked_at);
    looked_at_ = looked_at;
    // Compares the size before `shown_` is replaced below. `changed` means that the box's own
    // picture is out of date; `moved` matters only to the pictures of those around it.
    bool changed = std::exchange(stale_paint_, false) ||
                   std::exchange(was_hidden_, hidden) != hidden ||
                   Size{shown_.width, shown_.height} != size;
    bool moved = std::exchange(shown_, place) != place;
    const Point origin_now{area.x, area.y};
    // Also notices when only a parent has moved: a box at 10 in a list that goes from 0 to -20 is
    // now at -10, though its own `at` is the same. Both the old and the new place are then
    // damaged.
    const bool moves = std::exchange(painted_at_, origin_now) != origin_now;
    if ((view->paints || layered) && (changed || moves || seen != painted_))
        damage = damage.joined(painted_).joined(seen);
    painted_ = seen;
    if (view->clips) clip = clip.cut(area);
    if (warped && !warp) warp = &seen;
    // `|=` still visits the remaining children after a change, which each need their records
    // updated.
    for (auto& child : children)
        changed |= child->collect({area.x, area.y}, clip, damage, warp);
    if (changed) picture_.drop();
    if (changed && layered) damage = damage.joined(seen);
    return changed || moved;
}

void Box::paint(Canvas& canvas) {
    // Empty damage means that everything is painted. A box outside the damage is still entered if
    // it has children and no layer, as they may reach beyond it.
    bool outside = !canvas.damage.empty() && canvas.damage.cut(painted_).empty();
    if (hidden || (outside && (layered || children.empty()))) return;
    if (layered && area().empty()) return;
    Now now(this, Phase::paint);
    canvas.move(at);
    if (view->clips) canvas.save(), canvas.clip(area());
    if (layered) {
        // A layer is recorded again only after `collect` has dropped its picture or when dark mode
        // differs; otherwise the old one is replayed, wherever the box is now.
        if (!picture_ || dark_ != canvas.dark)
            picture_.record(size, canvas.scale, [&](Canvas& own) {
                own.dark = dark_ = canvas.dark;
                view->paint(*this, own);
            });
        canvas.picture(picture_, {0, 0});
    } else {
        picture_.drop();
        view->paint(*this, canvas);
    }
    if (view->clips) canvas.restore();
    // `restore` only goes back to the `save` made after the move, so the move itself is undone
    // here.
    canvas.move({-at.x, -at.y});
}

}  // namespace torvale
