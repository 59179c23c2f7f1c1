#pragma once

#include <QAccessible>
#include <map>

#include "toolkit/view/ui.h"

class QWindow;

namespace torvale {

// The window for the screen readers of the desktop. Costs nothing as long as there is none.
class ReaderBridge final : QAccessible::ActivationObserver {
  public:
    ReaderBridge(QWindow& window, Ui& ui);
    ~ReaderBridge() override;

    QAccessibleInterface* root();
    void follow();  // tells what has changed, after each frame

  private:
    class Item;

    Item* take(const AccessNode& node, Item* parent);
    void update();
    void accessibilityActiveChanged(bool active) override;  // a reader has come

    QWindow& window_;
    Ui& ui_;
    std::map<const Box*, Item*> items_;  // they belong to Qt's registry
    Item* root_ = nullptr;
    Item* focus_ = nullptr;
    unsigned round_ = 0;
};

}  // namespace torvale
