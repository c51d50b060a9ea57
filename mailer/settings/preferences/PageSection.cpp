/*
 * Binds a table of rows to a page of controls and holds the helpers that settings pages share. The
 * constructor builds the page, names its controls for screen readers and fills them from a copy of
 * the settings. Subclasses then reach the controls by name, and Commit() stores them back and
 * notes whether that changed anything. The free functions below serve dialogs and lists as well,
 * so that row spacing, selection colour, Tab order and help are alike wherever they are used.
 */
#include "settings/preferences/PageSection.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QScrollArea>
#include <QSlider>
#include <QStyledItemDelegate>
#include <QTabBar>
#include <QTabWidget>
#include <QTreeWidget>

#include "core/KeywordHash.h"
#include "ui/base/Colors.h"
#include "ui/base/Lng.h"
#include "ui/definitions/Properties.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/TextNames.h"
#include "ui/shell/MainWindow.h"

namespace mailer::preferences {
namespace {

class PaddedRows final : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
        return QStyledItemDelegate::sizeHint(option, index) + QSize(12, 6);
    }
};

// Its selection is grey while it does not have the focus.
class FocusTree final : public QTreeWidget {
    void drawRow(QPainter* painter, const QStyleOptionViewItem& option,
                 const QModelIndex& index) const override {
        // The option is const and shared with the caller, so the colours are changed in a copy.
        QStyleOptionViewItem row = option;
        if (!hasFocus()) {
            row.palette.setColor(QPalette::Highlight, UnfocusedSelectionColor(palette()));
            row.palette.setColor(QPalette::HighlightedText, palette().color(QPalette::Text));
        }
        QTreeWidget::drawRow(painter, row, index);
    }
};

// Turns a caption into plain words for a screen reader: "&Font size:" becomes "Font size".
QString Spoken(TextId caption) { return Lng(caption).remove(u'&').remove(u':').trimmed(); }

void CollectControls(QLayoutItem& item, QWidgetList& controls);

void CollectControls(QWidget& widget, QWidgetList& controls) {
    // Scroll areas and tab widgets accept Tab focus themselves, so they are tested before the
    // focus policy. Otherwise they would be taken for single controls and their contents would be
    // missed.
    if (auto* area = qobject_cast<QScrollArea*>(&widget)) {
        if (area->widget()) CollectControls(*area->widget(), controls);
    } else if (auto* book = qobject_cast<QTabWidget*>(&widget)) {
        controls += book->tabBar();
        for (int i = 0; i < book->count(); ++i) CollectControls(*book->widget(i), controls);
    } else if (widget.focusPolicy() & Qt::TabFocus) {
        // A control that takes the focus is not searched further, so its inner widgets stay out of
        // the list.
        controls += &widget;
    } else if (widget.layout()) {
        CollectControls(*widget.layout(), controls);
    }
}

void CollectControls(QLayoutItem& item, QWidgetList& controls) {
    // Spacers have neither a layout nor a widget and add nothing.
    if (QLayout* layout = item.layout())
        for (int i = 0; i < layout->count(); ++i) CollectControls(*layout->itemAt(i), controls);
    else if (item.widget())
        CollectControls(*item.widget(), controls);
}

}

PageSection::PageSection(Services& services, const char* name, std::span<const PageRow> rows)
    : services_(services), page_(new SettingsPage(name, rows, services.secrets)) {
    // The cast requires that the page's own layout is a form layout.
    static_cast<QFormLayout*>(page_->layout())->setRowWrapPolicy(QFormLayout::WrapLongRows);
    NameControls(*page_, rows);
    page_->Fill(services.settings.Copy());
}

Status PageSection::Commit(TDataContainer& settings) {
    const TDataContainer before = settings;
    page_->Store(settings);
    // Assigned rather than combined, so a subclass that adds its own changes with |= has to do so
    // after this call.
    changedSettings_ = !settings.SameProperties(before);
    return {};
}

bool PageSection::IsChecked(const char* name) const { return Get<QAbstractButton>(name).isChecked(); }
void PageSection::SetChecked(const char* name, bool checked) {
    Get<QAbstractButton>(name).setChecked(checked);
}

void PageSection::OnClick(const char* name, std::function<void()> run) {
    connect(&Get<QAbstractButton>(name), &QAbstractButton::clicked, this, std::move(run));
}

