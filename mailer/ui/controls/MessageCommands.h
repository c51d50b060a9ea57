#pragma once

#include <set>

#include "ui/definitions/Properties.h"

namespace mailer {

// Disables the commands on a list's messages while the user is not dealing with these, whoever enables them
// meanwhile.
class MessageCommands final : public IPropertyClient {
public:
    explicit MessageCommands(TPropertyCollection& commands);
    ~MessageCommands() override;
    MessageCommands(const MessageCommands&) = delete;

    void SetInUse(bool isInUse);

    void PropertyChanged(TProperty&, NameId) override {}
    void PropertyStateChanged(TProperty& property, StateChange change) override;

private:
    TPropertyCollection& commands_;
    bool isInUse_ = true;
    std::set<NameId> waiting_; // the commands that are enabled again afterwards
};

}
