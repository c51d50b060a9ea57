#pragma once

#include <QMainWindow>

#include "core/base/TextId.h"
#include "store/tracking/MessageTracker.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/MessageId.h"

class QPlainTextEdit;

namespace mailer {
struct Services;
class TaskRun;
}

namespace mailer::msglist {

// The tool window that shows and edits the memo of one message.
class TMsgMemoEditor final : public QMainWindow {
public:
    explicit TMsgMemoEditor(Services& services);
    ~TMsgMemoEditor() override;

    // Shows the memo of another message, or of none, after offering to save changes.
    void SetMessage(MessageId message);

    // Saves changes without a question, and gives the store a moment to finish. For the exit.
    void FinishSaving();

    std::function<void()> onClosed;

protected:
    void changeEvent(QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;

private:
    void Load();
    void ShowCaption();
    std::string TextToStore() const;
    bool Ask(TextId question);
    void LoadSettings();
    void StoreSettings() const;
    void ApplyStayOnTop();
    QColor FontColor() const;
    void ShowFontColor();
    void ChooseMemoFont();

    void Save(TProperty&) { Save(); }
    void Save();
    void RemoveMemo(TProperty&);
    void Close(TProperty&);
    void ToggleStayOnTop(TProperty&);
    void Edit(TProperty& event);
    bool HasMessage(NameId) const;
    static const Command<TMsgMemoEditor> kCommands[];

    Services& services_;
    std::unique_ptr<TPropertyCollection> commands_;
    QPlainTextEdit* memo_;
    MessageId message_, wanted_;
    TrackedMessage tracked_;      // the same as message_, wherever it is by now
    QString sender_, recipients_; // as far as the caption can need them
    bool isAsking_ = false;
    std::optional<std::string> saving_; // the text that is on its way into the store
    std::shared_ptr<TaskRun> lastSave_;
    CommandRunner<TMsgMemoEditor> runner_;
};

}
