#pragma once

#include <QPointer>
#include <memory>
#include <optional>
#include <vector>

#include "addrbook/ui/history/Correspondents.h"
#include "msglist/AddressHistoryTab.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/Feature.h"

namespace mailer::addrbook {

class HistoryView;
class TAddrHistoryScanner;

// The address history in the main window: its tab, its commands, and the messages of the selected
// correspondent. It provides AddressHistoryTab and AddressHistoryWindows.
class HistoryFeature final : public Feature, public AddressHistoryTab, public AddressHistoryWindows {
public:
    explicit HistoryFeature(Services& services);
    ~HistoryFeature() override;

    void Begin() override;
    void StopThreads() override;

    bool IsTabShown() override;
    QWidget* CreateView(TFldTabHandler& set) override;
    std::optional<NameAndAddress> Dragged(const QObject* source) const override;
    std::vector<NameAndAddress> Correspondents() override;
    QString GetText(const NameAndAddress& person, int columnId) override;
    QIcon GetGlyph(const NameAndAddress& person) override;
    void Select(const std::optional<NameAndAddress>& person) override;
    void ShowMenu(QPoint place) override;
    void WriteTo(const NameAndAddress& person) override;

    void AddToHistory(QWidget* owner, std::string_view addressList) override;
    void EditSettings(QWidget* owner) override;

private:
    class ListCommands;
    static const Command<HistoryFeature> kCommands[];

    QWidget* Owner() const;
    std::optional<NameAndAddress> PersonOf(std::uint64_t key);
    // Returns the record of the selected correspondent, which is created if necessary.
    std::optional<TMailHistoryItem> CurrentRecord();
    // Returns whether they were added. If not, the user knows why.
    bool Store(QWidget* owner, const std::vector<NameAndAddress>& people);
    // Adds people from the message that the user is reading, which therefore stays on display.
    void AddFromMessage(QWidget& window, const std::vector<NameAndAddress>& people);
    void ViewShown(bool isShown);
    void ToggleMark(int columnId);
    void ShowMessages(bool scans);
    void FollowScan();
    void LinkVirtualFolder(bool showsExisting);
    void OpenWizard(bool setsUp);

    bool HasPerson(NameId) const { return current_.has_value(); }
    bool IsLinked(NameId) const;
    bool IsOnTab(NameId) const;

    void SearchMessages(TProperty&) { ShowMessages(true); }
    void Write(TProperty&);
    void AddToBook(TProperty&);
    void AddAddresses(TProperty&);
    void Remove(TProperty&);
    void Rescan(TProperty&) { OpenWizard(false); }
    void Link(TProperty&) { LinkVirtualFolder(true); }
    void Unlink(TProperty&);
    void Purge(TProperty&);
    void Empty(TProperty&);
    void Copy(TProperty&);
    void Configure(TProperty&) { EditSettings(Owner()); }

    Services& services_;
    BookContext& context_;
    TMailHistory& history_;
    CorrespondentList list_;
    QPointer<HistoryView> view_;
    QPointer<TAddrHistoryScanner> wizard_;
    std::optional<NameAndAddress> current_;
    std::string scanned_; // the address whose messages the list is still looking for
    bool hasInvited_ = false;
    std::unique_ptr<CommandRunner<HistoryFeature>> runner_;
    std::unique_ptr<ListCommands> mainCommands_;
    std::vector<Interfaces::Offer> offers_;
    std::vector<EventWatcher> watchers_;
};

}
