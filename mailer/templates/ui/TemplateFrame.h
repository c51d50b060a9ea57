#pragma once

#include <QTimer>
#include <QWidget>
#include <memory>
#include <optional>
#include <string>

#include "store/accounts/Account.h"
#include "ui/definitions/Properties.h"

namespace mailer {
struct Services;
}
namespace mailer::editctl {
class SpellCommands;
}
namespace mailer::editor {
class TEditDriver;
}

namespace mailer::templates {

class TTemplatePreviewer;

// The embeddable editor of a template, with menus that insert macros and a live preview. While no "html"
// driver is registered, an HTML template is edited as its source text.
class TFr_Template : public QWidget, private IPropertyClient, private IDynamicItemProvider {
    Q_OBJECT
public:
    enum class Formats { All, PlainOnly };
    TFr_Template(Services& services, QWidget* parent, Formats formats = Formats::All);
    ~TFr_Template() override;

    // Sets the account whose values the preview uses. Null is allowed.
    void SetAccount(Ref<TUser> account);
    // Afterwards the frame counts as not modified.
    void SetText(const std::string& text);
    // Returns exactly the text that was set, unless the user has changed it.
    std::string GetText() const;
    bool IsModified() const;

    QSize sizeHint() const override { return {480, 320}; }

signals:
    // The user has changed the template.
    void Changed();

protected:
    void hideEvent(QHideEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void PropertyChanged(TProperty& property, NameId subValue) override;
    std::vector<DynamicItem> Items(NameId query) override;
    void RunCommand(TProperty& command);

    // Returns the driver that was replaced.
    std::shared_ptr<editor::TEditDriver> BindDriver(std::shared_ptr<editor::TEditDriver> driver);
    void SwitchFormat(bool toHtml);
    void UpdateCommands();
    void InsertMacro(const QString& macro);
    void Insert(const QString& text);
    void OpenSmileyPanel();
    void ShowPreview(bool show);
    void RefreshPreview();
    std::uint32_t ViewerProfile() const;

    Services& services_;
    Ref<TUser> account_;
    const std::unique_ptr<TPropertyCollection> editCommands_, frameCommands_;
    QWidget* const editorPanel_;
    std::shared_ptr<editor::TEditDriver> driver_; // Shared with a command that runs.
    const std::unique_ptr<editctl::SpellCommands> spelling_;
    std::string loadedText_;
    bool isFormatChanged_ = false;
    bool ignoresChanges_ = false;
    TTemplatePreviewer* previewer_ = nullptr;
    QTimer previewTimer_;
};

// Creates frames for windows that have no Services. Get it from Services::interfaces.
class TemplateFrames {
public:
    virtual TFr_Template* CreateFrame(QWidget* parent) = 0;

protected:
    ~TemplateFrames() = default;
};

// Runs the dialog "Edit template". Returns nothing if the user cancels.
std::optional<std::string> EditTemplate(Services& services, QWidget* owner, Ref<TUser> account,
                                        const std::string& text);

}
