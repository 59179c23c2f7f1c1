/*
 * Turns Qt's key and input method events into inputs of the Ui, and tells the input method in
 * return what is being written. While something is written, text that can be printed goes in as
 * typed; other keys go by their names. The Ui's places count bytes of UTF-8 and Qt's count units
 * of UTF-16, so they are converted on the way. The last key released and the last state told are
 * kept, to compare the next ones with them.
 */
#include "toolkit/shell/keyboard.h"

#include <QGuiApplication>
#include <QInputMethod>
#include <QKeyEvent>
#include <algorithm>
#include <map>
#include <string>

namespace torvale {
namespace {

std::string name_of(const QKeyEvent& key) {
    static const std::map<int, std::string> names{
        {Qt::Key_Tab, "Tab"},       {Qt::Key_Backtab, "Backtab"},
        {Qt::Key_Return, "Enter"},  {Qt::Key_Enter, "Enter"},
        {Qt::Key_Space, "Space"},   {Qt::Key_Escape, "Escape"},
        {Qt::Key_Back, "Escape"},   {Qt::Key_PageDown, "PageDown"},
        {Qt::Key_PageUp, "PageUp"}, {Qt::Key_Left, "Left"},
        {Qt::Key_Right, "Right"},   {Qt::Key_Up, "Up"},
        {Qt::Key_Down, "Down"},     {Qt::Key_Home, "Home"},
        {Qt::Key_End, "End"},       {Qt::Key_Backspace, "Backspace"},
        {Qt::Key_Delete, "Delete"}, {Qt::Key_Menu, "Menu"}};
    // Has to come before the lookup, which would name it Left.
    if (key.key() == Qt::Key_Left && key.modifiers() & Qt::AltModifier) return "Escape";
    if (const auto it = names.find(key.key()); it != names.end()) return it->second;
    if (key.key() >= Qt::Key_A && key.key() <= Qt::Key_Z) return {char(key.key())};
    return {};
}

}  // namespace

// In "aé😀", place 3 behind the "é" gives 2, and place 7 at the end gives 4, as the last character
// takes two units.
int units_before(const std::string& text, size_t place) {
    return int(QString::fromUtf8(text.data(), qsizetype(place)).size());
}

void Keyboard::press(Ui& ui, const QKeyEvent& key, double time) {
    const auto commands = Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier;
    const QString text = key.text();
    // Enter, Tab and Backspace have no text that can be printed, so they go on to their names
    // below. A plain blank is typed here instead of being named Space.
    if (ui.writing() && !(key.modifiers() & commands) && !text.isEmpty() && text[0].isPrint()) {
        const std::string typed = text.toStdString();
        ui.input({.kind = Input::type, .text = typed, .time = time});
        return;
    }
    // X11 may tell of a repetition as a press of its own, in the moment of a release.
    const bool has_time = key.timestamp() != 0;  // a remote control may tell none
    const bool repeats =
        key.isAutoRepeat() || (has_time && Stroke{key.key(), key.timestamp()} == released_);
    const std::string name = name_of(key);
    // A key that is held must not set off the same thing again and again, but in a text it may
    // repeat.
    if (repeats && (name == "Enter" || name == "Space") && !ui.writing()) return;
    const bool control = key.modifiers() & Qt::ControlModifier;
    // A letter counts only with control, as a command, and a key without a name ends here.
    if (name.empty() || (name.size() == 1 && !control)) return;
    ui.input({.kind = Input::key,
              .text = name,
              .time = time,
              .shift = bool(key.modifiers() & Qt::ShiftModifier),
              .control = control});
}

void Keyboard::release(const QKeyEvent& key) {
    released_ = {key.key(), key.timestamp()};
}

void Keyboard::write(Ui& ui, const QInputMethodEvent& event) {
    const std::string done = event.commitString().toStdString();
    const std::string open = event.preeditString().toStdString();
    size_t caret = open.size();
    for (const auto& attribute : event.attributes())
        if (attribute.type == QInputMethodEvent::Cursor)
            caret = size_t(event.preeditString().left(attribute.start).toUtf8().size());
    const auto writing = ui.writing();
    const bool corrects = event.replacementLength() > 0 && writing && writing->can_change;
    if (corrects) {
        const auto text = QString::fromStdString(writing->text);
        // The start counts from the caret: in "helo" with the caret at 4, a start of -4 and a
        // length of 4 select the whole word, and "hello" then takes its place as typed.
        const auto start = units_before(writing->text, writing->caret) + event.replacementStart();
        const auto place = [&](int units) { return size_t(text.left(units).toUtf8().size()); };
        // For a negative number, left() would give the whole text, so such a place becomes 0.
        ui.input({.kind = Input::select,
                  .anchor = place(std::max(start, 0)),
                  .caret = place(std::max(start + event.replacementLength(), 0))});
    }
    if (!done.empty() || corrects) ui.input({.kind = Input::type, .text = done});
    // Sent even when nothing is open, since an empty text ends what was composed before. It has to
    // come last, as typing clears what is composed.
    ui.input({.kind = Input::compose, .text = open, .caret = caret});
}

void Keyboard::answer(const Ui& ui, QInputMethodQueryEvent& question) const {
    const auto writing = ui.writing();
    const bool takes = writing && writing->can_change;
    const auto tell = [&](Qt::InputMethodQuery query, const QVariant& value) {
        if (question.queries() & query) question.setValue(query, value);
    };
    tell(Qt::ImEnabled, takes);
    if (!takes) return;
    const Rect& place = writing->place;
    const int anchor = units_before(writing->text, writing->anchor);
    const int caret = units_before(writing->text, writing->caret);
    const auto text = QString::fromStdString(writing->text);
    Qt::InputMethodHints hints = Qt::ImhNone;
    if (writing->secret) hints |= Qt::ImhHiddenText;
    if (writing->secret || writing->is_sensitive) hints |= Qt::ImhSensitiveData;
    if (writing->has_lines) hints |= Qt::ImhMultiLine;
    const QRectF line(place.x, place.y, std::max(place.width, 1.0), place.height);  // never empty
    tell(Qt::ImCursorRectangle, line);
    tell(Qt::ImAnchorRectangle, line);
    tell(Qt::ImHints, int(hints));
    tell(Qt::ImSurroundingText, text);
    tell(Qt::ImCursorPosition, caret);
    tell(Qt::ImAnchorPosition, anchor);
    tell(Qt::ImCurrentSelection, text.mid(std::min(anchor, caret), std::abs(anchor - caret)));
}

void Keyboard::follow(const Ui& ui) {
    auto now = ui.writing();
    if (now == told_) return;
    told_ = std::move(now);
    // Makes the input method ask for everything again, which answer() then tells it.
    QGuiApplication::inputMethod()->update(Qt::ImQueryAll);
}

}  // namespace torvale
