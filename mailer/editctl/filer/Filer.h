#pragma once

#include <QString>
#include <filesystem>
#include <string>
#include <string_view>

#include "core/base/Result.h"

class QWidget;

namespace mailer::editctl {

class TPlainEdW;

// The file types of its dialogs choose the encoding. Main thread only.
class TWMEFiler {
public:
    enum class Dialog { Open, Save };

    // Makes the control's commands "BlockRead" and "BlockWrite" insert a file and save the selection.
    static void Attach(TPlainEdW& control);
    // These ask for a file and show any error. LoadText returns an empty text if there is nothing to insert.
    static QString LoadText(QWidget* owner);
    static void SaveText(QWidget* owner, const QString& text);

    // Returns the filter for a TOpenDialog, and the charset of one of its types; empty for detection.
    static QString BuildFilter(Dialog dialog);
    static std::string CharsetOfType(Dialog dialog, int filterIndex);

    static Result<std::string> ReadFile(const std::filesystem::path& path, std::string_view charset);
    // Appends in the encoding that the file has. Fails with Invalid, and writes nothing, if the charset lacks
    // a character. With `convert`, the whole file is then written in UTF-8 instead.
    struct WriteOptions {
        bool append = false, convert = false;
    };
    static Status WriteFile(const std::filesystem::path& path, std::string_view text,
                            std::string_view charset, WriteOptions options);
};

}
