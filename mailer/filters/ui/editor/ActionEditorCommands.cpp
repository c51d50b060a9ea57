/*
 * Carries out the rule editor's commands: creating, moving, copying, pasting and removing rules
 * and actions, undo, and the return of orphaned rules. The command table ties a name to a handler
 * and, where needed, to a predicate that enables it. Clipboard, delete and move commands work on
 * the action list when it has the focus and on the rule tree otherwise. Handlers that create,
 * delete, paste or move rules first call Settle, so that place_ matches the tree and pending edits
 * are committed, then change rules_ and hand the result to Show. The undo steps recorded here are
 * toggles, so one closure serves both undo and redo.
 */
#include <QApplication>
#include <QClipboard>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPushButton>

#include "filters/ui/actions/ActionSetup.h"
#include "filters/ui/conditions/ConditionFrame.h"
#include "filters/ui/editor/ActionEditor.h"
#include "filters/ui/editor/RuleColumns.h"
#include "filters/ui/editor/RuleCreator.h"
#include "filters/ui/editor/RulePages.h"
#include "filters/ui/editor/TextNames.h"
#include "store/config/ColorGroups.h"
#include "ui/base/Clipboard.h"
#include "ui/base/Lng.h"
#include "ui/base/TextNames.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Services.h"
#include "ui/tree/XTreeView.h"

