#pragma once

#include <QDialog>
#include <memory>
#include <vector>

#include "editor/completion/Completion.h"
#include "editor/draft/Originals.h"
#include "message/content/ContentLoader.h"
#include "templates/makers/AutoMaker.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

class QComboBox;
class QDialogButtonBox;
class QLabel;
class QProgressBar;
class QTabBar;

namespace mailer::editor {

// Passes stored messages on unchanged to new recipients. The window deletes itself when it is closed, and
// closing it stops after the message in progress.
class TMsgRedirector final : public QDialog {
public:
    TMsgRedirector(Services& services, const templates::TemplateHelp& help, TUser& account,
                   const std::vector<MessageId>& messages, ContentHelp loading);
    ~TMsgRedirector() override;

    void done(int result) override;

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    static const Command<TMsgRedirector> kCommands[];
    void EditField(TProperty& command);

    void AddRedirectMessages(const std::vector<MessageId>& messages);
    void FillAccounts(const TUser& chosen);
    Ref<TMailMessage> Read(MessageId message) const;
    Ref<TUser> Account() const;
    void ShowMessage();
    void Start(templates::StoreMode mode);
    // Asks before encrypted messages are passed on as they are. The new recipients may lack the key.
    bool ConfirmEncrypted(std::size_t count);
    struct Step {
        std::shared_ptr<templates::TAutoRedirectMaker> maker; // null if no message is left
        OriginalRef original;
    };
    Result<Step> PrepareNext(templates::StoreMode mode);
    void RemoveFirst();
    void SetWorking(bool isWorking);

    Services& services_;
    const templates::TemplateHelp& help_;
    const ContentHelp loading_;
    std::vector<MessageId> messages_; // those not redirected yet, one for each tab
    std::shared_ptr<templates::TAutoRedirectMaker> lastMaker_;
    TXTHeaderEditorItems* const header_;
    QComboBox* const accounts_;
    QTabBar* const tabs_;
    QLabel* const progressText_;
    QProgressBar* const progress_;
    std::vector<QPushButton*> starters_;
    TWAGHandlerBase completion_;
    Selection selection_;
    const std::unique_ptr<TPropertyCollection> commands_;
    std::unique_ptr<TPropertyCollection> listCommands_, viewerCommands_;
    std::unique_ptr<MessageView> viewer_;
    CommandRunner<TMsgRedirector> runner_;
};

}
