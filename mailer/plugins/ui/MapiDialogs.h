#pragma once

#include "plugins/mapi/Server.h"

namespace mailer {
struct Services;
}

namespace mailer::plugins {

// The windows that the requests of other programs open.
class MapiDialogs final : public mapi::MapiWindows {
public:
    explicit MapiDialogs(Services& services) : services_(services) {}
    virtual ~MapiDialogs() = default;

    bool Allow(const std::string& program, mapi::Permission permission, std::stop_token stop) override;
    Ref<TUser> ChooseAccount(std::stop_token stop) override;
    std::optional<std::size_t> ChooseContact(const std::vector<addrbook::Contact>& contacts,
                                             std::stop_token stop) override;
    void ShowContact(const addrbook::Contact& contact, bool isReadOnly, std::stop_token stop) override;
    std::optional<mapi::AddressLists> EditAddresses(const mapi::AddressLists& lists,
                                                    std::stop_token stop) override;
    bool Compose(const Ref<TUser>& account, const mapi::NewMail& mail, std::stop_token stop) override;
    void SendQueued(const Ref<TUser>& account, MessageNumber number) override;

private:
    // Brings the program to the front and runs `ask` with the owner for its dialog. Returns an empty value
    // after a stop.
    template <class Ask>
    auto Show(Ask ask, std::stop_token stop);

    Services& services_;
};

}
