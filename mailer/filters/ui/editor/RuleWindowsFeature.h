#pragma once

#include <QPointer>
#include <memory>

#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::filters {

class TActionEditor;

// Opens the sorting-office editor and the rule creator.
class RuleWindowsFeature final : public Feature {
public:
    explicit RuleWindowsFeature(Services& services);
    ~RuleWindowsFeature() override;

    void Begin() override;
    bool PrepareExit(bool mayAsk) override;

    // Shows the one editor window with the rules of this account.
    TActionEditor& ShowEditor(TUser& account);

private:
    class ListCommands;
    static const Command<RuleWindowsFeature> kCommands[];
    void EditRules(TProperty&);
    bool MayEdit(NameId) const;

    Services& services_;
    QPointer<TActionEditor> editor_;
    CommandRunner<RuleWindowsFeature> runner_;
    std::shared_ptr<ListCommands> mainList_;
    std::vector<EventWatcher> watchers_;
};

}
