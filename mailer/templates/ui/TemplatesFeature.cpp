#include "templates/ui/TemplatesFeature.h"

#include <QClipboard>
#include <QGuiApplication>
#include <memory>
#include <set>

#include "addrbook/AddressBooks.h"
#include "message/text/TextSettings.h"
#include "net/ui/MailService.h"
#include "store/actions/MailActions.h"
#include "store/config/ConfigDB.h"
#include "templates/makers/JoinParts.h"
#include "ui/base/Clipboard.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"

namespace mailer::templates {
namespace {

class JoinTask final : public TSmallTask {
public:
    JoinTask(Ref<FolderHandle> folder, const TemplateHelp& help) : folder_(std::move(folder)), help_(help) {}

    void Execute() override { JoinPartialMessages(folder_, help_, stop_.get_token()); }
    bool Cancel() override {
        stop_.request_stop();
        return true;
    }

private:
    const Ref<FolderHandle> folder_;
    const TemplateHelp& help_;
    std::stop_source stop_;
};

}

TemplatesFeature::TemplatesFeature(Services& services)
    : services_(services),
      help_{.maker = {.clock = services.clock, .settings = &services.settings},
            .store = &services.store,
            .actions = &services.actions,
            .books = services.interfaces.Find<addrbook::AddressBooks>()} {
    help_.getClipboard = [] { return ReadClipboardText().toStdString(); };
    help_.setClipboard = [](const std::string& text) {
        QGuiApplication::clipboard()->setText(QString::fromStdString(text));
    };
    help_.isAddressHeader = [&services](std::string_view name) {
        return services.config.IsAddressHeaderField(name);
    };
    help_.maker.findHeaderItem = [&services](std::string_view name, std::stop_token stop) {
        const auto find = [&services, name = std::string(name)]() -> std::optional<HeaderItem> {
            const TRFCHeader* field = services.config.FindHeaderItem(name);
            if (!field) return std::nullopt;
            return HeaderItem{field->Get(TRFCHeader::kName), field->Get(TRFCHeader::kAddressList)};
        };
        return services.store.Context().mainQueue.Call(find, std::move(stop)).value_or(std::nullopt);
    };
    help_.getShownAccount = [&services] { return services.selection.Account(); };
    help_.sendNow = [&services, sending = std::make_shared<std::set<std::uint32_t>>()](
                        TUser& account, MessageNumber message) {
        auto* mail = services.interfaces.Find<MailService>();
        const std::uint32_t number = account.Number();
        // The account may have been deleted since the message was stored.
        if (!mail || !services.store.Accounts().FindByNumber(number)) return;
        // If its server is missing, a notice is open during this call. The next messages need no further one.
        if (!sending->insert(number).second) return;
        mail->Rounds().SendQueued(account, {message}); // What the user has queued waits.
        sending->erase(number);
    };
    help_.openEditor = [&services](FolderHandle& folder, MessageNumber number) {
        if (auto* editors = services.interfaces.Find<MessageEditors>())
            editors->Respond(MessageEditors::Response::Edit, {{folder.FolderNumber(), number}}, {});
    };
    offer_ = services.interfaces.Provide(help_);

    ApplyTextSettings();
    settingsWatcher_ = services.settingsChanged.Watch([this] { ApplyTextSettings(); });
    RegisterJoining(services.actions.Arrivals(), help_);
    folderWatcher_ = services.selection.folderChanged.Watch([this] { JoinPartsInSelectedFolder(); });
}

void TemplatesFeature::ApplyTextSettings() {
    const Settings& settings = services_.settings;
    const auto countOf = [](std::int32_t value) { return static_cast<std::size_t>(std::max(value, 1)); };
    constexpr std::int32_t kNoWrapping = 32'000;
    const std::int32_t margin = settings.Get<"Editor/Left margin">();
    SetTextSettings({.wrapColumn = countOf(margin > 0 ? margin : kNoWrapping),
                     .quotePosition = countOf(settings.Get<"Editor/Quote Position">()),
                     .smartWrapQuotes = settings.Get<"Editor/SmartWrapQuotes">()});
}

// Parts may also meet because they were imported or moved by hand.
void TemplatesFeature::JoinPartsInSelectedFolder() {
    const TMailFolder* folder = services_.selection.Folder();
    // In an Outbox, the joined message would be sent.
    if (folder && folder->Handle()->HasBase() && folder->GetStandardFolder() != StandardFolder::Outbox)
        services_.executor.Execute({std::make_shared<JoinTask>(folder->Handle(), help_)});
}

}
