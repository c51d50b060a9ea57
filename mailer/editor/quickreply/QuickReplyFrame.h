#pragma once

#include <QTimer>
#include <QWidget>
#include <functional>
#include <memory>

#include "message/content/MsgContent.h"
#include "ui/definitions/Properties.h"
#include "ui/shell/MessageId.h"

class QComboBox;
class QLabel;
class QPushButton;

namespace mailer {
struct Services;
class TXTHeaderEditorItems;
}
namespace mailer::editctl {
class SpellCommands;
}

namespace mailer::editor {

class TEditDriver;
class TWAGHandlerBase;

// Lets the user answer a message without the message editor. It shows a hint until it gets the focus, and
// again when it is left without a text. The driver "html" must be registered.
class TFrQreply final : public QWidget, private IPropertyClient {
public:
    struct Original {
        MessageId id = {};
        Ref<TMsgContent> content = {};
        QString quotedText = {};
    };
    // `getOriginal` is called when the frame becomes active. The reply goes to that message, whatever is
    // shown when it is sent.
    TFrQreply(Services& services, std::function<Original()> getOriginal, QWidget* parent = nullptr);
    ~TFrQreply() override;

    bool IsActive() const { return isActive_; }
    void SetActive(bool active);

    // A text that has been written and not sent.
    struct Unsent {
        MessageId message = {};
        QString text = {}, recipient = {};
        Ref<TMsgContent> original = {}; // null if it could not be read
    };
    bool HasUnsent() const;
    // Returns the text and shows the hint again. What is typed on was meant for the same person, so the field
    // ignores it until the user clicks it or goes to it with the keyboard.
    Unsent TakeUnsent();
    // Continues with a text for the message that `getOriginal` returns.
    void Resume(const Unsent& unsent);
    // Returns the message that is being answered, or none.
    MessageId Message() const { return original_.id; }

    TEditDriver& Driver() const { return *driver_; }

private:
    void changeEvent(QEvent* event) override;
    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    bool TakeKey(QEvent& event);
    void PropertyChanged(TProperty& command, NameId) override;
    void FocusChanged(QWidget* earlier, QWidget* focused);
    void ListRecipients();
    // Returns an empty text for the original's blind recipients.
    QString ChosenRecipient() const;
    void ShowSender();
    void UpdateSend();
    void Reply(bool sends);
    // Replaces the document by a page with these colours.
    void LoadPage(const std::string& html);

    Services& services_;
    const std::function<Original()> getOriginal_;
    const std::unique_ptr<TPropertyCollection> editCommands_, frameCommands_;
    const std::unique_ptr<TEditDriver> driver_;
    const std::unique_ptr<editctl::SpellCommands> spelling_;
    QLabel* const sender_;
    QComboBox* const recipients_;
    TXTHeaderEditorItems* const header_;
    QPushButton* const send_;
    const std::unique_ptr<TWAGHandlerBase> completion_;
    QTimer leaveTimer_;
    Original original_;
    QString quotation_; // the text before the user has written anything
    bool isActive_ = false, isActivatedByClick_ = false, ignoresTyping_ = false;
};

}
