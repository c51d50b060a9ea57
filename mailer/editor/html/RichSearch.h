#pragma once

#include <QString>
#include <QTextDocument>
#include <functional>
#include <memory>
#include <optional>

class QTextEdit;

namespace mailer {
class TInputHistory;
}

namespace mailer::editor {

// Finds and replaces text in a rich-text editor.
class RichSearch {
public:
    explicit RichSearch(QTextEdit& editor) : editor_(editor) {}

    std::function<std::shared_ptr<TInputHistory>()> getHistory; // May stay unset.

    void ShowFindDialog();
    void ShowReplaceDialog();
    // Repeats the last search or replacement, and tells the user if nothing is found.
    void FindNext(bool backwards);

private:
    // Asks if the user wants that. Returns false, and leaves the match selected, after Cancel.
    bool Replace(QTextCursor& match);
    void ReplaceAll();
    void ReportNotFound();

    QTextEdit& editor_;
    QString text_;
    std::optional<QString> replacement_;
    bool prompts_ = false;
    QTextDocument::FindFlags flags_;
};

}
