#pragma once

#include <set>

#include "ui/definitions/Properties.h"

namespace mailer::tools {

// Disables the commands on found messages while these are not in view, whoever enables them meanwhile.
class ResultCommands final : public IPropertyClient {
public:
    explicit ResultCommands(TPropertyCollection& commands);
    ~ResultCommands() override;
    ResultCommands(const ResultCommands&) = delete;

    void SetInUse(bool isInUse);

    void PropertyChanged(TProperty&, NameId) override {}
    void PropertyStateChanged(TProperty& property, StateChange change) override;

private:
    TPropertyCollection& commands_;
    bool isInUse_ = true;
    std::set<NameId> waiting_; // the commands that are enabled again afterwards
};

}
