#pragma once

#include <QMainWindow>
#include <memory>
#include <string>

#include "store/accounts/Account.h"
#include "store/config/AccountLog.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Services.h"

class QPushButton;

namespace mailer {

namespace editctl {
class TPlainEdW;
class TSearchFrame;
}

// The viewer of an account's log. It opens at the end of the log, reads earlier lines when they are needed,
// and appends new ones as they are written.
class TLogForm final : public QMainWindow {
public:
    explicit TLogForm(Services& services);
    ~TLogForm() override;

    void LoadAccountLog(Ref<TUser> account);
    const TUser* Account() const { return account_ ? &*account_ : nullptr; }

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    // Reads about this many more bytes and shows them above the lines in view.
    void LoadEarlier(std::size_t bytes);
    // Reads twice as much as has been read.
    void LoadMore() { LoadEarlier(lines_.size()); }
    void ShowLines();
    void Append(const std::string& lines);
    QString TextToShow(std::string_view lines) const;
    void StorePlace();

    void Copy(TProperty&);
    void SelectAll(TProperty&);
    void Search(TProperty& command);
    void Highlights(TProperty& only);
    void Clear(TProperty&);
    void Close(TProperty&) { close(); }
    bool CanCopy(NameId) const;
    static const Command<TLogForm> kCommands[];

    Services& services_;
    const std::unique_ptr<TPropertyCollection> commands_;
    CommandRunner<TLogForm> runner_;
    editctl::TPlainEdW* text_;
    editctl::TSearchFrame* search_;
    QPushButton* earlier_;
    Ref<TUser> account_;
    std::shared_ptr<TLogThread::Reader> reader_; // Null if the log could not be read.
    int generation_ = 0;                         // Tells the lines of the present reader from stale ones.
    std::string lines_;                          // All that were read, whatever the mode.
    bool isLoading_ = false;
};

}
