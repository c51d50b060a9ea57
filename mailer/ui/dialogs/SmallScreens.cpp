#include "ui/dialogs/SmallScreens.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDialogButtonBox>
#include <QEvent>
#include <QMainWindow>
#include <QPointer>
#include <QScreen>
#include <QScrollArea>
#include <QStyle>
#include <QWindow>

#include "ui/dialogs/NarrowPage.h"

namespace mailer {
namespace {

bool Exceeds(QSize size, QSize space) { return size.boundedTo(space) != size; }

// Takes the row of buttons out of a dialog's layout. Returns null if there is none.
QLayoutItem* TakeButtons(const QWidget& form) {
    QLayout& layout = *form.layout();
    if (auto* box = form.findChild<QDialogButtonBox*>(QString(), Qt::FindDirectChildrenOnly))
        if (const int place = layout.indexOf(box); place >= 0) return layout.takeAt(place);
    const int last = layout.count() - 1;
    const auto isRow = [](const QLayoutItem& item) {
        return item.minimumSize().height() < 2 * QFontMetrics(QApplication::font()).height() + 20;
    };
    return qobject_cast<QVBoxLayout*>(&layout) && last > 0 && isRow(*layout.itemAt(last))
               ? layout.takeAt(last)
               : nullptr;
}

void MakeScrollable(QWidget& form) {
    const QPointer<QWidget> focused = form.focusWidget();
    form.layout()->setSizeConstraint(QLayout::SetDefaultConstraint);
    form.setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);

    const QMargins margins = form.layout()->contentsMargins();
    QLayoutItem* buttons = TakeButtons(form);
    auto* content = new QWidget;
    content->setLayout(form.layout()); // This takes it from the form.
    content->layout()->setContentsMargins(margins);
    auto* area = new QScrollArea;
    area->setFrameShape(QFrame::NoFrame);
    area->setWidgetResizable(true);
    area->setWidget(content);
    auto* rows = new QVBoxLayout(&form);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->addWidget(area, 1);
    if (buttons) {
        auto* row = new QVBoxLayout;
        row->setContentsMargins(margins.left(), 0, margins.right(), margins.bottom());
        rows->addLayout(row);
        if (QLayout* layout = buttons->layout()) {
            row->addLayout(layout);
        } else if (QWidget* widget = buttons->widget()) {
            row->addWidget(widget);
            delete buttons;
        } else {
            row->addItem(buttons);
        }
    }
    // The area itself notices only steps within it, not those from the buttons.
    QObject::connect(qApp, &QApplication::focusChanged, area, [area](const QWidget*, QWidget* now) {
        if (now && area->isAncestorOf(now)) area->ensureWidgetVisible(now);
    });
    area->show();
    if (focused) focused->setFocus();
}

void FitToScreen(QWidget& form) {
    const QRect desk = form.screen()->availableGeometry();
    const QSize space =
        desk.size() - QSize(0, form.style()->pixelMetric(QStyle::PM_TitleBarHeight, nullptr, &form));
    if (Exceeds(form.minimumSize(), space)) form.setMinimumSize(form.minimumSize().boundedTo(space));
    QSize wanted = form.size();
    // A message box scrolls its text by itself.
    const bool isAdaptable =
        form.layout() && !qobject_cast<QMainWindow*>(&form) && !form.inherits("QMessageBox");
    const int scrollBar = form.style()->pixelMetric(QStyle::PM_ScrollBarExtent, nullptr, &form);
    if (isAdaptable && Exceeds(form.layout()->totalMinimumSize(), space))
        NarrowPage(form, space.width() - scrollBar);
    if (isAdaptable && Exceeds(form.layout()->totalMinimumSize(), space)) {
        wanted = wanted.expandedTo(form.layout()->totalMinimumSize() + QSize(scrollBar, 0));
        MakeScrollable(form);
    }
    if (!Exceeds(wanted, space)) return;
    form.resize(wanted.boundedTo(space));
    // Once it has a window, QWidget::move would put the title bar above the screen.
    if (form.testAttribute(Qt::WA_Moved)) form.windowHandle()->setFramePosition(desk.topLeft());
}

}

void SmallScreens::Install() {
    static QPointer<SmallScreens> installed; // A test may run the program several times.
    if (installed) return;
    installed = new SmallScreens(qApp);
    qApp->installEventFilter(installed);
}

bool SmallScreens::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::Show || event->spontaneous() || !watched->isWidgetType()) return false;
    auto& form = static_cast<QWidget&>(*watched);
    const bool isForm = form.windowType() == Qt::Window || form.windowType() == Qt::Dialog;
    if (isForm && form.isWindow() && !(form.windowState() & (Qt::WindowMaximized | Qt::WindowFullScreen)))
        FitToScreen(form);
    return false;
}

}
