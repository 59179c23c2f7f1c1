/*
 * Shows the boxes of a Ui to screen readers through Qt's accessibility, as a tree of items that
 * mirrors what ui_.access() returns. No item is made until Qt asks find_root for the root of a
 * window; from then on follow() runs update() while accessibility is active. An update takes the
 * new tree into the items of the last one, matched by the address of their box, tells Qt the
 * differences and sweeps out items that weren't met again. What a reader does goes the other way,
 * from an item to ui_.act() or ui_.select().
 */
#include "toolkit/shell/reader.h"

#include <QAccessible>
#include <QGuiApplication>
#include <QWindow>
#include <algorithm>
#include <utility>
#include <vector>

#include "toolkit/canvas/breaks.h"
#include "toolkit/shell/keyboard.h"

namespace torvale {
namespace {

// Without a default case a compiler can warn of a role that's missing here. The return after the
// switch is for values outside the enumeration.
QAccessible::Role qt(Role role) {
    switch (role) {
        case Role::none:
        case Role::group:
            return QAccessible::Grouping;
        case Role::window:
            return QAccessible::Window;
        case Role::text:
            return QAccessible::StaticText;
        case Role::heading:
            return QAccessible::Heading;
        case Role::image:
            return QAccessible::Graphic;
        case Role::link:
            return QAccessible::Link;
        case Role::button:
            return QAccessible::Button;
        case Role::toggle:
            return QAccessible::CheckBox;
        case Role::option:
            return QAccessible::RadioButton;
        case Role::field:
            return QAccessible::EditableText;
        case Role::list:
            return QAccessible::List;
        case Role::row:
            return QAccessible::ListItem;
        case Role::tab:
            return QAccessible::PageTab;
        case Role::menu:
            return QAccessible::PopupMenu;
        case Role::menu_item:
            return QAccessible::MenuItem;
        case Role::dialog:
            return QAccessible::Dialog;
        case Role::progress:
            return QAccessible::ProgressBar;
        case Role::slider:
            return QAccessible::Slider;
    }
    return QAccessible::NoRole;
}

// The end of the character that as many units of UTF-16 reach into.
size_t place_after(const std::string& text, int units) {
    // For "a", an emoji of two units and "b", one unit gives place 1, while two and three units
    // both give 5, as the emoji's four bytes are taken whole. Zero or less gives 0, too many units
    // give the end of the text.
    size_t place = 0;
    while (place < text.size() && units > 0) {
        const size_t next = next_character(text, place);
        // Counted within this one character, so the text before it isn't gone through again at
        // each step.
        units -= units_before(text.substr(place, next - place), next - place);
        place = next;
    }
    return place;
}

}  // namespace

// What Qt sees of one box. take() refills access, children and parent_item with each update, while
// rect() and writing() ask the box itself at the time of the call. Qt's registry owns the items,
// so they're deleted through it, and the pointers between them hold no ownership.
class ReaderBridge::Item final : public QAccessibleInterface,
                                 public QAccessibleActionInterface,
                                 public QAccessibleTextInterface,
                                 public QAccessibleValueInterface {
  public:
    Item(ReaderBridge& bridge, Item* parent) : parent_item(parent), bridge_(bridge) {}

    // Weak, as Qt may still ask an item whose box is gone. Whatever needs the box locks it first
    // and has an answer for when that fails.
    std::weak_ptr<Box> box;
    Access access;
    Item* parent_item;
    std::vector<Item*> children;
    // The writing as of the last update. take() compares it with the present one to find moves of
    // the caret and the selection.
    Writing told;
    // The update that met this item last. One that lags behind the bridge's round_ is swept out.
    unsigned round = 0;

    bool isValid() const override { return !box.expired(); }
    // Just the root stands for a QObject, so Qt can find it through the factory. The others have
    // none and are registered by hand in take().
    QObject* object() const override { return parent_item ? nullptr : &bridge_.window_; }
    QWindow* window() const override { return &bridge_.window_; }
    QAccessibleInterface* focusChild() const override { return bridge_.focus_; }
    QAccessibleInterface* childAt(int x, int y) const override {
        // From the last child to the first, so that of those that overlap the later one is found.
        // Both the point and rect() are in places of the screen.
        for (auto it = children.rbegin(); it != children.rend(); ++it)
            if ((*it)->rect().contains(x, y)) return *it;
        return nullptr;
    }
    QAccessibleInterface* parent() const override {
        if (parent_item) return parent_item;
        return QAccessible::queryAccessibleInterface(qApp);
    }
    QAccessibleInterface* child(int index) const override {
        return index >= 0 && index < childCount() ? children[size_t(index)] : nullptr;
    }
    int childCount() const override { return int(children.size()); }
    int indexOfChild(const QAccessibleInterface* child) const override {
        const auto it = std::ranges::find(children, child);
        return it == children.end() ? -1 : int(it - children.begin());
    }
    QString text(QAccessible::Text which) const override {
        if (which == QAccessible::Name)
            return parent_item ? QString::fromStdString(access.name) : bridge_.window_.title();
        if (which == QAccessible::Description) return QString::fromStdString(access.details);
        return which == QAccessible::Value ? QString::fromStdString(access.value) : QString();
    }
    void setText(QAccessible::Text, const QString&) override {}
    QRect rect() const override {
        const auto own = box.lock();
        if (!own) return {};
        // From the box's own place to one in the window, then outward to whole units: 0.4 to 10.6
        // becomes 0 to 11.
        const Rect area = own->area().moved(own->origin());
        const QRect inside = QRectF(area.x, area.y, area.width, area.height).toAlignedRect();
        return {bridge_.window_.mapToGlobal(inside.topLeft()), inside.size()};
    }
    QAccessible::Role role() const override { return qt(access.role); }
    QAccessible::State state() const override {
        QAccessible::State state;
        const auto own = box.lock();
        state.disabled = !access.enabled;
        // A tab that's on is told as selected, and then not as checked. Other roles that are on
        // are checked and thereby checkable, even if they're neither toggle nor option.
        state.selected = access.role == Role::tab && access.checked;
        state.checked = access.checked && !state.selected;
        state.checkable =
            access.role == Role::toggle || access.role == Role::option || state.checked;
        state.focusable = own && (own->view->presses || own->view->writes);
        state.focused = this == bridge_.focus_;
        state.active = !parent_item && bridge_.window_.isActive();
        if (access.role == Role::field) {
            const Writing now = writing();
            state.editable = now.can_change, state.readOnly = !now.can_change;
            state.passwordEdit = now.secret, state.multiLine = now.has_lines;
            state.selectableText = true;
        }
        return state;
    }
    void* interface_cast(QAccessible::InterfaceType type) override {
        // The caller gets a bare void pointer and takes it for the interface it asked for. Each
        // base lies at its own address within the item, so the cast has to name exactly that base.
        if (type == QAccessible::ActionInterface && parent_item)
            return static_cast<QAccessibleActionInterface*>(this);
        if (type == QAccessible::TextInterface && access.role == Role::field)
            return static_cast<QAccessibleTextInterface*>(this);
        if (type == QAccessible::ValueInterface && access.role == Role::slider)
            return static_cast<QAccessibleValueInterface*>(this);
        return nullptr;
    }

    QStringList actionNames() const override {
        const auto own = box.lock();
        // A box that both presses and writes offers the press.
        if (own && own->view->presses) return {pressAction()};
        if (own && own->view->writes) return {setFocusAction()};
        return {};
    }
    void doAction(const QString&) override {
        // The name isn't looked at, since actionNames() offers one action at most.
        if (const auto own = box.lock()) bridge_.ui_.act(*own);
    }
    QStringList keyBindingsForAction(const QString&) const override { return {}; }

    Writing writing() const {
        const auto own = box.lock();
        // A box that's gone or doesn't write gives a default Writing, so the text methods below
        // need no check of their own.
        return own && own->view->writes ? own->view->writing(*own) : Writing();
    }
    QString written() const { return QString::fromStdString(writing().text); }
    void selection(int, int* start, int* end) const override {
        // The anchor may come after the caret, as when text is selected backwards: anchor 5 and
        // caret 2 give a start at 2 and an end at 5, each then counted in units of UTF-16.
        const Writing now = writing();
        *start = units_before(now.text, std::min(now.anchor, now.caret));
        *end = units_before(now.text, std::max(now.anchor, now.caret));
    }
    int selectionCount() const override {
        const Writing now = writing();
        return now.anchor != now.caret;
    }
    int cursorPosition() const override {
        const Writing now = writing();
        return units_before(now.text, now.caret);
    }
    QString text(int start, int end) const override { return written().mid(start, end - start); }
    int characterCount() const override { return int(written().size()); }
    QRect characterRect(int) const override { return rect(); }
    int offsetAtPoint(const QPoint&) const override { return -1; }
    // The whole text is one run without attributes, so a reader that goes from run to run is
    // through after one.
    QString attributes(int, int* start, int* end) const override {
        *start = 0, *end = characterCount();
        return {};
    }
    void addSelection(int start, int end) override {
        const auto own = box.lock();
        const std::string text = writing().text;
        // The first place becomes the anchor, the second the caret. Both are turned into bytes of
        // the same copy of the text. Equal places just set the caret, which is how
        // setCursorPosition() and removeSelection() work.
        if (own) bridge_.ui_.select(*own, place_after(text, start), place_after(text, end));
    }
    void removeSelection(int) override { setCursorPosition(cursorPosition()); }
    void setSelection(int, int start, int end) override { addSelection(start, end); }
    void setCursorPosition(int place) override { addSelection(place, place); }
    void scrollToSubstring(int, int) override {}

    QVariant currentValue() const override {
        // The value is kept as text; one that isn't a plain number reads as 0.
        return QString::fromStdString(access.value).toDouble();
    }
    void setCurrentValue(const QVariant&) override {}  // it's slid by keys
    QVariant minimumValue() const override { return 0.0; }
    QVariant maximumValue() const override { return access.most; }
    QVariant minimumStepSize() const override { return 1.0; }

  private:
    ReaderBridge& bridge_;
};

namespace {

// Qt hands the factory nothing but the object, so this leads from a window to its bridge.
std::map<const QObject*, ReaderBridge*> bridges;  // of all windows

QAccessibleInterface* find_root(const QString&, QObject* object) {
    const auto it = bridges.find(object);
    // Null for objects that aren't ours lets Qt go on to its other factories.
    return it == bridges.end() ? nullptr : it->second->root();
}

}  // namespace

ReaderBridge::ReaderBridge(QWindow& window, Ui& ui) : window_(window), ui_(ui) {
    // The static makes this run once, however many windows there are.
    static const bool installed = (QAccessible::installFactory(find_root), true);
    (void)installed;
    bridges[&window] = this;
    QAccessible::installActivationObserver(this);
}

ReaderBridge::~ReaderBridge() {
    // The bridge has to be out of reach of Qt's calls before its items go: first as an observer,
    // then for find_root. The items refer to the bridge, so they're deleted while it still stands.
    QAccessible::removeActivationObserver(this);
    bridges.erase(&window_);
    for (const auto& [box, item] : items_)
        QAccessible::deleteAccessibleInterface(QAccessible::uniqueId(item));
}

QAccessibleInterface* ReaderBridge::root() {
    if (!root_) update();
    return root_;
}

void ReaderBridge::accessibilityActiveChanged(bool active) {
    // The tree may be out of date, as follow() skips updates while no reader is active. Without a
    // root there's nothing to refresh, and root() builds it when asked.
    if (active && root_) update();
}

void ReaderBridge::follow() {
    if (QAccessible::isActive() && root_) update();
}

// Marks and sweeps: take() stamps the items it meets with the new round, and those with an older
// one leave the map. They're deleted after Qt has heard of it, and the focus is told last, when
// the tree is settled.
void ReaderBridge::update() {
    ++round_;
    root_ = take(ui_.access(), nullptr);
    std::vector<Item*> gone;
    std::erase_if(items_, [&](const auto& item) {
        if (item.second->round == round_) return false;
        gone.push_back(item.second);
        return true;
    });
    Item* focus = nullptr;
    // The root is left out, as it stands for the window and not for something within it.
    for (const auto& [box, item] : items_)
        if (item != root_ && ui_.has_focus(*box)) focus = item;
    for (Item* item : gone) {
        QAccessibleEvent event(item, QAccessible::ObjectDestroyed);
        QAccessible::updateAccessibility(&event);
    }
    for (Item* item : gone)  // only now, as each was asked for its parent
        QAccessible::deleteAccessibleInterface(QAccessible::uniqueId(item));
    // Stored before it's told, because a reader that asks for the state during the event must find
    // the new item focused. If the focus is merely lost, no event is sent.
    if (std::exchange(focus_, focus) != focus && focus) {
        QAccessibleEvent event(focus, QAccessible::Focus);
        QAccessible::updateAccessibility(&event);
    }
}

// Finds or makes the item for a node, fills it along with all below it, and then tells what has
// changed since the last update. Telling comes after filling, as Qt may ask the item while it
// handles the event.
ReaderBridge::Item* ReaderBridge::take(const AccessNode& node, Item* parent) {
    // The reference outlives the recursion below, which adds to the map: a std::map doesn't move
    // its elements. Another container might.
    Item*& item = items_[node.box.lock().get()];
    const bool is_new = !item;
    if (is_new) {
        item = new Item(*this, parent);
        if (parent) QAccessible::registerAccessibleInterface(item);  // Qt does it for the root
    }
    const Access before = std::exchange(item->access, node.access);
    item->box = node.box, item->parent_item = parent, item->round = round_;
    item->children.clear();
    for (const AccessNode& child : node.children)
        item->children.push_back(take(child, item));

    const auto tell = [&](QAccessible::Event type) {
        QAccessibleEvent event(item, type);
        QAccessible::updateAccessibility(&event);
    };
    // Needs the box that was set above, since writing() asks it.
    const Writing written = std::exchange(item->told, item->writing());
    if (is_new) {
        if (parent) tell(QAccessible::ObjectCreated);
        return item;
    }
    if (before.name != item->access.name) tell(QAccessible::NameChanged);
    if (before.details != item->access.details) tell(QAccessible::DescriptionChanged);
    if (before.value != item->access.value) {
        // The text isn't compared piece by piece: the event says that from place 0 on all of the
        // old one was replaced by the new.
        if (item->access.role == Role::field) {
            QAccessibleTextUpdateEvent event(item, 0, QString::fromStdString(before.value),
                                             QString::fromStdString(item->access.value));
            QAccessible::updateAccessibility(&event);
        } else {
            QAccessibleValueChangeEvent event(item, QString::fromStdString(item->access.value));
            QAccessible::updateAccessibility(&event);
        }
    }
    const Writing& now = item->told;
    if (now.caret != written.caret) {
        QAccessibleTextCursorEvent event(item, item->cursorPosition());
        QAccessible::updateAccessibility(&event);
    }
    // Told if there is a selection or was one, and an end has moved. A caret that goes from 3 to 4
    // with nothing selected gets just the event above. If the selection 2 to 5 collapses to 5,
    // this tells 5 and 5.
    if ((now.anchor != now.caret || written.anchor != written.caret) &&
        (now.anchor != written.anchor || now.caret != written.caret)) {
        int start = 0, end = 0;
        item->selection(0, &start, &end);
        QAccessibleTextSelectionEvent event(item, start, end);
        QAccessible::updateAccessibility(&event);
    }
    if (before.checked != item->access.checked || before.enabled != item->access.enabled) {
        // These flags say which states have changed, not what they are now; for that Qt asks
        // state().
        QAccessible::State changed;
        changed.checked = before.checked != item->access.checked;
        changed.disabled = before.enabled != item->access.enabled;
        QAccessibleStateChangeEvent event(item, changed);
        QAccessible::updateAccessibility(&event);
    }
    return item;
}

}  // namespace torvale
