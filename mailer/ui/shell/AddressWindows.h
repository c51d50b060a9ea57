#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "ui/shell/MessageId.h"

class QWidget;

// The windows of the address books. Get them from Services::interfaces. Main thread only. Implementations
// report their own errors to the user.
namespace mailer {

class TUser;

class AddressPicker {
public:
    // Edits one comma-separated address list, or the three of To, CC and BCC, starting with the list
    // `current`. The account, which may be null, decides the book shown first. Returns false, changing
    // nothing, if the user cancels.
    virtual bool SelectAddresses(QWidget* owner, const TUser* account, std::span<std::string> lists,
                                 std::size_t current = 0) = 0;
    // Returns the "kvaddr:" links of the chosen contacts and groups, one per line; empty if cancelled.
    virtual std::string SelectAddressLinks(QWidget* owner) = 0;

protected:
    ~AddressPicker() = default;
};

class ContactWindows {
public:
    // Opens the entry editor on the contact of "Name <address>", or on a new one in the account's book.
    // With several addresses, opens the dialog that adds them all. The account may be null.
    virtual void AddAddresses(QWidget* owner, const TUser* account, std::string_view addressList) = 0;
    // These work on the senders or the recipients of stored messages.
    virtual void AddAddresses(QWidget* owner, const std::vector<MessageId>& messages, bool recipients) = 0;
    virtual void DeleteAddresses(QWidget* owner, const std::vector<MessageId>& messages, bool recipients) = 0;
    // Shows the cards of a received vCard file and offers to add them to a book.
    virtual void ShowVCards(QWidget* owner, const std::string& fileName, std::string bytes) = 0;
    // Edits the contact of a "kvaddr:" link, or offers to add the one that the link describes. Returns the
    // new link, or an empty text if no contact was stored.
    virtual std::string EditLinkedContact(QWidget* owner, const std::string& link) = 0;
    // Edits the first card of a plain vCard file, or a new card with this name and address. Returns true if
    // the file was saved.
    virtual bool EditVCardFile(QWidget* owner, const std::string& path, const std::string& name,
                               const std::string& address) = 0;
    // Edits the card that the account attaches to messages, and its own certificates. A new card starts with
    // the three texts.
    virtual void EditAccountCard(QWidget* owner, TUser& account, const std::string& name,
                                 const std::string& address, const std::string& organization,
                                 bool startsWithCertificates) = 0;
    // Returns the recipient that a value of the dynamic query "AddrBookFavorites" stands for.
    virtual std::string FavouriteRecipient(std::int64_t value) = 0;

protected:
    ~ContactWindows() = default;
};

class AddressHistoryWindows {
public:
    // Adds the addresses to the address history. A single one is then selected on the "Addresses" tab.
    virtual void AddToHistory(QWidget* owner, std::string_view addressList) = 0;
    virtual void EditSettings(QWidget* owner) = 0;

protected:
    ~AddressHistoryWindows() = default;
};

}
