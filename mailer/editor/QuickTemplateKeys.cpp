#include "editor/QuickTemplateKeys.h"

#include <set>

#include "store/folders/MailStore.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/TemplateWindows.h"
#include "ui/widgets/ShortcutEdit.h"

namespace mailer::editor {

QuickTemplateKeys::QuickTemplateKeys(Services& services, QWidget& scope, const Property<std::int32_t>& key,
                                     GetTemplates getTemplates, Use use)
    : services_(services),
      scope_(scope),
      key_(key),
      getTemplates_(std::move(getTemplates)),
      use_(std::move(use)) {
    if (auto* windows = services.interfaces.Find<QuickTemplateWindows>())
        watcher_ = windows->changed.Watch([this] { Update(); });
    Update();
}

QuickTemplateKeys::~QuickTemplateKeys() { services_.controller.Shortcuts().Remove(this); }

// The account may change at any time, so the keys of all accounts are taken.
void QuickTemplateKeys::Update() {
    std::set<std::int32_t> codes;
    const auto collect = [&](const TUser& owner) {
        for (const TQTemplate* each : services_.store.QuickTemplates(owner).Templates())
            codes.insert(each->Get(key_));
    };
    collect(services_.store.Root());
    for (const Ref<TUser>& account : services_.store.Accounts().All())
        if (account->IsAvailable()) collect(*account);

    ShortcutMap& shortcuts = services_.controller.Shortcuts();
    shortcuts.Remove(this);
    for (const std::int32_t code : codes)
        shortcuts.Add(&scope_, KeyOfCode(code), this, [this, code] { return Press(code); });
}

bool QuickTemplateKeys::Press(std::int32_t code) const {
    for (const TQTemplate* each : getTemplates_())
        if (each->Get(key_) == code) return use_(each->Get(TQTemplate::kText));
    return false;
}

}
