#include "editor/controls/TextFiles.h"

#include <QDateTime>
#include <QLocale>
#include <QStringDecoder>

#include "core/Texts.h"
#include "core/Unicode.h"
#include "editctl/filer/Filer.h"
#include "editor/controls/TextNames.h"
#include "editor/draft/Draft.h"
#include "message/content/AttachmentFiles.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer::editor {

Result<QString> ReadTextFile(const std::filesystem::path& path) {
    const Result<Ref<TAttach>> file = OpenAttachmentFile(path);
    if (!file) return file.error();
    const Result<std::unique_ptr<InputStream>> input = (*file)->Open();
    if (!input) return input.error();
    const Result<std::string> raw = ReadAll(**input, TAttach::kMaxText);
    if (!raw) return raw.error();
    const QByteArrayView bytes(raw->data(), std::ssize(*raw));
    if (const auto encoding = QStringConverter::encodingForData(bytes))
        return QString(QStringDecoder(*encoding).decode(bytes));
    return QString::fromStdString(TextOfBytes(*raw));
}

std::optional<QString> AskForTextFile(QWidget* owner, bool forQuoting) {
    TOpenDialog dialog;
    dialog.title = Lng(forQuoting ? NamedText::EdInsertFileQuoted : NamedText::EdInsertFile);
    dialog.filter = Lng(Text::TextFilesTxtTxtAll);
    if (!dialog.Execute(owner)) return {};
    const Result<QString> text = ReadTextFile(dialog.fileName.toStdString());
    if (text) return *text;
    ShowError(owner, text.error());
    return {};
}

void SaveTextToFile(QWidget* owner, const QString& text) { editctl::TWMEFiler::SaveText(owner, text); }

void AttachTextFiler(editctl::TPlainEdW& control) { editctl::TWMEFiler::Attach(control); }

QString CurrentDateText() { return QLocale().toString(QDate::currentDate(), QLocale::LongFormat); }

QString CurrentTimeText() { return QLocale().toString(QTime::currentTime(), QLocale::ShortFormat); }

}
