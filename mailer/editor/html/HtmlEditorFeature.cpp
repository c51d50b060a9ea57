#include "editor/html/HtmlEditorFeature.h"

#include "addrbook/AddressBooks.h"
#include "editor/html/Clipboard.h"
#include "editor/html/HtmlDriver.h"
#include "editor/html/HtmlEditCtl.h"
#include "store/folders/MailStore.h"
#include "ui/shell/MessageView.h"

namespace mailer::editor {

namespace {

constexpr EditorKind kKinds[] = {EditorKind::PlainRichText, EditorKind::HtmlAndPlain, EditorKind::HtmlOnly};

}

HtmlEditorFeature::HtmlEditorFeature(Services& services) : services_(services) {
    for (const EditorKind kind : kKinds)
        RegisterEditorKind(kind, [kind, &services](EditHost& host) {
            return std::make_unique<THTMLEditCtl>(kind, host, services.settings);
        });
    RegisterEditDriver("html", THtmlDriver::Commands(),
                       [folder = services.dataFolder](TPropertyCollection* commands) {
                           return std::make_unique<THtmlDriver>(commands, TemplatePictures(folder));
                       });
    templates::SetTemplatePictureFolder(TemplatePictures(services.dataFolder).Folder());
    if (auto* sources = services.interfaces.Find<BackupSources>())
        backup_ = sources->Add(TemplatePictures(services.dataFolder).MakeBackupSource());
    SetShownMessageSource([&services] {
        const auto* viewers = services.interfaces.Find<MessageViewers>();
        return viewers ? viewers->ShownContents() : std::vector<const TMsgContent*>();
    });
}

HtmlEditorFeature::~HtmlEditorFeature() {
    SetShownMessageSource({});
    for (const EditorKind kind : kKinds) RegisterEditorKind(kind, {});
}

void HtmlEditorFeature::Begin() {
    const TemplatePictures pictures(services_.dataFolder);
    std::error_code missing;
    if (std::filesystem::is_empty(pictures.Folder(), missing) || missing) return;

    // Accounts and address books may be stored anywhere.
    std::vector<std::filesystem::path> places{services_.dataFolder};
    for (const Ref<TUser>& account : services_.store.Accounts().All())
        places.push_back(account->GetHomeDir());
    const auto* help = services_.interfaces.Find<templates::TemplateHelp>();
    cleaner_ = platform::Thread("pictures", [pictures, places, books = help ? help->books : nullptr,
                                             &files = services_.files](std::stop_token stop) mutable {
        if (books)
            for (const auto& book : books->Books())
                if (!book->FileName().empty()) places.push_back(book->FileName());
        pictures.RemoveUnused(files, places, stop);
    });
}

}
