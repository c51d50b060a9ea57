#pragma once

#include <QString>
#include <filesystem>
#include <optional>

#include "core/base/Result.h"

class QWidget;

namespace mailer::editctl {
class TPlainEdW;
}

// What edit controls and drivers insert from outside the document, or save from it.
namespace mailer::editor {

// Reads UTF-8, UTF-16 with a byte order mark, or else text in the legacy code page.
Result<QString> ReadTextFile(const std::filesystem::path& path);

// These ask for a file and show any error.
std::optional<QString> AskForTextFile(QWidget* owner, bool forQuoting);
void SaveTextToFile(QWidget* owner, const QString& text);

// Makes the control's commands "BlockRead" and "BlockWrite" insert a file and save the selection.
void AttachTextFiler(editctl::TPlainEdW& control);

QString CurrentDateText();
QString CurrentTimeText();

}
