#include "ui/dialogs/NarrowPage.h"

#include <QAbstractItemView>
#include <QAbstractSpinBox>
#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>
#include <QStackedLayout>
#include <QStackedWidget>
#include <QStyle>
#include <QTabWidget>
#include <algorithm>
#include <tuple>
#include <vector>

namespace mailer {
namespace {

QString BreakLines(const QString& text, const QFontMetrics& metrics, int width) {
    QString done, line;
    for (const QString& word : QString(text).replace(u'\n', u' ').split(u' ')) {
        const QString longer = line.isEmpty() ? word : line + u' ' + word;
        const bool fits = line.isEmpty() || metrics.size(Qt::TextShowMnemonic, longer).width() <= width;
        if (!fits) done += line + u'\n';
        line = fits ? longer : word;
    }
    return done + line;
}

// Layouts of pages that are not shown yet notice changes in nested widgets only this way.
int NeededWidth(QWidget& page) {
    for (QWidget* each : page.findChildren<QWidget*>()) each->updateGeometry();
    for (QLayout* each : page.findChildren<QLayout*>()) each->invalidate();
    return page.minimumSizeHint().width();
}

int WidthOf(const QLayoutItem& item) { return item.minimumSize().width(); }

int HorizontalSum(const QMargins& margins) { return margins.left() + margins.right(); }

bool IsRow(const QBoxLayout* layout) {
    return layout &&
           (layout->direction() == QBoxLayout::LeftToRight || layout->direction() == QBoxLayout::RightToLeft);
}

// Returns the layout within a widget that may be rearranged, or null, and the width of what is around it.
std::pair<QLayout*, int> ContentOf(const QWidget& widget) {
    if (const auto* book = qobject_cast<const QTabWidget*>(&widget))
        return {book->findChild<QStackedWidget*>()->layout(),
                2 * book->style()->pixelMetric(QStyle::PM_DefaultFrameWidth, nullptr, book)};
    if (qobject_cast<const QDialogButtonBox*>(&widget)) return {};
    return {widget.layout(), HorizontalSum(widget.contentsMargins())};
}

bool HasBreakableText(const QWidget* widget) {
    const auto* label = qobject_cast<const QLabel*>(widget);
    return qobject_cast<const QCheckBox*>(widget) || qobject_cast<const QRadioButton*>(widget) ||
           (label && !label->wordWrap() && !label->text().isEmpty() && !Qt::mightBeRichText(label->text()));
}

// Returns the width to which Narrow() can reduce an item.
int LeastWidth(QLayoutItem& item) {
    constexpr int kLeastTextChars = 24;
    int least = 0;
    QLayout* layout = item.layout();
    if (const QWidget* widget = item.widget()) {
        if (HasBreakableText(widget))
            return std::min(WidthOf(item), widget->fontMetrics().averageCharWidth() * kLeastTextChars);
        std::tie(layout, least) = ContentOf(*widget);
    }
    if (!qobject_cast<QBoxLayout*>(layout) && !qobject_cast<QFormLayout*>(layout) &&
        !qobject_cast<QStackedLayout*>(layout))
        return WidthOf(item);
    int widest = 0;
    for (int i = 0; i < layout->count(); ++i) widest = std::max(widest, LeastWidth(*layout->itemAt(i)));
    return std::min(WidthOf(item), least + widest + HorizontalSum(layout->contentsMargins()));
}

void Narrow(QLayoutItem& item, int width);

template <class Widget>
void NarrowText(Widget& widget, int width) {
    const int around =
        widget.sizeHint().width() - widget.fontMetrics().size(Qt::TextShowMnemonic, widget.text()).width();
    const bool hasOwnMinimum = widget.minimumWidth() > 0;
    widget.setMinimumWidth(0);
    widget.setText(BreakLines(widget.text(), widget.fontMetrics(), width - around));
    if (hasOwnMinimum) widget.setMinimumWidth(std::min(widget.sizeHint().width() + 2, width));
}

void NarrowWidget(QWidget& widget, int width) {
    if (const auto [layout, around] = ContentOf(widget); layout) Narrow(*layout, width - around);
    if (QWidgetItem(&widget).minimumSize().width() <= width) return;
    if (HasBreakableText(&widget)) {
        if (auto* label = qobject_cast<QLabel*>(&widget)) NarrowText(*label, width);
        if (auto* button = qobject_cast<QAbstractButton*>(&widget)) NarrowText(*button, width);
    } else if (auto* box = qobject_cast<QComboBox*>(&widget)) {
        box->view()->setMinimumWidth(box->sizeHint().width()); // The list still shows the whole texts.
        box->setMinimumWidth(width);
    }
    if (widget.minimumWidth() > width) widget.setMinimumWidth(width);
}

// Makes lines of a row that is too wide. A label stays with its field, and a unit with its number.
void BreakRow(QBoxLayout& row, int width) {
    struct Part {
        QLayoutItem* item;
        int stretch;
    };
    std::vector<std::vector<Part>> groups;
    bool isCaption = false;
    while (row.count() > 0) {
        const int stretch = row.stretch(0);
        QLayoutItem* item = row.takeAt(0);
        const auto* label = qobject_cast<QLabel*>(item->widget());
        const bool continues = isCaption || item->spacerItem() || (label && !label->buddy());
        if (groups.empty() || !continues) groups.emplace_back();
        groups.back().push_back({item, stretch});
        isCaption = label && label->buddy();
    }
    const int gap = std::max(row.spacing(), 0);
    const auto widthOf = [gap](const std::vector<Part>& parts) {
        int sum = -gap;
        for (const Part& part : parts)
            if (!part.item->isEmpty()) sum += WidthOf(*part.item) + gap;
        return sum;
    };
    row.setDirection(QBoxLayout::TopToBottom);
    // What follows a check box belongs to it, except for the other choices of a group.
    const auto isChoice = [](const Part& part) { return qobject_cast<QRadioButton*>(part.item->widget()); };
    int indent = 0, used = 0;
    if (const Part& first = groups.front().front();
        isChoice(first) || qobject_cast<QCheckBox*>(first.item->widget()))
        indent = first.item->widget()->style()->pixelMetric(QStyle::PM_IndicatorWidth) +
                 first.item->widget()->style()->pixelMetric(QStyle::PM_CheckBoxLabelSpacing);
    QHBoxLayout* line = nullptr;
    const auto endLine = [&] {
        bool grows = false;
        for (int i = 0; line && i < line->count(); ++i)
            grows |= line->stretch(i) > 0 || line->itemAt(i)->expandingDirections() & Qt::Horizontal;
        if (line && !grows) line->addStretch();
    };
    const auto add = [&](const std::vector<Part>& parts) {
        const int needed = widthOf(parts);
        if (!line || used + gap + needed > width) {
            endLine();
            const int margin = line && !isChoice(parts.front()) ? indent : 0;
            line = new QHBoxLayout;
            line->setContentsMargins(margin, 0, 0, 0);
            line->setSpacing(gap);
            row.addLayout(line);
            used = margin - gap;
        }
        used += gap + needed;
        for (const Part& part : parts) {
            if (needed > width) Narrow(*part.item, width - (line->contentsMargins().left()));
            if (part.item->layout())
                line->addLayout(part.item->layout());
            else
                line->addItem(part.item);
            line->setStretch(line->count() - 1, part.stretch);
        }
    };
    for (const std::vector<Part>& group : groups) {
        if (widthOf(group) <= width - indent)
            add(group);
        else
            for (const Part& part : group) add({part});
    }
    endLine();
}

void NarrowForm(QFormLayout& form, int width) {
    int labels = 0, fields = 0;
    for (int i = 0; i < form.rowCount(); ++i) {
        QLayoutItem* label = form.itemAt(i, QFormLayout::LabelRole);
        QLayoutItem* field = form.itemAt(i, QFormLayout::FieldRole);
        if (!label || !field) continue;
        labels = std::max(labels, WidthOf(*label));
        fields = std::max(fields, LeastWidth(*field));
    }
    labels += std::max(form.horizontalSpacing(), 0);
    // Beside a label that takes more than half of the width, fields look squeezed.
    const bool isWrapped =
        form.rowWrapPolicy() == QFormLayout::WrapAllRows || labels + std::max(fields, labels) > width;
    if (isWrapped) form.setRowWrapPolicy(QFormLayout::WrapAllRows);
    for (int i = 0; i < form.rowCount(); ++i) {
        QLayoutItem* label = form.itemAt(i, QFormLayout::LabelRole);
        if (label) Narrow(*label, width);
        // An empty label would leave a gap above its field.
        if (auto* empty = label ? qobject_cast<QLabel*>(label->widget()) : nullptr;
            isWrapped && empty && empty->text().isEmpty())
            empty->setMaximumHeight(0);
        if (QLayoutItem* field = form.itemAt(i, QFormLayout::FieldRole))
            Narrow(*field, label && !isWrapped ? width - labels : width);
        if (QLayoutItem* whole = form.itemAt(i, QFormLayout::SpanningRole)) Narrow(*whole, width);
    }
}

// Narrows the parts of a row, such as columns, or else breaks it.
void NarrowRow(QBoxLayout& row, int width) {
    int excess = WidthOf(row) - HorizontalSum(row.contentsMargins()) - width, slack = 0;
    if (excess <= 0) return;
    const auto slackOf = [](QLayoutItem& item) {
        return HasBreakableText(item.widget()) ? 0 : WidthOf(item) - LeastWidth(item);
    };
    for (int i = 0; i < row.count(); ++i) slack += slackOf(*row.itemAt(i));
    if (slack < excess) return BreakRow(row, width);
    for (int i = 0; i < row.count(); ++i) {
        QLayoutItem& item = *row.itemAt(i);
        if (const int own = slackOf(item); own > 0)
            Narrow(item, WidthOf(item) - (excess * own + slack - 1) / slack);
    }
}

void Narrow(QLayoutItem& item, int width) {
    if (QWidget* widget = item.widget()) NarrowWidget(*widget, width);
    QLayout* layout = item.layout();
    if (!layout) return;
    width -= HorizontalSum(layout->contentsMargins());
    auto* box = qobject_cast<QBoxLayout*>(layout);
    if (IsRow(box)) {
        NarrowRow(*box, width);
    } else if (auto* form = qobject_cast<QFormLayout*>(layout)) {
        NarrowForm(*form, width);
    } else if (box || qobject_cast<QStackedLayout*>(layout)) {
        for (int i = 0; i < layout->count(); ++i) Narrow(*layout->itemAt(i), width);
    }
}

void Rearrange(QWidget& page, int width) {
    // What is hidden now may be shown later.
    std::vector<QWidget*> hidden;
    const auto count = [](QWidget& widget, bool isCounted) {
        QSizePolicy policy = widget.sizePolicy();
        policy.setRetainSizeWhenHidden(isCounted);
        widget.setSizePolicy(policy);
    };
    for (QWidget* each : page.findChildren<QWidget*>())
        if (each->isHidden() && !each->isWindow() && !each->sizePolicy().retainSizeWhenHidden())
            count(*hidden.emplace_back(each), true);
    NeededWidth(page);
    NarrowWidget(page, width);
    for (QWidget* each : hidden) count(*each, false);
}

}

void NarrowPage(QWidget& page, int width) {
    // Qt lets text fields shrink to a single letter.
    constexpr int kLeastFieldChars = 12;
    std::vector<QLineEdit*> edits;
    for (QLineEdit* each : page.findChildren<QLineEdit*>()) {
        const QWidget* owner = each->parentWidget();
        if (each->minimumWidth() > 0 || qobject_cast<const QAbstractSpinBox*>(owner) ||
            qobject_cast<const QComboBox*>(owner))
            continue;
        each->setMinimumWidth(each->fontMetrics().averageCharWidth() * kLeastFieldChars);
        edits.push_back(each);
    }
    if (NeededWidth(page) > width) Rearrange(page, width);
    for (QLineEdit* each : edits) each->setMinimumWidth(0);
    NeededWidth(page);
}

}
