/*
 * Runs a modal dialog that lists glyphs below two fixed rows and turns the chosen row into a
 * NameId. Row 0 stands for the item's own image and row 1 for none, so glyphs start at row 2, and
 * the filter, the initial selection and the result all rely on that order. Typing hides rows that
 * don't match and keeps the selection on a visible row, while Up and Down move through the list
 * without taking the focus from the search field.
 */
#include "ui/controls/ImageChooser.h"

#include <QDialog>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QListWidget>
#include <QShortcut>
#include <QVBoxLayout>

#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/controls/TextNames.h"
#include "ui/definitions/Layout.h"

namespace mailer {

std::optional<NameId> SelectImage(QWidget* parent, NameId current, TIdentCache& names) {
    QDialog dialog(parent);
    dialog.setObjectName(QStringLiteral("frmSelectImage"));
    dialog.setWindowTitle(Lng(NamedText::CstImages));
    auto* filter = new QLineEdit;
    filter->setClearButtonEnabled(true);
    filter->setPlaceholderText(Lng(NamedText::CstSearchImages));
    auto* list = new QListWidget;
    list->setObjectName(QStringLiteral("xtvImages"));
    list->setIconSize({22, 22});
    list->setUniformItemSizes(true);
    list->addItem(Lng(NamedText::CstImageDefault));
    list->addItem(Lng(NamedText::CstImageNone));
    for (const QString& name : GlyphNames()) {
        const QIcon glyph = Glyph(name.toStdString());
        if (glyph.isNull()) continue;
        // The row shows hyphens, but the raw name is kept in UserRole because the result is
        // registered from it: "arrow_left" is listed as "arrow-left" and returned as "arrow_left".
        list->addItem(new QListWidgetItem(glyph, QString(name).replace(u'_', u'-')));
        list->item(list->count() - 1)->setData(Qt::UserRole, name);
        if (KeywordHash(name.toStdString()) == current) list->setCurrentRow(list->count() - 1);
    }
    // No glyph row matched `current`. That is normal for 0 and kNoImage, and an id without a
    // listed glyph falls back to row 0.
    if (!list->currentItem()) list->setCurrentRow(current == TGuiTag::kNoImage ? 1 : 0);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    auto* all = new QVBoxLayout(&dialog);
    all->addWidget(filter);
    all->addWidget(list);
    all->addWidget(buttons);
    dialog.resize(420, 520);

    QObject::connect(filter, &QLineEdit::textChanged, list, [list](const QString& text) {
        int firstMatch = 0;
        // Going backwards leaves the topmost match in firstMatch: with matches in rows 9 and 4, it
        // ends as 4. Without a match it stays 0, so the selection moves to the default row.
        for (int i = list->count() - 1; i >= 2; --i) {
            const bool matches = list->item(i)->text().contains(text, Qt::CaseInsensitive);
            list->item(i)->setHidden(!matches);
            if (matches) firstMatch = i;
        }
        // The first two rows are always visible, but are not what someone searches for.
        if (list->currentItem()->isHidden() || (!text.isEmpty() && list->currentRow() < 2))
            list->setCurrentRow(firstMatch);
    });
    for (const int step : {-1, 1})
        new QShortcut(
            step < 0 ? Qt::Key_Up : Qt::Key_Down, filter,
            [list, step] {
                // Steps over hidden rows. If none is visible in that direction, `row` ends as -1
                // or count() and the selection stays where it is.
                int row = list->currentRow() + step;
                while (row >= 0 && row < list->count() && list->item(row)->isHidden()) row += step;
                if (row >= 0 && row < list->count()) list->setCurrentRow(row);
            },
            Qt::WidgetShortcut);
    QObject::connect(list, &QListWidget::itemDoubleClicked, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    if (dialog.exec() != QDialog::Accepted || !list->currentItem()) return std::nullopt;
    if (list->currentRow() < 2) return list->currentRow() == 0 ? 0 : TGuiTag::kNoImage;
    return names.RegisterName(list->currentItem()->data(Qt::UserRole).toString().toStdString());
}

}
