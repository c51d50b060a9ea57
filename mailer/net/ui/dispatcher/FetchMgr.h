#pragma once

#include <QMainWindow>
#include <functional>
#include <memory>
#include <optional>

#include "net/transfer/DispatchRound.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Services.h"

class QLabel;
class QSplitter;

namespace mailer {

namespace editctl {
class TPlainEdW;
}
class TJoxGauge;
class TXTreeView;

// The mail dispatcher: it lists the messages on a POP3 server and lets the user flag each of them while the
// session waits. It deletes itself when it is closed and the session has stopped waiting.
class TFetchMgr final : public QMainWindow, private DispatchRound::Watcher {
public:
    // Receives a message that the user wanted at once. `action` is the id of "open", "reply", "reply_all" or
    // "forward".
    using Fetched = std::function<void(TUser& account, std::shared_ptr<ByteFile> raw, NameId action)>;

    TFetchMgr(Services& services, std::shared_ptr<DispatchRound> round, Fetched fetched);
    ~TFetchMgr() override;

    const TUser& Account() const { return *round_->account; }
    bool ListsAllMessages() const { return round_->entries.size() == round_->serverCount; }

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    void SetUpList();
    void FillMessageList();
    void ShowTotals();
    void RememberPane();
    void Request(NameId action);

    void StartTransfer(TProperty&);
    void CancelDispatch(TProperty&) { close(); }
    void MessageAction(TProperty& action) { Request(NameId(action.GetInt())); }
    void ShowPreviewPane(TProperty& shown);
    void ChangeFlags(TProperty& command);
    void Sort(TProperty&);
    static const Command<TFetchMgr> kCommands[];

    void OnProgress(std::uint64_t bytes) override;
    void OnMessage(Result<std::shared_ptr<ByteFile>> raw) override;
    void OnEnded() override;

    Services& services_;
    const std::shared_ptr<DispatchRound> round_;
    const Fetched fetched_;
    const std::unique_ptr<TPropertyCollection> commands_;
    CommandRunner<TFetchMgr> runner_;
    TXTreeView* list_;
    editctl::TPlainEdW* header_;
    QSplitter* splitter_;
    TJoxGauge* progress_;
    QLabel* status_;
    std::optional<NameId> pendingAction_;
};

}
