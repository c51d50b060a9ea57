#include "editor/completion/Handlers.h"

#include <QKeyEvent>

#include "core/SearchFolding.h"
#include "message/maker/MessageMaker.h"
#include "store/config/ConfigDB.h"
#include "store/config/HeaderOptions.h"
#include "store/config/InputHistory.h"
#include "store/folders/MailStore.h"
#include "ui/controls/TypingGuard.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/headergrid/RichTextEditor.h"
#include "ui/shell/Services.h"
#include "ui/shell/TagWindows.h"

namespace mailer::editor {

namespace {

struct FieldOptions {
    bool history = false, inlineCompletion = false, suggestions = false;
};

FieldOptions OptionsOf(const TConfigDB& config, const QString& name) {
    const TRFCHeader* header = config.FindHeaderItem(name.toStdString());
    if (!header) return {};
    const TDataContainer bag = WithHeaderOptions(*header);
    return {bag.Get(HeaderOption::History), bag.Get(HeaderOption::InlineCompletion),
            bag.Get(HeaderOption::Suggestions)};
}

}

std::string TWAGBaseHandler::GetHistoryName(const TXHeaderField& field) const {
    if (!OptionsOf(owner_.GetServices().config, field.name).history) return {};
    if (field.name.toLower() == u"subject") return "SUBJ History";
    return "RFC_" + field.name.trimmed().toStdString();
}

std::string TWAGBaseHandler::FocusedHistoryName() const {
    const TXHeaderField* field = owner_.Grid().FocusedField();
    return field ? GetHistoryName(*field) : std::string();
}

TInputHistory& TWAGBaseHandler::History() const {
    return *owner_.GetServices().store.History(owner_.Account());
}

bool TWAGBaseHandler::AsksForPicker(const TXTRichTextEditor& edit, const QKeyEvent& key) {
    if (key.key() != Qt::Key_Return && key.key() != Qt::Key_Enter) return false;
    const auto modifiers = key.modifiers() & ~Qt::KeypadModifier;
    return modifiers == Qt::ShiftModifier ||
           (!modifiers && edit.SelectedText().trimmed() == edit.Text().trimmed());
}

bool TWAGBaseHandler::ReplacesSelection(const QKeyEvent& key) {
    constexpr auto kCommandKeys = Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier;
    const bool isText =
        !(key.modifiers() & kCommandKeys) && !key.text().isEmpty() && key.text().front().isPrint();
    return isText || key.key() == Qt::Key_Backspace || key.key() == Qt::Key_Delete;
}

void TWAGBaseHandler::RestoreTyped(TXTRichTextEditor& edit, const QKeyEvent& key) {
    const TextSpan end = edit.Selection();
    if (end.IsEmpty()) return typed_.clear(); // The user has accepted the completion.
    if (!ReplacesSelection(key)) return;
    const QString text = edit.Text();
    const qsizetype start = end.start - typed_.size();
    const QString shown = text.mid(std::max<qsizetype>(start, 0), typed_.size());
    if (start < 0 || shown == typed_ || shown.compare(typed_, Qt::CaseInsensitive) != 0) return;
    edit.ReplaceText(text.left(start) + typed_ + text.mid(end.start));
    edit.SetSelection(end.start, end.end);
}

bool TWAGBaseHandler::KeyDown(TXTRichTextEditor& edit, const QKeyEvent& key) {
    isDeleting_ = key.key() == Qt::Key_Backspace || key.key() == Qt::Key_Delete ||
                  key.matches(QKeySequence::Cut) || key.matches(QKeySequence::Undo);
    RestoreTyped(edit, key);
    return false;
}

void TWAGBaseHandler::TextChanged(TXTRichTextEditor& edit) {
    const TXHeaderField* field = owner_.Grid().FocusedField();
    const FieldOptions options = field ? OptionsOf(owner_.GetServices().config, field->name) : FieldOptions();
    if (!options.history) return;

    const QString typed = edit.Text();
    const int length = static_cast<int>(typed.size());
    bool completes =
        options.inlineCompletion && !isDeleting_ && length > 0 && edit.Selection().start == length;
    QStringList matches;
    const std::string searched = FoldForSearch(typed.toStdString());
    for (const DropDownEntry& entry : GetHistory()) {
        if (completes && entry.text.startsWith(typed, Qt::CaseInsensitive)) {
            edit.ReplaceText(entry.text);
            edit.SetSelection(length, static_cast<int>(entry.text.size()));
            typed_ = typed;
            completes = false;
        }
        if (length > 0 && FoldForSearch(entry.text.toStdString()).find(searched) != std::string::npos)
            matches.append(entry.text);
    }
    if (options.suggestions) owner_.Grid().ShowSuggestions(matches);
}

TXTHeaderEditorHandler::EntryAction TWAGBaseHandler::TogglePin(const DropDownEntry& entry) {
    const std::string name = FocusedHistoryName();
    if (openedByTyping_ || name.empty()) return EntryAction::Ignored;
    History().SetPinned(name, entry.text.toStdString(), !entry.pinned);
    return EntryAction::Changed;
}

TXTHeaderEditorHandler::EntryAction TWAGBaseHandler::DeleteEntry(const DropDownEntry& entry) {
    const std::string name = FocusedHistoryName();
    if (openedByTyping_ || name.empty()) return EntryAction::Ignored;
    if (entry.pinned) return EntryAction::Kept;
    History().RemoveEntry(name, entry.text.toStdString());
    return EntryAction::Changed;
}

std::vector<HeaderButton> TWAGBaseHandler::GetButtons(const TXHeaderField& field) {
    if (GetHistoryName(field).empty()) return {};
    return {HeaderButton::History};
}

std::vector<DropDownEntry> TWAGBaseHandler::GetHistory() {
    std::vector<DropDownEntry> entries;
    if (const std::string name = FocusedHistoryName(); !name.empty())
        for (const TInputHistory::Entry& entry : History().GetMarkedHistory(name))
            entries.push_back({QString::fromStdString(entry.text), entry.pinned});
    return entries;
}

void TWAGBaseHandler::EntryChosen(const QString& text, bool accept) {
    if (TXTRichTextEditor* edit = owner_.Grid().Editor(); edit && accept && !text.isEmpty())
        edit->ReplaceText(text);
}

std::vector<DropDownEntry> TWAGFromHandler::GetHistory() {
    const TXHeaderField* field = owner_.Grid().FocusedField();
    const auto addressOf = field && field->name.toLower() == u"from" ? SenderOf : ReplyAddressOf;
    std::vector<DropDownEntry> entries;
    const auto add = [&](const TUser& account) {
        const DropDownEntry entry{QString::fromStdString(addressOf(account))};
        if (!entry.text.isEmpty() && !std::ranges::count(entries, entry)) entries.push_back(entry);
    };
    add(owner_.Account());
    for (const Ref<TUser>& account : owner_.GetServices().store.Accounts().All()) add(*account);
    return entries;
}

void TWAGFromHandler::EntryChosen(const QString& text, bool accept) {
    const TXHeaderField* field = owner_.Grid().FocusedField();
    const std::string sender = text.toStdString();
    // If several accounts have the same sender, the present one stays.
    if (accept && owner_.onAccountChosen && field && field->name.toLower() == u"from" &&
        sender != SenderOf(owner_.Account()))
        for (const Ref<TUser>& account : owner_.GetServices().store.Accounts().All())
            if (account->IsAvailable() && SenderOf(*account) == sender)
                return owner_.onAccountChosen(*account);
    TWAGBaseHandler::EntryChosen(text, accept);
}

bool TWAGTagHandler::KeyDown(TXTRichTextEditor& edit, const QKeyEvent& key) {
    if (!AsksForPicker(edit, key) || !owner_.GetServices().interfaces.Find<TagWindows>()) return false;
    TypingGuard::TreatKeyAsCommand();
    RunCommand(HeaderButton::Tags);
    return true;
}

std::vector<HeaderButton> TWAGTagHandler::GetButtons(const TXHeaderField&) {
    if (!owner_.GetServices().interfaces.Find<TagWindows>()) return {HeaderButton::History};
    return {HeaderButton::History, HeaderButton::Tags};
}

void TWAGTagHandler::RunCommand(HeaderButton) {
    auto* picker = owner_.GetServices().interfaces.Find<TagWindows>();
    TXTRichTextEditor* edit = owner_.Grid().Editor();
    if (!picker || !edit) return;
    if (std::string tags = edit->Text().toStdString(); picker->EditTags(tags, {}, edit))
        edit->ReplaceText(QString::fromStdString(tags));
}

}
