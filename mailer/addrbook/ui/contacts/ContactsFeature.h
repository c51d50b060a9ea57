#pragma once

#include <memory>
#include <vector>

#include "addrbook/ui/contacts/Favourites.h"
#include "addrbook/ui/forms/BookContext.h"
#include "core/platform/ThreadGroup.h"
#include "message/rfc822/AddressList.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/Feature.h"

namespace mailer::addrbook {

class BirthdayCheck;
class TAddressViewer;
class TAddrWindow;

// The windows of the address books, with their commands in the message lists and their command-line switches.
// It provides BookContext, AddressPicker and ContactWindows.
class ContactsFeature final : public Feature, public AddressPicker, public ContactWindows {
public:
    explicit ContactsFeature(Services& services);
    ~ContactsFeature() override;

    void Begin() override;
    bool RunSwitch(std::string_view line) override;
    bool PrepareExit(bool mayAsk) override;
    void StopThreads() override;

    bool SelectAddresses(QWidget* owner, const TUser* account, std::span<std::string> lists,
                         std::size_t current) override;
    std::string SelectAddressLinks(QWidget* owner) override;

    void AddAddresses(QWidget* owner, const TUser* account, std::string_view addressList) override;
    void AddAddresses(QWidget* owner, const std::vector<MessageId>& messages, bool recipients) override;
    void DeleteAddresses(QWidget* owner, const std::vector<MessageId>& messages, bool recipients) override;
    void ShowVCards(QWidget* owner, const std::string& fileName, std::string bytes) override;
    std::string EditLinkedContact(QWidget* owner, const std::string& link) override;
    bool EditVCardFile(QWidget* owner, const std::string& path, const std::string& name,
                       const std::string& address) override;
    void EditAccountCard(QWidget* owner, TUser& account, const std::string& name, const std::string& address,
                         const std::string& organization, bool startsWithCertificates) override;
    std::string FavouriteRecipient(std::int64_t value) override { return favourites_.RecipientOf(value); }

private:
    class ListCommands;

    BookPtr BookOf(const std::vector<MessageId>& messages);
    void Add(QWidget* owner, const std::vector<NameAndAddress>& addresses, const BookPtr& book);
    void ShowWindow();
    bool IsViewerShown() const;
    void ShowViewer(bool isShown);
    void FollowMessage(MessageId message);
    void RefreshBooks();

    Services& services_;
    BookContext context_;
    FavouritesMenu favourites_;
    std::unique_ptr<TAddrWindow> window_;
    std::unique_ptr<TAddressViewer> viewer_;
    std::unique_ptr<ListCommands> mainCommands_;
    std::unique_ptr<BirthdayCheck> birthdays_;
    platform::ThreadGroup refreshers_;
    std::vector<Interfaces::Offer> offers_;
    EventWatcher listWatcher_;
};

}
