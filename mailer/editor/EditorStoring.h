#pragma once

#include <QDeadlineTimer>
#include <QObject>
#include <QPointer>
#include <QTimer>
#include <atomic>
#include <functional>
#include <optional>
#include <vector>

#include "editor/draft/DraftSession.h"
#include "editor/draft/UnsavedMessage.h"
#include "ui/controls/CommandTable.h"

namespace mailer::editor {

class TMsgEditor;

// Saves, queues and sends an editor's message, and decides what happens when its window is closed. The
// message counts as saved only as far as it was taken for a store that has succeeded.
class EditorStoring final : public QObject {
    Q_OBJECT
public:
    explicit EditorStoring(TMsgEditor& editor);
    ~EditorStoring() override { Detach(); }

    // Takes the present content as the one that needs no saving.
    void TakeSavedState();
    bool IsModified() const;
    DraftSession& Session() const { return *session_; }
    // Why the last attempt to store or send failed; empty after a success.
    const std::string& LastFailure() const { return reportedFailure_; }
    // Why the message has not left the Outbox; empty if it was changed or stored since.
    std::string WhyNotSent() const;
    // Whether a stored or sent message remains after closing.
    bool KeepsMessage() const;

    // Sends the message after the usual checks and questions. The window hides as soon as these are over, and
    // comes back if the message could not leave.
    void Send();
    // Further checks before a message is sent or queued, such as of its spelling. False stops.
    std::vector<std::function<bool()>> checksBeforeSending;
    // Whether one of them asks about files beside an encrypted text (Draft::hasReadableFiles).
    std::function<bool()> hasReadableFiles;

    // Asks if necessary and closes the window, possibly later.
    void RequestClose();

    enum class CloseAction { Refuse, Close, Save, DeleteCopy };
    // Asks what is to become of the message, and changes nothing.
    CloseAction AskAboutClosing();
    // Stores a modified message as a draft and waits for a limited time, serving events. Shows no error. If
    // the Outbox is on a server, the message is first kept in a local file, which the next start opens unless
    // the server has taken the draft. If nothing else works, and the user cannot be asked, such a file is
    // made on any disk.
    Status SaveEditorForRestart(bool mayAsk = false);
    // The editor shows the message of this local file, which remains until the message is stored or dropped.
    void SetUnsavedFile(std::filesystem::path file) { unsavedFile_ = std::move(file); }
    void RemoveUnsavedFile();
    // Waits in the same way for a store that is under way.
    Status WaitForStore() { return WaitForStore(kLongestWait); }
    // The same at the exit. A message that the user has asked to send during the save is then sent.
    void FinishStoring();
    // Whether the user is only saving the whole message in an Outbox on a server, which may hang.
    bool IsSavingAllOnServer() const;

    // If the stored copy has been deleted with its account, the message counts as modified.
    void ForgetDeletedCopy();
    // The same if the stored copy was deleted in the Outbox. The window may have the only text.
    void NoticeDeletedCopy();

    // Lets work that has begun go on without the window.
    void Detach();

signals:
    // The modified state may have changed, or storing has begun or ended.
    void StateChanged();

private:
    static constexpr std::chrono::seconds kLongestWait{60};
    enum class Purpose { AutoSave, Save, Print, Restart, SaveAndClose, Queue, Send };
    struct Version {
        Draft draft;
        std::uint64_t revision = 0;
    };

    static const Command<EditorStoring> kCommands[];
    void Run(TProperty& command);
    void SaveToFile(TProperty&);

    bool Differs(const Version& version) const;
    void Edited();
    void AutoSave();
    // Keeps what was typed in a local file, because the end of a session on Wayland gives no warning.
    void TypingPaused();
    bool HasServerOutbox() const;
    bool MayWaitForServer() const;
    bool KeepInLocalFile(UnsavedPlace place);
    // Copies the message to a new local file, and then calls `done` with whether it is safe there.
    void StartLocalCopy(UnsavedPlace place, std::function<void(bool)> done);
    Status WaitForStore(std::chrono::seconds limit);
    void Request(Purpose purpose);
    Status StoreMessage(Purpose purpose, bool recipientsConfirmed = false);
    void DisableEditor();
    void EnableEditor();
    void Dispatch(Purpose purpose);
    bool CheckHeader(const Draft& draft);
    bool ConfirmSending(const Draft& draft, Purpose purpose);
    void SessionChanged();
    void Stored();
    void PrintCopy();
    void Failed();
    void Report(const Error& error);
    void ShowFailure(const Error& error);

    TMsgEditor& editor_;
    const std::shared_ptr<DraftSession> session_;
    Version saved_;
    std::optional<Version> storing_; // what is being stored
    Purpose purpose_ = Purpose::Save;
    std::optional<Purpose> waiting_; // asked for while a save was under way
    QPointer<QWidget> focused_;      // when the window was disabled
    bool closeWanted_ = false, isAsking_ = false, isWaiting_ = false;
    bool isCopyOnlyAutomatic_ = false;
    bool isDraftUnnoticed_ =
        false;                    // Saving has made a draft of a waiting message, and the user was not told.
    std::string reportedFailure_; // Why the text is not saved.
    std::filesystem::path unsavedFile_;
    std::shared_ptr<std::atomic<bool>> isCopyObsolete_; // for the last local copy, which may be under way
    bool isUnsavedFileNewer_ = false; // It holds more than the version that is being stored.
    QTimer saveTimer_, pauseTimer_;
    QDeadlineTimer putOffLimit_; // Until then, typing restarts pauseTimer_.
    EventWatcher outboxWatcher_;
    CommandRunner<EditorStoring> runner_;
};

}
