/*
 * Runs a sliding puzzle in a dialog and gives back the ticket for a solved one. Picture, slider
 * and status line share one Check: load fills it with a puzzle, the slider writes the position and
 * the track of the movement into it, and verify sends both to the account. A refused answer brings
 * another puzzle, while an accepted one ends the wait in check_person. That wait also ends when
 * the dialog's closure is destroyed, and the ticket is then empty unless one was stored before.
 * Positions are in the puzzle's own units and are scaled only for painting and dragging.
 */
#include "screens/check_dialog.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <memory>

#include "account/puzzle.h"
#include "async/event.h"
#include "async/loop.h"
#include "async/task_slot.h"
#include "kit/floating/dialog.h"
#include "kit/glyphs/glyphs.h"
#include "texts/account.h"
#include "texts/texts.h"
#include "toolkit/boxes/arrange.h"
#include "toolkit/boxes/text.h"
#include "toolkit/view/ui.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kSolvedIsSeen = 400ms;

struct Pictures {
    Puzzle puzzle;
    Picture background, piece;
};

// Held jointly by check_person and the dialog's Closing. Tasks and widgets have a bare pointer to
// it, so they rely on one of those two being there.
struct Check {
    enum Phase : uint8_t { Loading, Ready, Verifying, Failed, Solved, Broken };

    // Failed counts as well, since load has by then put a fresh puzzle in place of the refused
    // one.
    bool can_slide() const { return (*phase == Ready || *phase == Failed) && *pictures; }

    Account* account;
    CheckPurpose purpose;
    Cell<Phase> phase = {};
    Cell<std::shared_ptr<const Pictures>> pictures = {};  // null: none yet
    Cell<double> x = {};                                  // of the piece
    PuzzleTrack track = {};
    std::optional<std::string> ticket = {};
    Event is_over = {};
    // Declared last and therefore destroyed first, while the members that its task uses still
    // exist.
    TaskSlot work = {};
};

// With has_failed the phase is left at Verifying until the new puzzle is there and then becomes
// Failed, so the user gets to read why the picture changed. Without it the phase goes through
// Loading to Ready.
Task<> load(Check* check, bool has_failed) {
    if (!has_failed) check->phase = Check::Loading;
    // Position and track belong to the old puzzle, so all three are reset together before the
    // first wait; without pictures nothing can be slid meanwhile.
    check->pictures = std::shared_ptr<const Pictures>();
    check->x = 0;
    check->track.clear();
    const auto answer = co_await check->account->get_check(check->purpose);
    auto puzzle = answer ? Puzzle::read(*answer) : std::nullopt;
    if (puzzle) {
        const auto pictures = std::make_shared<Pictures>();
        pictures->background = Picture::decode(puzzle->background);
        pictures->piece = Picture::decode(puzzle->piece);
        // Moved only after both pictures are decoded, as they are read from the same puzzle.
        pictures->puzzle = *std::move(puzzle);
        // Published only if both pictures could be decoded. Otherwise the cell stays null, which
        // the phase below turns into Broken.
        if (pictures->background && pictures->piece) check->pictures = pictures;
    }
    check->phase = !*check->pictures ? Check::Broken : has_failed ? Check::Failed : Check::Ready;
}

// Needs pictures, which finish ensures by being called only after can_slide. Setting Verifying at
// once locks the slider, so that the position can't change while the answer is awaited.
Task<> verify(Check* check) {
    check->phase = Check::Verifying;
    auto ticket = co_await check->account->pass_check({.id = (*check->pictures)->puzzle.id,
                                                       .x = std::llround(*check->x),
                                                       .track = check->track.points()});
    if (ticket) {
        check->phase = Check::Solved;
        co_await sleep(kSolvedIsSeen);
        // Has to be stored before the event is set, because check_person reads it after waking.
        check->ticket = *std::move(ticket);
        check->is_over.set();
        co_return;
    }
    // Only these two codes mean a wrong answer and lead to another try. After any other error the
    // old pictures stay but can't be slid, and the user has to ask for a new puzzle.
    const auto* refusal = ticket.error().find<ServiceRefusal>();
    if (refusal && (refusal->code == "CAPTCHA_FAILED" || refusal->code == "VALIDATION_FAILED"))
        co_await load(check, true);
    else
        check->phase = Check::Broken;
}

struct PuzzlePicture {
    Check* check;

