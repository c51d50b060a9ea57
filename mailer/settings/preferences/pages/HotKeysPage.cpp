/*
 * Lets the user give global keys to a fixed set of commands and shows which of them have problems.
 * The page holds one key code for each row of kCommands, beside the codes found when it was built;
 * Edit and Set change the former, and Commit writes the rows where the two differ. The dialog
 * checks a key as soon as it is entered and puts the current one back if it is unsuitable or used
 * by another row. Without an available GlobalHotKeys the list is disabled.
 */
#include <QFormLayout>
#include <QKeyEvent>
#include <QLabel>
#include <algorithm>

#include "settings/preferences/ItemList.h"
#include "settings/preferences/pages/Pages.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/GlobalHotKeys.h"
#include "ui/widgets/ShortcutEdit.h"

namespace mailer::preferences {
namespace {

// The position here is the row of the table and the index into `keys_` and `stored_`. The setting
// is numbered by the enum value instead, so reordering the rows leaves stored keys with their
// commands.
constexpr std::pair<HotKeyCommand, TextId> kCommands[] = {
    {HotKeyCommand::SendAll, Text::SendMailFromAllAccounts},
    {HotKeyCommand::CheckAll, Text::CheckMailForAllAccounts},
    {HotKeyCommand::SendCurrent, Text::SendMailFromCurrentAccount},
    {HotKeyCommand::CheckCurrent, Text::CheckMailForCurrentAccount},
    {HotKeyCommand::AddressBook, Text::InvokeAddressBook},
    {HotKeyCommand::Ticker, Text::OpenFlowtapeMessages},
    {HotKeyCommand::NewMessage, Text::CreateANewMessage},
    {HotKeyCommand::MainWindow, Text::SystemTrayRestoreMinimise},
    {HotKeyCommand::Notepad, Text::InvokeSmartjoxTM},
};

Property<std::int32_t> SettingOf(HotKeyCommand command) {
    return Numbered(kSetting<"Hotkeys/%d">, int(command));
}

QString TextOfKey(std::int32_t code) {
    return code > 0 ? KeyOfCode(code).toString(QKeySequence::NativeText) : Lng(Text::NoShortcut);
}

// Keys for typing would be taken away from all other programs, so they need a modifier.
bool CanBeHotKey(const QKeySequence& key) {
    if (CodeOfKey(key) == 0) return false;
    const Qt::Key pressed = key[0].key();
    // Qt marks keys of the numeric pad with KeypadModifier although no modifier is held, so it is
    // masked out: 5 on the pad is refused, Ctrl+5 passes. Function keys and the range from volume
    // to launch keys may stand alone.
    return (key[0].keyboardModifiers() & ~Qt::KeypadModifier) != Qt::NoModifier ||
           (pressed >= Qt::Key_F1 && pressed <= Qt::Key_F35) ||
           (pressed >= Qt::Key_VolumeDown && pressed <= Qt::Key_LaunchMail);
}

// Asks for a key. A refused one is replaced by the current one, with the reason.
class TChange_ShortCut final : public OkCancelDialog {
public:
    TChange_ShortCut(QWidget* owner, std::int32_t current, std::function<bool(std::int32_t)> isFree)
        : OkCancelDialog(owner, "Change_ShortCut", Lng(NamedText::PgChangeHotkey)) {
        auto* old = new QLineEdit(TextOfKey(current));
        old->setObjectName("HotKey2");
        old->setEnabled(false);
        edit_->setObjectName("HotKey1");
        edit_->SetShortCut(KeyOfCode(current));
        edit_->installEventFilter(this);
        QLabel* reason = MakeLiteralLabel(Lng(NamedText::PgHoldCtrlAlt));
        reason->setWordWrap(true);
        auto* form = new QFormLayout;
        form->addRow(Lng(NamedText::PgCurrentHotkey), old);
        form->addRow(Lng(NamedText::PgNewHotkey), edit_);
        form->addRow(reason);
        Content().addLayout(form);
        // The lambda runs long after the constructor has returned, so it needs its own copies of
        // `isFree`, `current` and `reason`.
        connect(edit_, &TXShortcutEditor::Changed, this, [=, this] {
            const QKeySequence key = edit_->ShortCut();
            const bool isUsable = CanBeHotKey(key);
            // The current key is in the page's list as well, so `isFree` would report it as taken.
            // Entering it again must be allowed.
            const bool isTaken = isUsable && Code() != current && !isFree(Code());
            reason->setText(Lng(isTaken ? NamedText::PgAnotherFunctionAlready : NamedText::PgHoldCtrlAlt));
            // An emptied edit is left alone, otherwise the user could not remove the key here.
            if (!key.isEmpty() && (!isUsable || isTaken)) edit_->SetShortCut(KeyOfCode(current));
        });
        edit_->setFocus();
    }

