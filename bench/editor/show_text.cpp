// Shows a file in the plain-text control, to try the control by hand. The file is never written.
//
//     show_text [--view] [--dark] FILE
//
// --view shows it as the message viewer does, read-only and wrapped, with the search bar on Ctrl+F. Otherwise
// it can be edited, and Ctrl+F and Ctrl+H open the dialogs.

#include <QApplication>
#include <QBoxLayout>
#include <QFile>
#include <cstdio>

#include "core/Unicode.h"
#include "editctl/profiles/ViewProfiles.h"
#include "editctl/search/SearchFrame.h"
#include "editctl/search/Searcher.h"
#include "store/config/InputHistory.h"
#include "ui/base/Glyphs.h"

using namespace mailer;
using namespace mailer::editctl;

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    const QStringList arguments = QApplication::arguments();
    QFile file(arguments.last());
    if (argc < 2 || !file.open(QIODevice::ReadOnly)) {
        std::fputs("usage: show_text [--view] [--dark] FILE\n", stderr);
        return 2;
    }
    if (arguments.contains("--dark")) QApplication::setPalette(QPalette(QColor(0x30, 0x30, 0x34)));
    FollowApplicationColors();

    QWidget window;
    auto* layout = new QVBoxLayout(&window);
    auto* editor = new TPlainEdW;
    TWEmailTextStrings& lines = editor->UseEmailText();
    lines.SetDetectSignature(true);
    lines.SetDetectHeaders(file.fileName().endsWith(".eml"));
    editor->SetStyleProvider(GetViewStyleProvider());
    const auto history = std::make_shared<TInputHistory>();
    if (arguments.contains("--view")) {
        editor->SetWordWrap(true);
        ApplyViewerPreferences(*editor);
        auto* bar = new TSearchFrame(&window);
        bar->SetEditor(editor);
        bar->SetHistory(history);
        layout->addWidget(bar);
        QObject::connect(editor, &TPlainEdW::StartSearch, bar,
                         [bar] { bar->SetSearchVisibleEx(true, true); });
    } else {
        ApplyEditorPreferences(*editor);
        (new TWMESearcher(*editor, "SearchText", "ReplaceText"))->getHistory = [history] { return history; };
    }
    layout->addWidget(editor);
    QObject::connect(editor, &TPlainEdW::LinkClicked, &window, &QWidget::setWindowTitle);
    editor->SetText(QString::fromStdString(TextOfBytes(file.readAll().toStdString())));
    editor->setFocus();
    window.resize(800, 600);
    window.show();
    return QApplication::exec();
}