    struct State {
        double ratio = 0.5;  // of the last picture; most are alike
    };
    // Keeps the last known ratio while there are no pictures, so the dialog doesn't change its
    // height on each reload. Before the first puzzle, a width of 320 gives a height of 160.
    Size layout(Box& box, Size offered) const {
        auto& s = box.state<State>();
        if (const auto& pictures = *check->pictures)
            s.ratio = double(pictures->puzzle.height) / double(pictures->puzzle.width);
        return {offered.width, offered.width * s.ratio};
    }
    void paint(Box& box, Canvas& canvas) const {
        const Theme& t = theme();
        canvas.save();
        canvas.clip(Path::box(box.area(), 8, 8));
        if (const auto& pictures = *check->pictures) {
            const Puzzle& puzzle = pictures->puzzle;
            // With a puzzle 300 wide in a box of 360 the scale is 1.2, so a piece at 50 is painted
            // at 60.
            const double scale = box.size.width / double(puzzle.width);
            canvas.stretched(pictures->background, box.area());
            canvas.stretched(pictures->piece, {*check->x * scale, double(puzzle.piece_y) * scale,
                                               double(puzzle.piece_width) * scale,
                                               double(puzzle.piece_height) * scale});
        } else {
            // While a refused puzzle is being replaced the phase is Verifying, and this says that
            // it loads.
            const std::string text =
                *check->phase == Check::Broken ? texts::no_puzzle() : texts::loading();
            const TextStyle style = scaled(type::footnote);
            const double width = std::min(text_width(text, style), box.size.width);
            canvas.fill(box.area(), t.track);
            canvas.text(text,
                        {(box.size.width - width) / 2, (box.size.height - style.line) / 2, width,
                         style.line},
                        style, t.soft);
        }
        canvas.restore();
    }
};

// Slides the piece. Only its handle can be dragged; keys move it in small steps.
struct PuzzleSlider {
    static constexpr bool presses = true;
    static constexpr double side = 44;
    Check* check;
    std::string name = texts::puzzle_slider();
    std::function<void()> on_tap = [] {};  // so that it can have the focus

    struct State {
        bool is_new = true, is_held = false, is_dragged = false;
        double from = 0;
    };

    Access access(Box&) const {
        return {.role = Role::slider,
                .name = name,
                .value = std::to_string(std::llround(*check->x)),
                .enabled = check->can_slide(),
                .most = range()};
    }
    // The 1 stands in while there is no puzzle, so that handle doesn't divide by zero; the
    // position is 0 then and the handle rests at the left.
    double range() const {
        return *check->pictures ? double((*check->pictures)->puzzle.range()) : 1;
    }
    // The handle's left edge covers the width less its own side. In a box of 344 with a range of
    // 200, position 100 puts it at 150.
    Rect handle(const Box& box) const {
        return {*check->x / range() * (box.size.width - side), 0, side, side};
    }

    Size layout(Box& box, Size offered) const {
        // Takes the focus on the first layout only, so that the keys work at once and later
        // layouts don't steal the focus back.
        if (std::exchange(box.state<State>().is_new, false)) box.take_focus();
        return {offered.width, side};
    }
    void paint(Box& box, Canvas& canvas) const {
        const Theme& t = theme();
        const Rect knob = handle(box);
        canvas.fill(box.area(), t.track, side / 2);
        // The hint is centred in the room right of the handle and goes as soon as the piece has
        // left the start.
        if (*check->x == 0) {
            const std::string hint = texts::drag_right();
            const double room = box.size.width - side;
            const TextStyle style = scaled(type::footnote);
            const double width = std::min(text_width(hint, style), room);
            canvas.text(hint,
                        {side + (room - width) / 2, (side - style.line) / 2, width, style.line},
                        style, t.soft);
        }
        const bool has_focus = box.has_focus(), is_solved = *check->phase == Check::Solved;
        canvas.fill(knob, t.pop, side / 2);
        canvas.frame(knob, has_focus || is_solved ? t.primary : t.outline, has_focus ? 2 : 1,
                     side / 2);
        canvas.glyph(glyphs::left_right, knob.grown(-10), t.text);
    }

    // Shared by keys and dragging. The first movement after a refusal takes the message away by
    // going back to Ready. Keys have no press to begin the track, so it is begun here, before the
    // position changes.
    void slide_to(Box& box, double x, bool by_key) const {
        if (*check->phase == Check::Failed) check->phase = Check::Ready;
        if (!check->track.has_begun()) check->track.begin(*check->x, box.ui.now);
        check->x = std::clamp(x, 0.0, range());
        check->track.move(*check->x, box.ui.now, by_key);
    }
    // Does nothing at the start position or without a track, so a tap key pressed before any
    // movement sends no answer.
    void finish(Box& box) const {
        if (*check->x == 0 || !check->track.has_begun()) return;
        check->track.end(*check->x, box.ui.now);
        check->work.start(verify(check));
    }

