#include "html/view/ViewAccessible.h"

#include <QAccessibleWidget>

#include "html/layout/FormatDocument.h"
#include "html/view/CssViewer.h"

namespace mailer::html {
namespace {

// Offsets are the view's own text positions.
class ViewAccessible : public QAccessibleWidget, public QAccessibleTextInterface {
public:
    explicit ViewAccessible(TCssViewer* view) : QAccessibleWidget(view, QAccessible::Document) {}

    void* interface_cast(QAccessible::InterfaceType type) override {
        return type == QAccessible::TextInterface ? static_cast<QAccessibleTextInterface*>(this)
                                                  : QAccessibleWidget::interface_cast(type);
    }
    QAccessible::State state() const override {
        QAccessible::State state = QAccessibleWidget::state();
        state.readOnly = state.multiLine = state.selectableText = true;
        return state;
    }
    using QAccessibleWidget::text;

    int characterCount() const override { return View().GetTextLength(); }
    QString text(int start, int end) const override {
        const FormatDocument& document = View().Document();
        const TextRange range = document.Whole().Intersect({std::min(start, document.Length()), end});
        return QStringView(document.TextOf(range)).toString().replace(QChar(kBreakChar), u'\n');
    }
    QString attributes(int, int* start, int* end) const override {
        *start = 0;
        *end = characterCount();
        return {};
    }

    int cursorPosition() const override { return View().GetCaretPosition(); }
    void setCursorPosition(int position) override { View().SelectAndShow({position, position}); }
    int selectionCount() const override { return View().GetSelRange().IsEmpty() ? 0 : 1; }
    void selection(int, int* start, int* end) const override {
        *start = View().GetSelRange().start;
        *end = View().GetSelRange().end;
    }
    void addSelection(int start, int end) override { View().SetSelection(start, end); }
    void setSelection(int, int start, int end) override { addSelection(start, end); }
    void removeSelection(int) override { addSelection(cursorPosition(), cursorPosition()); }
    void scrollToSubstring(int start, int) override { setCursorPosition(start); }

    QRect characterRect(int offset) const override {
        const QRect rect = View().CharPosToRect(offset);
        return {View().viewport()->mapToGlobal(rect.topLeft()), QSize(1, rect.height())};
    }
    int offsetAtPoint(const QPoint& point) const override {
        return View().PointToCharPos(View().viewport()->mapFromGlobal(point));
    }

private:
    TCssViewer& View() const { return static_cast<TCssViewer&>(*widget()); }
};

QAccessibleInterface* MakeAccessible(const QString&, QObject* object) {
    auto* view = qobject_cast<TCssViewer*>(object);
    return view ? new ViewAccessible(view) : nullptr;
}

}

void InstallViewAccessibility() { QAccessible::installFactory(MakeAccessible); }

}
