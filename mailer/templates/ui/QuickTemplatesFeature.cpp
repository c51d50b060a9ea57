/*
 * Runs the windows in which quick templates are edited and chosen. Requests without an owner share
 * one non-modal editor, which ShowEditor creates or brings to the front, while a request with an
 * owner gets a modal editor of its own. Both report stored changes through onStored to
 * QuickTemplatesChanged, which refreshes the template lists, the shared editor and the listeners
 * of `changed`.
 */
#include "templates/ui/QuickTemplatesFeature.h"

#include "templates/ui/QuickTemplateSelector.h"
#include "templates/ui/QuickTemplatesEditor.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/WindowInput.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"

namespace mailer::templates {

const Command<QuickTemplatesFeature> QuickTemplatesFeature::kCommands[] = {
    {"ActionEditQuckTemplates"_id, &QuickTemplatesFeature::Edit}};

QuickTemplatesFeature::QuickTemplatesFeature(Services& services)
    : services_(services),
      runner_(*this, services.window.ListCommands(), kCommands),
      windowsOffer_(services.interfaces.Provide<QuickTemplateWindows>(*this)),
      framesOffer_(services.interfaces.Provide<TemplateFrames>(*this)) {}

QuickTemplatesFeature::~QuickTemplatesFeature() = default;

bool QuickTemplatesFeature::PrepareExit(bool mayAsk) {
    // A closed editor stays in editor_ as a hidden window, so visibility decides whether anything
    // is open.
    if (!editor_ || !editor_->isVisible()) return true;
    if (!mayAsk) return editor_->SaveSilently();
    // Brings the window to the front first, since closing it with changes may lead to a question.
    // close() returns false if the window stays open.
    if (editor_->HasChanges()) ShowEditor();
    return editor_->close();
}

void QuickTemplatesFeature::Edit(TProperty&) {
    const Ref<TUser> account = services_.selection.Account();
    EditQuickTemplates(account ? *account : services_.store.Root(), nullptr);
}

TQTemplatesEditor& QuickTemplatesFeature::ShowEditor() {
    if (editor_ && editor_->isVisible()) {
        editor_->ReloadIfUnchanged();
    } else {
        // A closed editor is replaced instead of shown again, so nothing of its earlier state
        // remains.
        editor_ = std::make_unique<TQTemplatesEditor>(services_, nullptr);
        editor_->onStored = [this] { QuickTemplatesChanged(); };
    }
    // Removes only the minimized flag, so a maximized window stays maximized.
    editor_->setWindowState(editor_->windowState() & ~Qt::WindowMinimized);
    editor_->show();
    editor_->raise();
    editor_->activateWindow();
    PassKeysTo(*editor_);
    return *editor_;
}

void QuickTemplatesFeature::EditQuickTemplates(const TUser& account, QWidget* owner) {
    if (!owner) return ShowEditor().SelectAccount(account);
    TQTemplatesEditor editor(services_, owner);
    editor.onStored = [this] { QuickTemplatesChanged(); };
    editor.SelectAccount(account);
    editor.exec();
}

void QuickTemplatesFeature::NewTemplate(const TUser& account, const std::string& text) {
    ShowEditor().NewTemplate(account, text);
}

const TQTemplate* QuickTemplatesFeature::SelectQuickTemplate(QWidget* owner, const TUser& account,
                                                             const std::string& startText) {
    TQTSelector selector(services_.store, account, QString::fromStdString(startText), owner);
    // Cancelling gives null.
    return selector.exec() == QDialog::Accepted ? selector.GetChoice() : nullptr;
}

void QuickTemplatesFeature::QuickTemplatesChanged() {
    for (const NameId query :
         {"Templates"_id, "NewMessageQTList"_id, "ReplyMessageQTList"_id, "ForwardMessageQTList"_id})
        services_.controller.Manager().RefreshDynamic(query);
    if (editor_ && editor_->isVisible()) editor_->ReloadIfUnchanged();
    changed.Notify();
}

}
