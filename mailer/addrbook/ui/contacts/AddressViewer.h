#pragma once

#include <QMainWindow>
#include <QTimer>
#include <functional>
#include <memory>
#include <vector>

#include "addrbook/ui/forms/BookContext.h"
#include "message/rfc822/AddressList.h"
#include "ui/controls/CommandTable.h"

namespace mailer::addrbook {

class ContactPage;

// The tool window that shows what the books know about the correspondents of the current message.
class TAddressViewer final : public QMainWindow {
public:
    TAddressViewer(BookContext& context, QWidget* owner);
    ~TAddressViewer() override;

    // Offers the addresses and shows the first one.
    void ShowAddresses(const std::vector<std::string>& addresses);

    std::function<void()> onClosed;

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    static const Command<TAddressViewer> kCommands[];

    void ShowAddress();
    void ApplySettings();
    void Close(TProperty&) { close(); }
    void Print(TProperty&);
    void Edit(TProperty&);
    void Search(TProperty&) { ShowAddress(); }
    void SetOnTop(TProperty& isOn);
    void ChangeFont(TProperty&);

    BookContext& context_;
    const std::unique_ptr<TPropertyCollection> commands_;
    std::unique_ptr<CommandRunner<TAddressViewer>> runner_;
    QComboBox* const addresses_;
    ContactPage* const page_;
    QTimer typingTimer_;
    EventWatcher watcher_;
};

}
