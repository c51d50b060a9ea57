#include "ui/widgets/DragAndDrop.h"

#include <QAbstractScrollArea>
#include <QClipboard>
#include <QDrag>
#include <QDropEvent>
#include <QGuiApplication>
#include <QScrollBar>
#include <QUrl>
#include <algorithm>

#include "core/Log.h"
#include "ui/base/Clipboard.h"

namespace mailer {
namespace {

constexpr QLatin1String kUriList("text/uri-list");
// File managers distinguish cut from copied files by these two formats.
constexpr QLatin1String kGnomeFiles("x-special/gnome-copied-files"); // "cut" or "copy", then the URLs
constexpr QLatin1String kKdeCut("application/x-kde-cutselection");   // "1" if cut
constexpr int kScrollInterval = 100;                                 // ms

QWidget& SurfaceOf(QWidget& control) {
    auto* area = qobject_cast<QAbstractScrollArea*>(&control);
    return area ? *area->viewport() : control;
}

void ScrollAtEdge(QScrollBar& bar, int position, int size, int margin) {
    if (position < margin) bar.triggerAction(QAbstractSlider::SliderSingleStepSub);
    if (position > size - margin) bar.triggerAction(QAbstractSlider::SliderSingleStepAdd);
}

}

TDropFileSource::TDropFileSource(ProvideFiles provideFiles) : provideFiles_(std::move(provideFiles)) {}

QStringList TDropFileSource::formats() const { return QMimeData::formats() << kUriList; }

QVariant TDropFileSource::retrieveData(const QString& format, QMetaType type) const {
    if (format != kUriList) return QMimeData::retrieveData(format, type);
    try {
        if (const ProvideFiles provide = std::exchange(provideFiles_, {})) files_ = provide();
    } catch (const std::exception& exception) { // It must not pass through the window system's code.
        LogError("DragAndDrop", "providing files", &exception);
    }
    if (files_.isEmpty()) return {};
    QVariantList urls; // Qt 6.8 finds none in text.
    for (const QString& file : files_) urls << QUrl::fromLocalFile(file);
    return urls;
}

TDragOutcome ExecuteDrag(QWidget& control, std::unique_ptr<QMimeData> data, Qt::DropActions allowed,
                         const QPixmap& picture) {
    auto* drag = new QDrag(&control);
    drag->setMimeData(data.release());
    if (!picture.isNull()) {
        drag->setPixmap(picture);
        drag->setHotSpot({16, 16});
    }
    const Qt::DropActions done = drag->exec(allowed) & allowed;
    if (done & Qt::CopyAction) return dgCopied;
    if (done & Qt::MoveAction) return dgMoved;
    return done & Qt::LinkAction ? dgLinked : dgCancelled;
}

QStringList DroppedFiles(const QMimeData& data) {
    QStringList files;
    for (const QUrl& url : data.urls())
        if (url.isLocalFile()) files << url.toLocalFile();
    return files;
}

Qt::DropAction ChooseDropEffect(Qt::KeyboardModifiers keys, Qt::DropActions allowed,
                                Qt::DropAction preferred) {
    const bool shift = keys & Qt::ShiftModifier, control = keys & Qt::ControlModifier;
    const Qt::DropAction asked = shift && control ? Qt::LinkAction
                                 : control        ? Qt::CopyAction
                                 : shift          ? Qt::MoveAction
                                                  : preferred;
    for (const Qt::DropAction action : {asked, preferred, Qt::CopyAction, Qt::MoveAction, Qt::LinkAction})
        if (allowed & action) return action;
    return Qt::IgnoreAction;
}

TDropTargetProcessor FilesProcessor(std::function<void(const QStringList&, const Drop&)> onFiles) {
    return {.hasDataFormat = [](const QMimeData& data) { return data.hasUrls(); },
            .take =
                [onFiles = std::move(onFiles)](const Drop& drop) {
                    const QStringList files = DroppedFiles(drop.data);
                    if (!files.isEmpty()) onFiles(files, drop);
                    return !files.isEmpty();
                }};
}

TDropTarget::TDropTarget(QWidget& control, Qt::DropActions allowed, Qt::DropAction preferred)
    : QObject(&control), control_(control), allowed_(allowed), preferred_(preferred) {
    SurfaceOf(control).setAcceptDrops(true);
    SurfaceOf(control).installEventFilter(this);
}

void TDropTarget::AddProcessor(TDropTargetProcessor processor, int priority) {
    processors_.emplace(priority, std::move(processor));
}

bool TDropTarget::Accepts(const QMimeData* data) const {
    return data && std::ranges::any_of(processors_,
                                       [&](const auto& entry) { return entry.second.hasDataFormat(*data); });
}

bool TDropTarget::Take(const Drop& drop) const {
    const auto processors = processors_; // A processor may close the window.
    return std::ranges::any_of(processors, [&](const auto& entry) {
        return entry.second.hasDataFormat(drop.data) && entry.second.take(drop);
    });
}

Qt::DropAction TDropTarget::PasteFromClipboard() { return Paste(ReadClipboard()); }

Qt::DropAction TDropTarget::Paste(const QMimeData* data) {
    if (!Accepts(data)) return Qt::IgnoreAction;
    const bool isCut = data->data(kKdeCut) == "1" || data->data(kGnomeFiles).startsWith("cut\n");
    const Qt::DropAction action = isCut ? Qt::MoveAction : Qt::CopyAction;
    return Take({*data, action, {}, nullptr}) ? action : Qt::IgnoreAction;
}

Drop TDropTarget::DropOf(const QDropEvent& event) const {
    const Qt::DropActions possible = event.possibleActions() & allowed_;
    Drop drop{*event.mimeData(), ChooseDropEffect(event.modifiers(), possible, preferred_),
              event.position().toPoint(), event.source()};
    if (onGetDropEffect) drop.action = onGetDropEffect(drop);
    return drop;
}

bool TDropTarget::eventFilter(QObject*, QEvent* event) {
    const QEvent::Type type = event->type();
    if (type == QEvent::DragLeave || type == QEvent::Drop) scrollTimer_.stop();
    if (type != QEvent::DragEnter && type != QEvent::DragMove && type != QEvent::Drop) return false;
    auto& drag = static_cast<QDropEvent&>(*event);
    if (!Accepts(drag.mimeData())) return false;

    const Drop drop = DropOf(drag);
    bool accepted = drop.action != Qt::IgnoreAction;
    if (type == QEvent::Drop) {
        if (accepted && !Take(drop)) return false;
    } else {
        lastPoint_ = drop.point;
        if (!scrollTimer_.isActive() && qobject_cast<QAbstractScrollArea*>(&control_))
            scrollTimer_.start(kScrollInterval, this);
    }
    drag.setDropAction(drop.action);
    // Entering is always accepted, because otherwise no movements would be reported.
    drag.setAccepted(accepted || type == QEvent::DragEnter);
    return true;
}

void TDropTarget::timerEvent(QTimerEvent*) {
    auto& area = static_cast<QAbstractScrollArea&>(control_);
    const int margin = area.fontMetrics().height();
    ScrollAtEdge(*area.verticalScrollBar(), lastPoint_.y(), area.viewport()->height(), margin);
    ScrollAtEdge(*area.horizontalScrollBar(), lastPoint_.x(), area.viewport()->width(), margin);
}

}
