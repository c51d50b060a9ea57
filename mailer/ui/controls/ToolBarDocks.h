#pragma once

#include <QEvent>
#include <QPointer>
#include <QTimer>
#include <QToolBar>
#include <functional>
#include <vector>

#include "ui/definitions/Layout.h"
#include "ui/definitions/Placement.h"

class QMainWindow;
class QMouseEvent;

namespace mailer {

// Returns the control that a name or dotted path ("LFrame.XMLV") denotes in the window, or null.
QWidget* FindControl(QWidget& window, const std::string& path);

// Puts the toolbars of one window or pane into their docks, and reports where the user moves them.
//
// A dock is an edge of a QMainWindow ("TopDock", "LeftDock", "RightDock", "BottomDock") or any widget of the
// window with the dock's name. Such a widget gets a strip that holds its bars and is only as high as they
// are; it runs vertically if the name contains "Left" or "Right". Bars can be dragged within a dock, out of
// it to float, and into any other dock that the window's layout collection names. While Shift is held, a bar
// does not dock at the top of the window.
class ToolBarDocks final : public QObject {
public:
    // Receives the entry of a bar whose placement has changed.
    using Moved = std::function<void(const TLayoutCollection::Entry&)>;
    ToolBarDocks(QWidget& window, Moved moved);

    // Makes the dock available as a target, even while no bar is in it.
    void AddDock(const std::string& name);
    void Add(QToolBar* bar, const TLayoutCollection::Entry& entry);
    // Docks or floats all bars that were added.
    void Arrange();
    // Takes the bars out of their docks and forgets them. The caller deletes them.
    void Clear();

    // A bar without visible items stays hidden, even if the user wants to see it.
    void SetEmpty(const QToolBar* bar, bool isEmpty);
    // Reports pending moves now instead of after the usual delay.
    void Flush();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    struct Dock {
        std::string name;
        QPointer<QMainWindow> host;
        Qt::ToolBarArea area;
    };
    struct Bar {
        QPointer<QToolBar> widget;
        TLayoutCollection::Entry entry;
        BarPlacement placement;
        BarPlacement reported;
        bool isEmpty = false;
        bool wasClosed = false;
        // It floats on desktops that allow that. Its stored place must survive a session on another one.
        bool isDockedForNow = false;
    };

    Bar* FindBar(const QObject* widget);
    const Dock* FindDock(const std::string& name) const;
    const Dock* DockOf(const QToolBar& bar) const;
    const Dock& FallbackDock();
    void Put(Bar& bar, const Dock& dock);
    void Float(Bar& bar);
    void UpdateVisibility(Bar& bar);
    void DropOnOtherDock(QToolBar& bar, const QMouseEvent& release);
    void MoveToDock(QToolBar& widget, const Dock& dock);
    void Measure(Bar& bar) const;
    void OnWindowEvent(QEvent::Type type);

    QWidget& window_;
    const Moved moved_;
    std::vector<Dock> docks_;
    std::vector<Bar> bars_;
    QTimer recordTimer_;
    bool arranging_ = false; // Bars are being shown, hidden or moved by this class, not by the user.
};

}