    // Steps are in puzzle units: 2, or 10 with shift. Tap keys submit, as letting go of the handle
    // does.
    Claim press_key(Box& box, const Input& input) const {
        if (!check->can_slide()) return Claim::no;
        if (input.is_tap_key()) return finish(box), Claim::sure;
        const double step = input.shift ? 10 : 2;
        if (input.text == "Right" || input.text == "Up")
            slide_to(box, *check->x + step, true);
        else if (input.text == "Left" || input.text == "Down")
            slide_to(box, *check->x - step, true);
        else if (input.text == "Home")
            slide_to(box, 0, true);
        else if (input.text == "End")
            slide_to(box, range(), true);
        else
            return Claim::no;
        return Claim::sure;
    }
    Claim press(Box& box, const Input& input) const {
        auto& s = box.state<State>();
        if (input.kind == Input::press) {
            // Resets is_dragged for the new gesture, but keeps is_new false, or the next layout
            // would take the focus again.
            s = {.is_new = false,
                 .is_held = check->can_slide() && handle(box).holds(input.at),
                 .from = *check->x};
            if (s.is_held) check->track.begin(*check->x, box.ui.now);
            return s.is_held ? Claim::maybe : Claim::no;
        }
        // Asked again on each event, since a new puzzle may have begun to load while the handle
        // was held.
        if (!s.is_held || !check->can_slide()) return Claim::no;
        if (input.kind == Input::drag) {
            // Sticky: once the pointer has been more than 2 away, coming back near the start still
            // counts as dragging. Until then the claim is only a maybe.
            s.is_dragged |= std::abs(input.moved.x) > 2;
            if (!s.is_dragged) return Claim::maybe;
            // Reckoned from where the press began and not from the last event, so clamping at an
            // end loses nothing. It is the inverse of handle: with 300 to travel and a range of
            // 200, moving 150 adds 100.
            slide_to(box, s.from + input.moved.x / (box.size.width - side) * range(), false);
            return Claim::sure;
        }
        s.is_held = false;
        if (*check->x == 0) check->track.clear();  // the next one begins anew
        finish(box);
        return Claim::sure;
    }
};

// The frame has the same height with or without words, so the dialog keeps its size when a message
// comes or goes.
View status(Check::Phase phase) {
    const Theme& t = theme();
    const std::pair<std::string, Color> line = [&]() -> std::pair<std::string, Color> {
        switch (phase) {
            case Check::Verifying:
                return {texts::checking_puzzle(), t.soft};
            case Check::Failed:
                return {texts::not_quite(), t.mark};
            case Check::Solved:
                return {texts::solved(), t.primary};
            case Check::Broken:
                return {texts::no_puzzle(), t.mark};
            case Check::Loading:
            case Check::Ready:
                break;
        }
        return {};
    }();
    return Frame{.width = fill,
                 .height = 24,
                 .align = {0, 0.5},
                 .child = Text{line.first, type::footnote, line.second}};
}

// Goes with the dialog, however that was closed.
struct Closing {
    explicit Closing(std::shared_ptr<Check> c) : check(std::move(c)) {}
    // Wakes check_person when the last copy of the dialog's closure goes, which covers cancelling
    // too.
    ~Closing() { check->is_over.set(); }
    const std::shared_ptr<Check> check;
};

// The closure must keep closing itself, not just the Check, as its lifetime tells when the dialog
// is gone.
View dialog(std::shared_ptr<const Closing> closing) {
    return [closing] {
        Check* check = closing->check.get();
        const bool is_busy = *check->phase == Check::Loading || *check->phase == Check::Verifying;
        // Offered only when not busy; a null action is given otherwise, so no load starts over one
        // that is running.
        const auto renew = [check] { check->work.start(load(check, false)); };
        const Text hint{texts::solve_by_keys(), type::footnote, theme().soft, any_lines};
        return Dialog{
            .title = texts::security_check(),
            .text = texts::how_to_solve(),
            .content = Frame{.width = fill,
                             .top = 12,
                             .child = Column{.gap = 12,
                                             .children = {PuzzlePicture{check}, PuzzleSlider{check},
                                                          hint, status(*check->phase)}}},
            .actions = {{texts::new_puzzle(), is_busy ? nullptr : std::function<void()>(renew),
                         false, false},
                        {texts::cancel()}},
        };
    };
}

}  // namespace

Task<std::optional<std::string>> check_person(Floats* floats, Account* account,
                                              CheckPurpose purpose) {
    const std::shared_ptr<Check> check(new Check{.account = account, .purpose = purpose});
    check->work.start(load(check.get(), false));
    // No reference to the Closing is kept here. One would keep it alive and the wait below would
    // not end when the user closes the dialog.
    const size_t key = floats->show(dialog(std::make_shared<Closing>(check)));
    co_await check->is_over.wait();
    floats->close(key);
    co_return check->ticket;
}

}  // namespace torvale
