#pragma once

#include <QDateTime>
#include <QObject>

#include "editctl/spelling/ui/PlainSpellTarget.h"
#include "editctl/spelling/ui/SpellCommands.h"
#include "organizer/ui/notepad/PadPage.h"

class QLineEdit;

namespace mailer::organizer {

// The notepad's commands that work on the text of the current pad.
class PadCommands final : public QObject, private IDynamicItemProvider {
public:
    // All arguments must outlive this object.
    PadCommands(Services& services, PadPage& page, TPropertyCollection& commands, QWidget& window);
    ~PadCommands() override;

    editctl::SpellCommands& Spelling() { return spelling_; }
    // Inserts a line with the date and time below the caret, and moves to the end of the text.
    void InsertTimeTag();
    // Moves to the first time tag that is not before the day.
    void GoToDate(QDate day);
    void Update();
    // Later windows start with the spelling languages that were chosen in this one.
    void StoreLanguages();

private:
    static std::span<const Command<PadCommands>> Table();

    std::vector<DynamicItem> Items(NameId query) override;
    std::uint32_t Profile() const { return std::uint32_t(commands_.GetInt("ViewerProfile"_id)); }
    QDateTime Now() const;
    void FollowCharset();

    bool IsEnabled(NameId command) const;
    void Edit(TProperty& command);
    void Insert(TProperty& command);
    void Search(TProperty& command);
    void QuickSearch(TProperty& command);
    void SetOption(TProperty& on);
    void SetBlockType(TProperty& choice);
    void SetProfile(TProperty&);
    void Print(TProperty& command);
    void ShowQr(TProperty& command);

    Services& services_;
    PadPage& page_;
    editctl::TPlainEdW& editor_;
    TPropertyCollection& commands_;
    QLineEdit* const quickSearch_;
    QString lastFound_;
    std::string charset_;
    editctl::PlainSpellTarget spellTarget_;
    editctl::SpellCommands spelling_;
    std::string storedLanguages_;
    CommandRunner<PadCommands> runner_;
    EventWatcher watcher_;
};

}
