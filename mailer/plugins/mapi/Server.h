#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>

#include "addrbook/AddressBook.h"
#include "plugins/mapi/Messages.h"
#include "templates/TemplateHelp.h"

namespace mailer::plugins::mapi {

enum class Permission { Send, Read };

// What requests need from the user. Called on the request's thread, which waits until it is stopped.
class MapiWindows {
public:
    // Asks whether a program, named by its path, may do this without a window.
    virtual bool Allow(const std::string& program, Permission permission, std::stop_token stop) = 0;
    // Returns null if the user cancels.
    virtual Ref<TUser> ChooseAccount(std::stop_token stop) = 0;
    virtual std::optional<std::size_t> ChooseContact(const std::vector<addrbook::Contact>& contacts,
                                                     std::stop_token stop) = 0;
    virtual void ShowContact(const addrbook::Contact& contact, bool isReadOnly, std::stop_token stop) = 0;
    virtual std::optional<AddressLists> EditAddresses(const AddressLists& lists, std::stop_token stop) = 0;
    // Opens the editor and waits until it closes. Returns true if it has stored or sent the message. The
    // account may be null.
    virtual bool Compose(const Ref<TUser>& account, const NewMail& mail, std::stop_token stop) = 0;
    // Starts sending this one queued message, and returns at once.
    virtual void SendQueued(const Ref<TUser>& account, MessageNumber number) = 0;

protected:
    ~MapiWindows() = default;
};

// Answers the Simple MAPI requests of other programs. Several threads may call, but not the main one.
//
// A session belongs to the program that logged on. Before a program first sends without the editor, or reads
// or changes mail or contacts, the user is asked; the answer holds until Velora ends.
class MapiServer {
public:
    static constexpr std::uint32_t kDefaultSession = 100, kFirstNewSession = 200;

    // `help` needs its store, actions and books.
    MapiServer(const templates::TemplateHelp& help, MapiWindows& windows) : help_(help), windows_(windows) {}

    // `payload` is a request without its length. Returns the answer with its length, followed by its section
    // if it has one.
    std::string HandleMapiRequest(std::string_view payload, const std::string& program,
                                  std::stop_token stop = {});

private:
    struct TMAPISession;
    class Exchange;

    const templates::TemplateHelp& help_;
    MapiWindows& windows_;
    std::mutex asking_; // Held while the user is asked, so that a question comes once. Guards permissions_.
    std::map<std::pair<std::string, Permission>, bool> permissions_;
    std::mutex mutex_; // Guards the next two.
    std::map<std::pair<std::string, std::uint32_t>, std::shared_ptr<TMAPISession>>
        sessions_; // by program and id
    std::uint32_t nextSession_ = kFirstNewSession;
};

}
