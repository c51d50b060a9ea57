#include "ui/pages/NarrowPage.h"

#include <QAbstractItemView>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLayout>
#include <QRadioButton>

namespace mailer {
namespace {

QString BreakLines(const QString& text, const QFontMetrics& metrics, int width) {
    QString done, line;
    for (const QString& word : QString(text).replace(u'\n', u' ').split(u' ')) {
        const QString longer = line.isEmpty() ? word : line + u' ' + word;
        const bool fits = line.isEmpty() || metrics.horizontalAdvance(longer) <= width;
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

}

void NarrowPage(QWidget& page, int width) {
    for (const double share : {1.0, 0.8, 0.6, 0.45}) {
        if (NeededWidth(page) <= width) return;
        const auto shorten = [&](auto& widget) {
            const QFontMetrics metrics = widget.fontMetrics();
            const int limit = static_cast<int>(width * share);
            if (metrics.size(0, widget.text()).width() > limit)
                widget.setText(BreakLines(widget.text(), metrics, limit));
        };
        for (QCheckBox* each : page.findChildren<QCheckBox*>()) shorten(*each);
        for (QRadioButton* each : page.findChildren<QRadioButton*>()) shorten(*each);
        for (QLabel* each : page.findChildren<QLabel*>())
            if (!each->wordWrap() && !each->text().isEmpty() && !Qt::mightBeRichText(each->text()))
                shorten(*each);
    }
    if (NeededWidth(page) <= width) return;
    for (QComboBox* each : page.findChildren<QComboBox*>()) {
        each->view()->setMinimumWidth(each->sizeHint().width()); // The list still shows the whole texts.
        each->setMinimumContentsLength(8);
        each->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    }
}

}