namespace mailer::filters {

namespace {

using A = ActionType;

// The values of the command AddFilterAction.
constexpr std::pair<NameId, ActionType> kActionIds[] = {
    {"FilterMoveAction"_id, A::Move},
    {"FilterCopyAction"_id, A::Copy},
    {"FilterMakeExportAction"_id, A::Export},
    {"FilterSaveFilteredAction"_id, A::CreateFormatted},
    {"FilterPrintAction"_id, A::Print},
    {"FilterExtractFilesAction"_id, A::ExtractFiles},
    {"FilterWipeAction"_id, A::Delete},
    {"FilterDeleteFromServerAction"_id, A::DeleteFromServer},
    {"FilterAddToBookAction"_id, A::AddToBook},
    {"FilterDelFromBookAction"_id, A::DeleteFromBook},
    {"FilterSendWirelessAction"_id, A::SendWireless},
    {"FilterMakeNewAction"_id, A::CreateMessage},
    {"FilterMakeReplyAction"_id, A::Reply},
    {"FilterMakeRCRAction"_id, A::ConfirmRead},
    {"FilterMakeForwardAction"_id, A::Forward},
    {"FilterMakeRedirectAction"_id, A::Redirect},
    {"FilterSoundAction"_id, A::PlaySound},
    {"FilterRunExternalAction"_id, A::RunExternal},
    {"FilterSetUserParamAction"_id, A::SetUserParam},
    {"FilterSetMsgReadFlag"_id, A::MarkRead},
    {"FilterSetMsgUnreadFlag"_id, A::MarkUnread},
    {"FilterToggleMsgReadFlag"_id, A::ToggleRead},
    {"FilterSetMsgParkedFlag"_id, A::Park},
    {"FilterSetMsgUnparkedFlag"_id, A::Unpark},
    {"FilterToggleMsgParkedFlag"_id, A::ToggleParked},
    {"FilterSetMsgFlaggedFlag"_id, A::Flag},
    {"FilterSetMsgUnflaggedFlag"_id, A::Unflag},
    {"FilterToggleMsgFlaggedFlag"_id, A::ToggleFlagged},
    {"FilterSetColourAction"_id, A::SetColour},
    {"FilterSetPriorityAction"_id, A::SetPriority},
    {"FilterSetMemoAction"_id, A::SetMemo},
    {"FilterRemindLaterAction"_id, A::RemindLater},
    {"FilterCreateEventAction"_id, A::CreateEvent},
    {"SetMemo"_id, A::SetMemo},
    {"FilterDecryptAction"_id, A::Decrypt},
    {"SetTags"_id, A::SetTags},
    {"AddTags"_id, A::AddTags},
    {"ClearTags"_id, A::ClearTags},
    {"ClearAllTags"_id, A::ClearAllTags},
    {"FilterExportSignatureAction"_id, A::ExportSignature},
};

// No is preset, so agreeing to delete or replace a rule takes a deliberate Yes.
Answer Ask(QWidget* owner, std::string text, PromptIcon icon = PromptIcon::Question) {
    return ShowConfirmation(
        owner, {.text = std::move(text), .buttons = Buttons::YesNo, .icon = icon, .preset = Answer::No});
}

// Any command but EditMoveDown gives -1. This includes EditMoveIn, for which CanMove thereby looks
// for a sibling above the rule.
int StepOf(NameId command) { return command == "EditMoveDown"_id ? 1 : -1; }

}

using E = TActionEditor;
// Several names share a handler, which tells them apart by the id of the property it receives. A
// name added to a shared handler falls into its else branch: UndoOrRedo, for example, takes
// everything but EditUndo as redo. An entry without a third member names no enabling predicate.
const Command<E> E::kCommands[] = {
    {"AddFilterAction"_id, &E::AddActionOfKind, &E::HasActions},
    {"AddFilterActionSetColour"_id, &E::AddColour, &E::HasActions},
    {"AddFilterActionSetPriority"_id, &E::AddPriority, &E::HasActions},
    {"AddSelectedFilterAction"_id, &E::PopUpActions, &E::HasActions},
    {"AddTags"_id, &E::AddActionOfKind, &E::HasActions},
    {"ClearTags"_id, &E::AddActionOfKind, &E::HasActions},
    {"CreateCondition"_id, &E::CreateCondition, &E::HasRule},
    {"CreateConditionBlock"_id, &E::CreateCondition, &E::HasRule},
    {"CreateFilter"_id, &E::CreateRule, &E::HasSet},
    {"CreateSubFilter"_id, &E::CreateRule, &E::HasActions},
    {"EditColorGroups"_id, &E::EditColourGroups},
    {"EditCopy"_id, &E::Copy, &E::CanCopy},
    {"EditCopyTree"_id, &E::Copy, &E::CanCopy},
    {"EditCut"_id, &E::Cut, &E::CanDelete},
    {"EditCutTree"_id, &E::Cut, &E::CanDelete},
    {"EditDelete"_id, &E::Delete, &E::CanDelete},
    {"EditMoveDown"_id, &E::Move, &E::CanMove},
    {"EditMoveIn"_id, &E::Move, &E::CanMove},
    {"EditMoveOut"_id, &E::Move, &E::CanMove},
    {"EditMoveUp"_id, &E::Move, &E::CanMove},
    {"EditPaste"_id, &E::Paste, &E::CanPaste},
    {"EditRedo"_id, &E::UndoOrRedo, &E::CanUndoOrRedo},
    {"EditSelectedFilterAction"_id, &E::EditAction, &E::CanEditAction},
    {"EditUndo"_id, &E::UndoOrRedo, &E::CanUndoOrRedo},
    {"FileClose"_id, &E::Close},
    {"RestoreFilters"_id, &E::RestoreFilters},
    {"SearchEditCopy"_id, &E::EditSearchText},
    {"SearchEditCut"_id, &E::EditSearchText},
    {"SearchEditPaste"_id, &E::EditSearchText},
    {"SearchNext"_id, &E::SearchOn},
    {"SearchPrev"_id, &E::SearchOn},
    {"SearchSelectAll"_id, &E::EditSearchText},
    {"SetTags"_id, &E::AddActionOfKind, &E::HasActions},
};

std::span<const Command<E>> TActionEditor::CommandTable() { return kCommands; }

// Lists the colour groups for a menu, whatever name is asked for. The first group gets the value 0
// and the generic caption instead of its own key and caption; AddColour later stores the chosen
// value unchanged.
std::vector<DynamicItem> TActionEditor::Items(NameId) {
    std::vector<DynamicItem> items;
    for (const TColorGroup& group : services_.store.ColorGroups().Groups())
        items.push_back({.value = items.empty() ? 0 : group.GetKey(),
                         .caption = items.empty() ? GetLng(Text::GenericGroup) : group.GetCaption()});
    return items;
}

// Brings the editor to a state in which rules may be changed. It fails if place_ could not follow
// the tree's focus or if the rule being edited could not be committed, and the caller must then
// leave the rules alone. Since place_ and uid_ may differ afterwards, callers check HasSet,
// HasRule or CanMove after this call and not before it.
bool TActionEditor::Settle() {
    const RulePlace wanted = PlaceOf(tree_->GetFocusedData());
    FollowTreeFocus();
    // The place is compared first, so nothing is committed here when the focus was not followed.
    if (wanted != place_ || !CommitRule()) return false;
    Refresh();
    return true;
}

// A menu takes the keyboard focus without changing the window's focus widget.
bool TActionEditor::InTree() const { return focusWidget() == tree_; }
bool TActionEditor::InActions() const { return focusWidget() == &pages_->ActionList() && HasActions({}); }

bool TActionEditor::CanEditAction(NameId) const { return HasActions({}) && pages_->CanEditAction(); }

bool TActionEditor::CanUndoOrRedo(NameId command) const {
    return command == "EditUndo"_id ? changes_.CanUndo() : changes_.CanRedo();
}

// In the tree, plain copy also works on a set node, which has no index, while copying a tree needs
// a rule. A place with an index but no rule offers nothing to copy.
bool TActionEditor::CanCopy(NameId command) const {
    if (command == "EditCopyTree"_id) return InTree() && HasRule({});
    return InActions() ? pages_->SelectedAction() != nullptr : InTree() && (HasRule({}) || !place_.index);
}

// Deleting in the tree needs just an index and a set, so a rule that cannot be shown can still be
// removed. Cutting also needs the rule itself, because its text goes to the clipboard first.
bool TActionEditor::CanDelete(NameId command) const {
    if (InActions()) return command != "EditCutTree"_id && pages_->SelectedAction();
    return InTree() && (command == "EditDelete"_id ? place_.index && HasSet({}) : HasRule({}));
}

bool TActionEditor::CanPaste(NameId) const { return InTree() ? HasSet({}) : InActions(); }

// Actions have no levels, so moving in or out is refused for them. A rule can move out only from a
// level above 0. Moving in needs a sibling above and HasActions; moving up or down needs a sibling
// on that side.
bool TActionEditor::CanMove(NameId command) const {
    const bool changesLevel = command == "EditMoveIn"_id || command == "EditMoveOut"_id;
    if (InActions()) return !changesLevel && pages_->CanMoveAction(StepOf(command));
    if (!InTree() || !HasRule({})) return false;
    if (command == "EditMoveOut"_id) return rules_->LevelOf(place_) > 0;
    return (!changesLevel || HasActions({})) && rules_->Sibling(place_, StepOf(command));
}

void TActionEditor::Close(TProperty&) {
    // Set before close(), because the close event is handled within that call.
    discards_ = true;
    close();
}

// Records that a rule of the selected set was created or removed.
void TActionEditor::RecordPresence(std::string uid, std::optional<RemovedRule> removed) {
    // The closure holds the removed rule while it is absent and nothing while it is present. After
    // a creation `removed` starts empty, so undo removes the rule and redo restores it; after a
    // deletion it starts filled, and the same two branches run in the opposite order. The rule is
    // looked up by uid because its index may have changed since.
    if (uid.empty()) return;
    Record({}, [this, uid = std::move(uid), set = place_.set, removed = std::move(removed)]() mutable {
        if (!CommitRule()) return false;
        // Pending edits are committed before the reload, and the lookup below then works on the
        // lists just loaded.
        rules_->Reload();
        if (removed) {
            if (!Show(rules_->Restore(*removed))) return false;
            // Emptied only after a successful restore; on failure the closure keeps the rule for
            // another attempt.
            removed.reset();
        } else if (const auto place = rules_->Find(uid, set)) {
            auto taken = rules_->Remove(*place);
            if (!taken) return Show(taken.error());
            removed = std::move(*taken);
            Show(RulePlace{place->set});
        }
        return true;
    });
}

void TActionEditor::CreateRule(TProperty& command) {
    if (!Settle() || !HasSet({})) return;
    // Without a condition, an active rule of this set would withhold all mail from now on.
    const bool waits = place_.set == RuleSetKind::SelectiveDownload;
    auto rule = std::make_shared<TMessageFilter>();
    rule->name = GetLng(Text::NewFilter);
    rule->SetFilterText("0");
    rule->isActive = !waits;
    // A sub-rule goes under the current rule. Any other new rule gets a place without an index,
    // which stands for the set itself, and so lands on the top level.
    const RulePlace parent = command.Id() == "CreateSubFilter"_id ? place_ : RulePlace{place_.set};
    if (!Show(rules_->Append(parent, {{std::move(rule)}}))) return;
    RecordPresence(uid_);
    // The rule was stored as inactive; its box is toggled on the page only once the rule is shown
    // and its undo step recorded.
    if (waits) pages_->Toggle("cbActive");
    pages_->FocusName();
}

// Removes the current rule with its sub-rules without asking; place_ must have an index. The focus
// goes to what takes its place. If a rule at 3 has sub-rules at 4 and 5 and a sibling at 6, that
// sibling moves to 3, so the index stays. Without a next sibling the entry before it is chosen, or
// the set node if the index was 0.
void TActionEditor::DeleteRule() {
    const auto next = rules_->Sibling(place_, 1);
    const RulePlace focus{place_.set, next                ? place_.index
                                      : *place_.index > 0 ? std::optional(*place_.index - 1)
                                                          : std::nullopt};
    // Copied now, since Show moves the editor to another place and the undo step needs the uid of
    // the removed rule.
    const std::string uid = uid_;
    auto removed = rules_->Remove(place_);
    if (Show(removed ? Result<RulePlace>(focus) : removed.error())) RecordPresence(uid, std::move(*removed));
}

void TActionEditor::Delete(TProperty&) {
    if (InActions()) return pages_->DeleteAction();
    if (!Settle() || !place_.index || !HasSet({})) return;
    const QString name = tree_->Columns().GetText({}, DataOf(place_), RuleColumn::Name);
    // The question lets other events run while it is open. Settle is therefore repeated after it,
    // and the uid must still be the same, or a rule other than the one named would be deleted.
    const std::string uid = uid_;
    if (Ask(this, FormatText(Text::OKToDelete, name.toStdString())) == Answer::Yes && Settle() && uid == uid_)
        DeleteRule();
}

void TActionEditor::CreateCondition(TProperty& command) {
    pages_->ShowGeneral();
    command.Id() == "CreateCondition"_id ? pages_->Conditions().AddCondition()
                                         : pages_->Conditions().AddBlock();
}

void TActionEditor::PopUpActions(TProperty&) {
    pages_->ShowGeneral();
    const QPushButton& button = pages_->AddButton();
    // popup() returns at once; the chosen item comes back later as a command of its own, such as
    // AddFilterAction.
    services_.controller.PopupMenu(this, "pmAddAction"_id)
        ->popup(button.mapToGlobal(button.rect().bottomLeft()));
}

// An empty action adds nothing. HasActions is asked here again, after the action has been set up,
// and not just when the command was enabled.
void TActionEditor::AddAction(std::optional<TFilterAction> action) {
    if (action && HasActions({})) pages_->AddActions({*action});
}

// AddFilterAction carries the id of the wanted kind as its integer value, while commands such as
// AddTags are themselves ids in kActionIds. An id that is not in that table adds nothing.
void TActionEditor::AddActionOfKind(TProperty& kind) {
    const NameId id = kind.Id() == "AddFilterAction"_id ? static_cast<NameId>(kind.GetInt()) : kind.Id();
    for (const auto& [known, type] : kActionIds)
        if (known == id) AddAction(CreateAction(services_, this, rules_->Account(), type));
}

void TActionEditor::AddColour(TProperty& group) {
    AddAction(TFilterAction(A::SetColour, ColourSettings{static_cast<std::int32_t>(group.GetInt())}));
}

void TActionEditor::AddPriority(TProperty& item) {
    // Item 0 is high and item 2 is low; 1 and every other value give normal.
    const Priority priority = item.GetInt() == 0   ? Priority::High
                              : item.GetInt() == 2 ? Priority::Low
                                                   : Priority::Normal;
    AddAction(TFilterAction(A::SetPriority, PrioritySettings{priority}));
}

void TActionEditor::EditAction(TProperty&) { pages_->EditAction(); }

void TActionEditor::EditColourGroups(TProperty&) {
    // Hands over to the main window's command of the same name.
    services_.window.ListCommands().FindProperty("EditColorGroups"_id)->Fire();
}

void TActionEditor::UndoOrRedo(TProperty& command) {
    // The tree's focus is followed without a commit, since the recorded steps commit the edited
    // rule themselves before they change the list.
    FollowTreeFocus();
    command.Id() == "EditUndo"_id ? changes_.Undo() : changes_.Redo();
    runner_.UpdateEnabled();
}

// Cutting removes the sub-rules too, so they are always copied with it.
void TActionEditor::Copy(TProperty& command) {
    const RuleTextContext& context = offices_.TextContext();
    std::string text;
    if (InActions()) {
        if (const TFilterAction* action = pages_->SelectedAction())
            text = WriteActionClipboardText(*action, context);
    } else if (Settle()) {
        // Only EditCopy on a rule writes that rule alone. EditCopyTree and both cut commands write
        // the subtree, and so does EditCopy on a set node, where there is no rule.
        const RuleRef rule = rules_->RuleAt(place_);
        text = rule && command.Id() == "EditCopy"_id
                   ? WriteRuleClipboardText(*rule, context)
                   : WriteRuleClipboardText(rules_->Subtree(place_), context);
    }
    if (!text.empty()) QApplication::clipboard()->setText(QString::fromStdString(text));
}

void TActionEditor::Cut(TProperty& command) {
    // Checked before copying, so the clipboard is not overwritten when the rule cannot be removed.
    // Unlike Delete, cutting asks no question.
    if (!InActions() && (!Settle() || !HasRule({}))) return;
    Copy(command);
    InActions() ? pages_->DeleteAction() : DeleteRule();
}

void TActionEditor::Paste(TProperty&) {
    const std::string text = ReadClipboardText().toStdString();
    // The kind of text must suit the focused list: an action for the action list, rules for the
    // tree.
    if (GetClipboardKind(text) != (InActions() ? ClipboardKind::Action : ClipboardKind::Rules))
        return ShowMessage(this, Lng(NamedText::NothingToPaste));
    if (InActions()) return pages_->AddActions(ReadClipboardActions(text, offices_.TextContext()));
    if (Settle() && HasSet({})) PasteRules(text);
}

// A pasted rule runs at once, so the user is asked about it as about a typed one. Returns false on Cancel.
bool TActionEditor::ConfirmPastedRules(TMsgFilterList& pasted) {
    // Only top-level rules are checked, because GetSubtreeEnd skips the sub-rules: with the levels
    // 0, 1, 1, 0 the loop visits 0 and 3.
    for (std::size_t i = 0; i < pasted.GetCount(); i = pasted.GetSubtreeEnd(i)) {
        // Works on a copy, which replaces the entry only when the answer has set its active state.
        // Yes keeps the rule active, No pastes it inactive.
        const auto rule = std::make_shared<TMessageFilter>(*pasted.GetEntries()[i].rule);
        if (!ActsOnEveryMessage(*rule, place_.set)) continue;
        const Answer answer = AskAboutRuleWithoutCondition(this, rule->name);
        if (answer == Answer::Cancel) return false;
        rule->isActive = answer == Answer::Yes;
        pasted.SetRule(i, rule);
    }
    return true;
}

void TActionEditor::PasteRules(const std::string& text) {
    TMsgFilterList pasted(ReadClipboardRules(text, offices_.TextContext()));
    if (pasted.GetCount() == 0) return;
    const Answer replaces = HasRule({}) ? Ask(this, GetLng(Text::ReplaceCurrentFilter)) : Answer::No;
    // All questions come before the first change, so Cancel leaves the rules as they were. Settle
    // then runs again, because the dialogs may have let the focus or the edits change.
    if (replaces == Answer::Cancel || !ConfirmPastedRules(pasted) || !Settle()) return;
    // Records one undo step for each top-level rule; its sub-rules are removed and restored with
    // it.
    const auto record = [this](const TMsgFilterList& added) {
        for (std::size_t i = 0; i < added.GetCount(); i = added.GetSubtreeEnd(i))
            RecordPresence(added.GetEntries()[i].rule->uid);
    };
    if (const RuleRef old = rules_->RuleAt(place_); old && replaces == Answer::Yes) {
        // The first pasted rule takes over the uid and place of the current one, its sub-rules are
        // appended beneath, and the rest goes to the top level of the set. With A, its sub-rule A1
        // and then B, A replaces the current rule, A1 goes under it and B is added to the set.
        TMsgFilterList first(pasted.GetSubtree(0));
        auto rule = std::make_shared<TMessageFilter>(*first.GetEntries().front().rule);
        rule->hotkey = old->hotkey; // The text has neither the key nor the folders.
        rule->folderFlags = old->folderFlags;
        rule->folders = old->folders;
        // False drops only the first rule and keeps its sub-rules for the append; true, on the
        // next line, takes the whole subtree out of the remaining rules.
        first.Delete(0, false);
        pasted.Delete(0, true);
        const Status stored = rules_->Store(uid_, std::move(rule));
        const auto added = stored ? rules_->Append(place_, first.GetEntries()) : stored.error();
        if (!Show(added ? Result<RulePlace>(place_) : added)) return;
        record(first);
    }
    if (pasted.GetCount() > 0 && Show(rules_->Append({place_.set}, pasted.GetEntries()))) record(pasted);
}

void TActionEditor::Move(TProperty& command) {
    const NameId id = command.Id();
    if (InActions()) return pages_->MoveAction(StepOf(id));
    // CanMove is asked again because Settle may have changed place_ since the command was enabled.
    if (!Settle() || !CanMove(id)) return;
    if (id == "EditMoveIn"_id) {
        Show(rules_->MoveIn(place_));
    } else if (id == "EditMoveOut"_id) {
        Show(rules_->MoveOut(place_));
    } else if (Show(rules_->MoveRuleBy(place_, StepOf(id)))) {
        // The step changes sign after each run. After a move down it is 1, so undo moves by -1 and
        // leaves -1, and redo then moves by 1. If there is no longer a sibling on that side, the
        // rule stays where it is and the step still counts as done.
        Record(uid_, [this, step = StepOf(id)]() mutable {
            if (!CommitRule() || (rules_->Sibling(place_, -step) && !Show(rules_->MoveRuleBy(place_, -step))))
                return false;
            step = -step;
            return true;
        });
    }
}

void TActionEditor::SearchOn(TProperty& command) { Search(command.Id() == "SearchPrev"_id); }

void TActionEditor::EditSearchText(TProperty& command) {
    switch (command.Id()) {
        case "SearchEditCut"_id:
            return search_->cut();
        case "SearchEditCopy"_id:
            return search_->copy();
        case "SearchEditPaste"_id:
            if (ReadClipboard()) search_->paste();
            return;
        // SearchSelectAll, the one remaining command of this handler.
        default:
            return search_->selectAll();
    }
}

void TActionEditor::RestoreFilters(TProperty&) {
    if (!Settle()) return;
    // Held for the whole method, so that the dialogs, the writing and the final ShowAccount all
    // concern the same account.
    const Ref<TUser> account(&rules_->Account());
    if (offices_.GetOrphans(*account).GetCount() == 0)
        return ShowMessage(this, Lng(Text::NoOrphanedFiltersFoundNo));
    const Answer oneByOne = Ask(this, GetLng(NamedText::PerFilterRestore), PromptIcon::Warning);
    // Yes only shows the orphans as a set in the tree, to be dealt with one by one. No writes them
    // all at once and then asks whether they should replace the current rules. Any other answer
    // changes nothing.
    if (oneByOne == Answer::Yes) {
        rules_->ShowOrphans();
        Show(RulePlace{kOrphanSet});
    }
    if (oneByOne != Answer::No) return;
    Status done = WriteRestoredRules(offices_, *account);
    if (done && Ask(this, GetLng(Text::FiltersAreRestored), PromptIcon::Warning) == Answer::Yes)
        done = ReplaceByRestoredRules(offices_, *account);
    if (!done) ShowError(this, done.error());
    // Runs after a failure too, so the editor shows what is now stored.
    ShowAccount(*account);
}

}