    std::int32_t Code() const { return CodeOfKey(edit_->ShortCut()); }

private:
    // These keys cannot be hot keys without a modifier, so they keep their meaning in the dialog.
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::KeyPress) return false;
        const QKeyCombination key = static_cast<QKeyEvent*>(event)->keyCombination();
        // Return, Escape and Tab count only without modifiers, so that Ctrl+Return still reaches
        // the edit as a possible hot key. Enter and Backtab are compared by key alone, since Qt
        // reports them with the keypad and Shift modifiers.
        if (key == QKeyCombination(Qt::Key_Return) || key.key() == Qt::Key_Enter)
            accept();
        else if (key == QKeyCombination(Qt::Key_Escape))
            reject();
        else if (key == QKeyCombination(Qt::Key_Tab) || key.key() == Qt::Key_Backtab)
            focusNextPrevChild(key == QKeyCombination(Qt::Key_Tab));
        else
            return false;
        return true;
    }

    TXShortcutEditor* const edit_ = new TXShortcutEditor;
};

constexpr PageRow kHotKeyRows[] = {rows::Plain(PageRow::Custom, "pnHotKeys"),
                                   rows::Plain(PageRow::Note, "lProblems")};

class HotKeysPage final : public PageSection {
public:
    explicit HotKeysPage(Services& services) : PageSection(services, "tsHotkeys", kHotKeyRows) {
        const TDataContainer settings = services.settings.Copy();
        // A negative stored value counts as no key, so -1 becomes 0. `stored_` is copied
        // afterwards, which keeps this adjustment from looking like a change by the user.
        for (const auto& [command, caption] : kCommands)
            keys_.push_back(std::max(settings.Get(SettingOf(command)), 0));
        stored_ = keys_;
        list_->AddAction({"mEditHK", NamedText::PgEditLabel, Qt::Key_Return, [this](int row) { Edit(row); },
                          ItemList::AnyRow});
        list_->AddAction({"mClearHK", NamedText::PgClear, Qt::Key_Delete, [this](int row) { Set(row, 0); },
                          [this](int row) { return keys_[row] != 0; }});
        Show(0);
        const auto* hotKeys = services.interfaces.Find<GlobalHotKeys>();
        list_->setEnabled(hotKeys && hotKeys->IsAvailable());
    }

    Status Commit(TDataContainer& settings) override {
        // Rows the user left alone are skipped. A cleared one gets the default value of its
        // setting, which need not be the 0 that this page uses for none.
        for (std::size_t row = 0; row < keys_.size(); ++row)
            if (const auto setting = SettingOf(kCommands[row].first); keys_[row] != stored_[row])
                settings.Set(setting, keys_[row] ? keys_[row] : setting.defaultValue);
        return {};
    }

private:
    void Show(int selected) {
        const auto* hotKeys = services_.interfaces.Find<GlobalHotKeys>();
        std::vector<QStringList> rows;
        QStringList problems;
        for (std::size_t row = 0; row < keys_.size(); ++row) {
            rows.push_back({Lng(kCommands[row].second), TextOfKey(keys_[row])});
            // A reported problem concerns the key that was stored when the page was built, so it
            // is no longer shown once the row has another key.
            const QString problem =
                hotKeys && keys_[row] == stored_[row] ? ToQt(hotKeys->GetProblem(kCommands[row].first)) : "";
            // A text can only come from an existing `hotKeys`, so the pointer is valid here. If
            // hot keys are unavailable as a whole, the key is left out; equal texts from several
            // rows then shrink to one line below.
            if (!problem.isEmpty())
                problems += hotKeys->IsAvailable() ? TextOfKey(keys_[row]) + ": " + problem : problem;
        }
        problems.removeDuplicates();
        Get<QLabel>("lProblems").setText(problems.join(u'\n'));
        list_->SetRows(rows, selected);
    }

    void Set(int row, std::int32_t code) {
        keys_[row] = code;
        Show(row);
    }

    void Edit(int row) {
        // The count includes the edited row itself; the dialog allows for that by comparing with
        // the current key first.
        TChange_ShortCut dialog(page_, keys_[row],
                                [this](std::int32_t code) { return std::ranges::count(keys_, code) == 0; });
        if (dialog.Run()) Set(row, dialog.Code());
    }

    ItemList* const list_ =
        Put("pnHotKeys", new ItemList("lHotKeys", {NamedText::PgFunction, NamedText::PgHotkey}));
    std::vector<std::int32_t> keys_, stored_; // 0 for none
};

}

Section MakeHotKeysPage(Session& session) { return std::make_unique<HotKeysPage>(session.services); }

}
