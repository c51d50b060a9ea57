#pragma once

#include <QObject>
#include <QRect>
#include <QTimer>
#include <vector>

class QMouseEvent;
class QWidget;
class QWindow;

namespace mailer {
class Settings;
}

namespace mailer::msglist {

// Lets the user move and resize the ticker with the mouse, and keeps its place in the settings.
class TickerPlacement final : public QObject {
public:
    // Until the user moves it, the ticker keeps clear of what is read and clicked in `mainWindow`.
    TickerPlacement(QWidget& window, Settings& settings, QWidget& mainWindow);

    // Gives the window the height of a box. The first call also restores its place.
    void SetBoxSize(QSize box);
    // While this is on, the ticker gives way only to a window that it would cover.
    void SetPreview(bool on);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void Restore(QSize box);
    void AvoidControls();
    QRect FindGapInToolBars(std::vector<QRect> controls) const;
    void MakeWay(const QWindow* active);
    void Store();
    Qt::Edges EdgeAt(int x) const;
    void Drag(QPoint pointer);
    void Drop();

    QWidget& window_;
    Settings& settings_;
    QWidget& mainWindow_;
    bool isPlaced_ = false, isOnFirstPlace_ = false;
    bool isPreview_ = false;
    bool hasAppeared_ = false; // and has not made way since
    bool isLowered_ = false;   // although it never stays on top
    int firstWidth_ = 0;       // in the corner of the screen
    QTimer layoutTimer_;       // collects the changes of the main window's layout
    int normalWidth_ = 0;      // before it was stretched along an edge; 0 while it is not

    bool isPressed_ = false, hasMoved_ = false;
    Qt::Edges edge_; // none for a move
    QPoint pressPoint_;
    QRect pressPlace_;
};

}
