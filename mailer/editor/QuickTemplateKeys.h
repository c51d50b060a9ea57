#pragma once

#include <functional>
#include <vector>

#include "core/Property.h"
#include "ui/shell/Services.h"

class QWidget;

namespace mailer {
class TQTemplate;
}

namespace mailer::editor {

// Makes the shortcuts that the user has given to quick templates work in a widget.
class QuickTemplateKeys final {
public:
    // Returns the templates that count when a key is pressed. The first one with the key is used.
    using GetTemplates = std::function<std::vector<const TQTemplate*>()>;
    // Receives the template's text. Returns false if there is no use for it now.
    using Use = std::function<bool(const std::string& text)>;

    // `key` is the template's property with the shortcut.
    QuickTemplateKeys(Services& services, QWidget& scope, const Property<std::int32_t>& key,
                      GetTemplates getTemplates, Use use);
    ~QuickTemplateKeys();

private:
    void Update();
    bool Press(std::int32_t code) const;

    Services& services_;
    QWidget& scope_;
    const Property<std::int32_t>& key_;
    const GetTemplates getTemplates_;
    const Use use_;
    EventWatcher watcher_;
};

}
