#pragma once

#include <QDialog>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "message/content/MsgContent.h"
#include "ui/shell/MessageId.h"

class QComboBox;
class QLabel;
class QLineEdit;
class QListWidget;
class QStackedWidget;

namespace mailer {
struct Services;
class TXTHeaderViewerItems;
}
namespace mailer::editctl {
class TPlainEdW;
}
namespace mailer::html {
class TViewerCss;
}

namespace mailer::templates {

class PreviewOptions;
class TPreviewTemplate;

// The window "Preview Template". It shows the message that a template makes of a test message.
class TTemplatePreviewer final : public QDialog {
public:
    TTemplatePreviewer(Services& services, QWidget* owner);

    // Does nothing if all three are the same as last time. The account may be null.
    void Preview(const std::string& text, const Ref<TUser>& account, std::uint32_t viewerProfile);
    // Loads the message in the background and then previews again.
    void LoadTestMessage(MessageId message);

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    QWidget* CreateMessagePage();
    void Refresh();
    void ShowHeaders(const TPreviewTemplate& processor);
    void ShowHtml(const std::string& text, const TPreviewTemplate& processor);
    void FillFiles(const TPreviewTemplate& processor);

    Services& services_;
    std::optional<std::string> text_;
    Ref<TUser> account_;
    std::uint32_t profile_ = 0;
    MessageId wantedMessage_;
    Ref<TMsgContent> original_;

    TXTHeaderViewerItems* headers_;
    QStackedWidget* views_;
    editctl::TPlainEdW* plainView_;
    html::TViewerCss* htmlView_ = nullptr;
    QListWidget* files_;
    QLabel *effects_, *testMessage_;
    PreviewOptions* options_;
    QComboBox* mode_;
    QWidget* recipients_; // of a new message; they are never stored
    QLineEdit *to_, *cc_;
};

}
