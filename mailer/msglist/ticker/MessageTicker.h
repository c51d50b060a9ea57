#pragma once

#include <QPointer>
#include <QTimer>
#include <QWidget>
#include <map>

#include "msglist/model/HolderRegistry.h"
#include "msglist/ticker/TickerBox.h"
#include "msglist/ticker/TickerFilter.h"
#include "msglist/ticker/TickerPlacement.h"
#include "store/config/MessageDate.h"
#include "ui/shell/Services.h"

class QDockWidget;

namespace mailer::msglist {

class MessageLists;

// The values of the setting "Ticker/ShowMode".
enum class TickerMode { Never, Always, Automatic };

// A borderless window with the unread messages. It follows the settings of the section "Ticker", and shows
// and hides itself. For a minute after mail has arrived or the pointer has entered it, the messages scroll
// from right to left; otherwise it rests on the first ones, and no timer of it ticks. Wayland has no windows
// that leave the keyboard alone, so there it is a strip at the bottom of the main window.
class TMessageTicker final : public QWidget, private IMsgListHolderListener {
public:
    explicit TMessageTicker(MessageLists& lists);
    ~TMessageTicker() override;

    std::size_t ShownCount() const { return shown_.size(); }
    bool IsScrolling() const { return scrollTimer_.isActive(); }
    // While this is on, the ticker is shown without messages, too, unless it is switched off.
    void SetPreview(bool on);
    // Opens the message at that x, or else the next one.
    void ActivateAt(int x);

protected:
    void paintEvent(QPaintEvent* event) override;
    void showEvent(QShowEvent*) override { UpdateScrolling(); }
    void hideEvent(QHideEvent*) override { scrollTimer_.stop(); }
    void enterEvent(QEnterEvent*) override { ScrollForAWhile(); }
    void leaveEvent(QEvent*) override { UpdateScrolling(); }
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    // The header comes before all messages.
    static constexpr MessageKey kHeader = 0;

    void MessagesChanged(TMsgListHolder&, const ListChange& change) override;
    void ListReloaded(TMsgListHolder&) override;

    void PutIntoMainWindow();
    void FollowSettings();
    void Refilter();
    void ScrollForAWhile();
    void UpdateScrolling();
    void ScrollStep();
    MessageKey After(MessageKey key) const;
    int WidthOf(MessageKey key) const;
    QPixmap DrawBox(MessageKey key);
    void ChooseFont();

    MessageLists& lists_;
    Services& services_;
    const TMLHolders::Holder holder_;
    std::unique_ptr<TickerPlacement> placement_; // null in the strip
    QPointer<QDockWidget> strip_;
    TickerMode mode_ = TickerMode::Never;
    bool isPreview_ = false;
    TickerFilter filter_;
    TickerLook look_;
    QSize boxSize_;
    std::optional<MessageDateFormat> days_;

    std::vector<MessageKey> shown_;       // sorted
    std::vector<MessageKey> arrived_;     // since shown_ was made
    MessageKey first_ = kHeader;          // the box at the left edge
    int offset_ = 0;                      // how much of it has left the window
    std::map<MessageKey, QPixmap> boxes_; // those in view
    QTimer scrollTimer_, restTimer_, changeTimer_, ageTimer_;
    EventWatcher settingsWatcher_;
};

}
