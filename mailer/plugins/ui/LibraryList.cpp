#include "plugins/ui/LibraryList.h"

#include <QFontDatabase>
#include <QHeaderView>
#include <QPointer>
#include <QPushButton>
#include <QTreeWidget>

#include "plugins/ui/TextNames.h"
#include "ui/base/EmptyPane.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/base/TextDrag.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/OkCancelDialog.h"

namespace mailer::plugins {

using preferences::ItemList;

namespace {

constexpr int kWidestName = 28; // characters
constexpr int kStatusColumn = 2, kScopeColumn = 3, kPathColumn = 4;

}

ItemList* MakeLibraryList(const char* name, bool showsScope) {
    auto* list =
        new ItemList(name, {NamedText::LibraryName, NamedText::LibraryVersion, NamedText::LibraryStatus,
                            NamedText::LibraryScope, NamedText::LibraryPath});
    list->View().setColumnHidden(kScopeColumn, !showsScope);
    list->View().setTextElideMode(Qt::ElideMiddle);
    // A long path gives way to the name, which leaves it some space.
    QHeaderView& header = *list->View().header();
    header.setMaximumSectionSize(header.fontMetrics().averageCharWidth() * kWidestName);
    header.setSectionResizeMode(QHeaderView::ResizeToContents);
    header.setSectionResizeMode(kPathColumn, QHeaderView::Stretch);
    return list;
}

void ShowLibraries(ItemList& list, const std::vector<LibraryRow>& rows, int selected) {
    std::vector<QStringList> texts;
    for (const LibraryRow& row : rows) {
        const TextId status = !row.problem.empty() ? TextId(NamedText::LibraryNotLoaded)
                              : row.isReady        ? TextId(Text::CheckerStatusOk)
                                                   : Text::Error;
        texts.push_back({QString::fromStdString(row.name), QString::fromStdString(row.version), Lng(status),
                         QString::fromStdString(row.scope), QString::fromStdString(row.path)});
    }
    list.SetRows(texts, selected);
    for (int index = 0; const LibraryRow& row : rows) {
        list.Row(index).setToolTip(0, LiteralToolTip(QString::fromStdString(row.name)));
        list.Row(index).setToolTip(kStatusColumn, LiteralToolTip(QString::fromStdString(row.problem)));
        list.Row(index++).setToolTip(kPathColumn, LiteralToolTip(QString::fromStdString(row.path)));
    }
}

void ShowAsLoading(ItemList& list) {
    list.setEnabled(false);
    static_cast<EmptyPane*>(list.findChild<QFrame*>("pnEmpty"))->SetText(Lng(NamedText::LibraryLoading));
}

std::vector<std::filesystem::path> ChooseLibraries(QWidget* owner, TextId title, TextId filter,
                                                   const std::filesystem::path& start) {
    TOpenDialog dialog;
    dialog.title = Lng(title);
    dialog.filter = Lng(filter);
    dialog.initialDir = QString::fromStdString(start);
    dialog.allowMultiSelect = true;
    std::vector<std::filesystem::path> paths;
    if (!dialog.Execute(owner)) return paths;
    for (const QString& file : dialog.files)
        if (std::error_code ignored; std::filesystem::exists(file.toStdString(), ignored))
            paths.push_back(std::filesystem::absolute(file.toStdString(), ignored));
    return paths;
}

void ShowTextWindow(QWidget* owner, const QString& title, const QString& text, bool isHtml) {
    const QPointer dialog = new OkCancelDialog(owner, "THTVForm", title);
    auto* view = new TextBrowser;
    view->setObjectName("Viewer");
    view->setOpenExternalLinks(true);
    if (!isHtml) view->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    isHtml ? view->setHtml(text) : view->setPlainText(text.trimmed());
    dialog->Add(view, 1);
    dialog->CancelButton().hide();
    dialog->resize(560, 400);
    dialog->exec();
    delete dialog;
}

}
