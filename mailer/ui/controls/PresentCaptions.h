#pragma once

#include <map>

#include "ui/definitions/Properties.h"

namespace mailer {

// Makes menus and tooltips show what a command would do at the moment, such as "Undo text typing".
class PresentCaptions final : public IPropertyClient {
public:
    explicit PresentCaptions(TPropertyCollection& commands);
    ~PresentCaptions() override;

    // Menus show the caption, and toolbars show the hint or, without one, the caption. Empty texts stand for
    // the command's own ones.
    void Set(NameId command, std::string caption, const std::string& hint = {});

    void PropertyChanged(TProperty&, NameId) override {}
    void CollectionDestroyed(TPropertyCollection&) override { commands_ = nullptr; }
    // Returns the caption and, on a second line, the hint.
    std::optional<std::string> TextOfValue(const TProperty& command) override;

private:
    TPropertyCollection* commands_;
    std::map<NameId, std::string> captions_;
};

}