void PageSection::Follow(const std::function<void()>& run) {
    connect(page_, &SettingsPage::Changed, this, run);
    run();
}

void PageSection::SetFallback(const char* name, int index) {
    // The index is -1 while nothing is selected.
    if (auto& box = Get<QComboBox>(name); box.currentIndex() < 0) box.setCurrentIndex(index);
}

void PageSection::ShowBits(std::span<const BitBox> boxes, std::uint32_t word) {
    for (const BitBox& box : boxes) SetChecked(box.name, bool(word & box.mask) != box.isInverted);
}

// Undoes ShowBits(). With mask 4 and an inverted box, word 5 shows the box unchecked; checking it
// gives true != true, so bit 4 is cleared and 1 is returned.
std::uint32_t PageSection::ReadBits(std::span<const BitBox> boxes, std::uint32_t word) const {
    for (const BitBox& box : boxes)
        word = IsChecked(box.name) != box.isInverted ? word | box.mask : word & ~box.mask;
    return word;
}

void PageSection::AddToArea(const char* area, QWidget* widget) {
    Get<QWidget>(area).layout()->addWidget(widget);
}

QSlider* PageSection::MakeSlider(const char* name, rows::Range range, int value, TextId low, TextId high) {
    auto* slider = new QSlider(Qt::Horizontal);
    slider->setRange(range.low, range.high);
    slider->setValue(value);
    slider->setMinimumWidth(slider->fontMetrics().averageCharWidth() * 20);
    auto* holder = new QWidget;
    auto* line = new QHBoxLayout(holder);
    line->setContentsMargins({});
    if (low) line->addWidget(new QLabel(Lng(low)));
    line->addWidget(slider, 1);
    if (high) line->addWidget(new QLabel(Lng(high)));

    QLabel& label = Get<QLabel>(name);
    // replaceWidget() hands back the layout item of the label, which the caller must delete. The
    // label itself remains a hidden child of the page.
    delete page_->layout()->replaceWidget(&label, holder);
    // The slider takes over the name, and the label gives it up below, so that a search by name
    // finds one widget. The accessible name was set by NameControls() in the constructor.
    slider->setObjectName(label.objectName());
    slider->setAccessibleName(label.accessibleName());
    label.setObjectName({});
    label.hide();
    return slider;
}

QTreeWidget* MakeTree(const char* name, TextId accessibleName) {
    auto* tree = new FocusTree;
    tree->setObjectName(name);
    tree->setAccessibleName(Spoken(accessibleName));
    tree->setHeaderHidden(true);
    tree->setAllColumnsShowFocus(true);
    // A view does not own its delegate, so the tree is made its parent.
    tree->setItemDelegate(new PaddedRows(tree));
    return tree;
}

QColor UnfocusedSelectionColor(const QPalette& palette) {
    return BlendColors(palette.color(QPalette::Base), palette.color(QPalette::Text), 0.15);
}

void NameControls(SettingsPage& page, std::span<const PageRow> rows) {
    using enum PageRow::Kind;
    // Carried from row to row: a control without a caption is named after the last caption above
    // it, even if that belongs to a check box.
    TextId caption = {};
    for (const PageRow& row : rows) {
        if (row.caption) caption = row.caption;
        const bool hasOwnText = row.kind == Check || row.kind == CheckNot || row.kind == Radio ||
                                row.kind == Button || row.kind == Note || row.kind == Heading;
        if (caption && !hasOwnText && row.kind != Custom)
            page.Get<QWidget>(row.name).setAccessibleName(Spoken(caption));
    }
}

void SetTabOrderByLayout(QWidget& window) {
    QWidgetList controls;
    CollectControls(*window.layout(), controls);
    for (qsizetype i = 1; i < controls.size(); ++i) QWidget::setTabOrder(controls[i - 1], controls[i]);
}

// The command has to exist in the main window, because the result is used unchecked.
void ShowHelp(Services& services) { services.window.Commands().FindProperty("ActionHelpTopics"_id)->Fire(); }

void AddHelpButton(OkCancelDialog& dialog, Services& services) {
    dialog.AddButton("bHelp", Lng(NamedText::PageHelp), [&services] { ShowHelp(services); });
}

}
