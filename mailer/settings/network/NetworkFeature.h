/*
 * Declares a feature whose commands stand in one static table and are carried out by a runner it
 * owns, on services it only refers to.
 */
#pragma once

#include <memory>

#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer {

// The command that opens the dialog "Network and Administration".
class NetworkFeature final : public Feature {
public:
    explicit NetworkFeature(Services& services);

private:
    void Edit(TProperty&);
    bool IsAdministrator(NameId) const;
    static const Command<NetworkFeature> kCommands[];

    Services& services_;
    std::unique_ptr<CommandRunner<NetworkFeature>> runner_;
};

}
