#pragma once

#include <QBasicTimer>
#include <QMimeData>
#include <QPixmap>
#include <QStringList>
#include <functional>
#include <map>
#include <memory>

class QDropEvent;
class QWidget;

// Drag and drop, and the clipboard, for files and other data. Main thread only.
namespace mailer {

// Files offered to a drop target. More formats may be added with setData().
class TDropFileSource final : public QMimeData {
public:
    // Writes the files, under the names that they are to have at the destination, and returns their paths.
    using ProvideFiles = std::function<QStringList()>;

    // `provideFiles` runs at most once, when a target first asks for the files. That may be never.
    explicit TDropFileSource(ProvideFiles provideFiles);

    QStringList formats() const override;

protected:
    QVariant retrieveData(const QString& format, QMetaType type) const override;

private:
    mutable ProvideFiles provideFiles_;
    mutable QStringList files_;
};

enum TDragOutcome { dgCopied, dgMoved, dgLinked, dgCancelled };

// Drags the data out of a control and returns when it was dropped. The control may be gone by then.
TDragOutcome ExecuteDrag(QWidget& control, std::unique_ptr<QMimeData> data,
                         Qt::DropActions allowed = Qt::CopyAction, const QPixmap& picture = {});

// Returns the local files among the data's URLs. This makes a TDropFileSource write its files, so during a
// drag ask only QMimeData::hasUrls().
QStringList DroppedFiles(const QMimeData& data);

// Returns what a drop would do: Ctrl copies, Shift moves, both link, and no key does `preferred`. If that is
// not allowed, the first allowed one of copy, move and link is taken.
Qt::DropAction ChooseDropEffect(Qt::KeyboardModifiers keys, Qt::DropActions allowed,
                                Qt::DropAction preferred);

struct Drop {
    const QMimeData& data;
    Qt::DropAction action;
    QPoint point;    // in the control, or in its viewport if it scrolls; null for a paste
    QObject* source; // the control of this program that the drag started in, otherwise null
};

// Reads one kind of data for a TDropTarget.
struct TDropTargetProcessor {
    std::function<bool(const QMimeData&)> hasDataFormat;
    // Returns false to let the next processor try.
    std::function<bool(const Drop&)> take;
};

// Returns a processor that passes on local files.
TDropTargetProcessor FilesProcessor(std::function<void(const QStringList& files, const Drop&)> onFiles);

// Makes a control accept drops, and scrolls it while a drag rests at its edge. The control owns the target.
// What no processor recognises or takes is left to the control itself, such as a link or picture of a
// browser.
//
//     auto* target = new TDropTarget(*window);
//     target->AddProcessor(FilesProcessor([this](const QStringList& files, const Drop&) { Attach(files); }));
class TDropTarget final : public QObject {
public:
    explicit TDropTarget(QWidget& control, Qt::DropActions allowed = Qt::CopyAction,
                         Qt::DropAction preferred = Qt::MoveAction);

    // Processors are asked in ascending order of priority, equal ones in the order in which they were added.
    void AddProcessor(TDropTargetProcessor processor, int priority = 0);
    // If set, may change or refuse (Qt::IgnoreAction) the action at each point of a drag.
    std::function<Qt::DropAction(const Drop&)> onGetDropEffect;

    // Returns Qt::MoveAction for data that was cut, and Qt::IgnoreAction if no processor took anything.
    Qt::DropAction PasteFromClipboard();
    Qt::DropAction Paste(const QMimeData* data);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void timerEvent(QTimerEvent* event) override;

private:
    bool Accepts(const QMimeData* data) const;
    bool Take(const Drop& drop) const;
    Drop DropOf(const QDropEvent& event) const;

    QWidget& control_;
    const Qt::DropActions allowed_;
    const Qt::DropAction preferred_;
    std::multimap<int, TDropTargetProcessor> processors_;
    QBasicTimer scrollTimer_;
    QPoint lastPoint_;
};

}
