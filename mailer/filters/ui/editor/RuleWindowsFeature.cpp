/*
 * Connects two commands to the sorting-office editor: "AccountMsgSort" opens it for the account of
 * the command folder, and "CreateFilter" makes a rule from the focused message of a list. The main
 * list gets its ListCommands in the constructor, and Begin attaches another to each list window
 * that opens. Both commands reach the editor through ShowEditor, which reuses a visible window.
 * PrepareExit and the destructor commit the rule still being edited there.
 */
#include "filters/ui/editor/RuleWindowsFeature.h"

#include "filters/ui/editor/ActionEditor.h"
#include "filters/ui/editor/RuleCreator.h"
#include "ui/controls/WindowInput.h"
#include "ui/shell/CommandFolder.h"
#include "ui/shell/ListWindows.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"
#include "ui/shell/UserRights.h"

namespace mailer::filters {

// Carries out CreateFilter for one message list.
class RuleWindowsFeature::ListCommands {
public:
    ListCommands(RuleWindowsFeature& feature, QWidget& window, Selection& selection,
                 TPropertyCollection& commands)
        : feature_(feature),
          window_(window),
          selection_(selection),
          runner_(*this, commands, kCommands),
          watcher_(selection.stateChanged.Watch([this] { runner_.UpdateEnabled(); })) {
        // The watcher runs only on later changes of the selection, so the initial state is set
        // here.
        runner_.UpdateEnabled();
    }

private:
    bool CanCreate(NameId) const {
        return selection_.FocusedMessage() &&
               !IsRestricted(feature_.services_.interfaces, Restriction::SortingOffice);
    }

    void Create(TProperty&) {
        // What follows CreateRuleFromMessage uses this reference and the result, not the members,
        // so it does not depend on this object still being there.
        RuleWindowsFeature& feature = feature_;
        const auto created =
            CanCreate({}) ? CreateRuleFromMessage(feature.services_, &window_, selection_.FocusedMessage())
                          : std::nullopt;
        if (feature.editor_) feature.editor_->Refresh();
        if (created && created->opensEditor)
            feature.ShowEditor(*created->owner).FocusRuleByUID(created->uid, created->set);
    }

    static constexpr Command<ListCommands> kCommands[] = {
        {"CreateFilter"_id, &ListCommands::Create, &ListCommands::CanCreate}};

    RuleWindowsFeature& feature_;
    QWidget& window_;
    Selection& selection_;
    CommandRunner<ListCommands> runner_;
    // Must stay below runner_: members are destroyed in reverse order, so the runner outlives the
    // watcher that calls it.
    const EventWatcher watcher_;
};

const Command<RuleWindowsFeature> RuleWindowsFeature::kCommands[] = {
    {"AccountMsgSort"_id, &RuleWindowsFeature::EditRules, &RuleWindowsFeature::MayEdit}};

RuleWindowsFeature::RuleWindowsFeature(Services& services)
    : services_(services),
      runner_(*this, services.window.Commands(), kCommands),
      mainList_(std::make_shared<ListCommands>(*this, services.window.Widget(), services.selection,
                                               services.window.ListCommands())) {
    watchers_.push_back(services.selection.stateChanged.Watch([this] { runner_.UpdateEnabled(); }));
}

RuleWindowsFeature::~RuleWindowsFeature() {
    // The QPointer is null once the window has been deleted elsewhere, so both steps then do
    // nothing.
    if (editor_) editor_->CommitRule(false);
    delete editor_;
}

void RuleWindowsFeature::Begin() {
    if (auto* lists = services_.interfaces.Find<ListWindows>())
        watchers_.push_back(lists->opening.Watch([this](ListWindow& list) {
            // The list window's own collection holds these commands, not this class.
            list.attached.push_back(
                std::make_shared<ListCommands>(*this, list.widget, list.selection, list.listCommands));
        }));
}

bool RuleWindowsFeature::PrepareExit(bool mayAsk) {
    // A failed commit stops the exit only if mayAsk is true. With false, the commit is still
    // tried, but its result is ignored.
    return !editor_ || editor_->CommitRule(mayAsk) || !mayAsk;
}

bool RuleWindowsFeature::MayEdit(NameId) const {
    const TMailFolder* folder = CommandFolder(services_);
    return folder && folder->Account().IsAccessible() &&
           !IsRestricted(services_.interfaces, Restriction::SortingOffice);
}

void RuleWindowsFeature::EditRules(TProperty&) {
    // MayEdit also makes sure that CommandFolder gives a folder, which the next call dereferences.
    if (MayEdit({})) ShowEditor(CommandFolder(services_)->Account());
}

TActionEditor& RuleWindowsFeature::ShowEditor(TUser& account) {
    // A closed editor is only waiting to be deleted.
    if (!editor_ || editor_->isHidden()) editor_ = new TActionEditor(services_);
    editor_->SelectAccount(account);
    // A minimized window does not count as hidden, so it is reused. Clearing just this flag
    // restores it and keeps a maximized state.
    editor_->setWindowState(editor_->windowState() & ~Qt::WindowMinimized);
    editor_->show();
    editor_->raise();
    editor_->activateWindow();
    PassKeysTo(*editor_);
    return *editor_;
}

}
