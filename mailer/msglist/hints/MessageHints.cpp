#include "msglist/hints/MessageHints.h"

#include "addrbook/AddressBooks.h"
#include "core/Unicode.h"
#include "message/content/Secrecy.h"
#include "msglist/model/ListColumns.h"
#include "templates/AccountTemplate.h"
#include "templates/MessagePages.h"
#include "templates/StoredTemplates.h"
#include "ui/shell/RunInBackground.h"
#include "viewer/ViewerEnvironment.h"
#include "viewer/downloads/PictureResolver.h"

namespace mailer::msglist {
namespace {

using html::HintContent;

constexpr std::size_t kMaxText = 8 * 1024;
constexpr std::string_view kPhotoName = "abphoto.obj";

// Returns the names of the column's pages, the preferred one first. A column without a hint has none.
std::vector<std::string> PagesOfColumn(int column) {
    using namespace ColumnKind;
    std::vector<std::string> names;
    if (std::string own = templates::GetHintPageName(column); !own.empty()) names.push_back(std::move(own));
    for (const int general : {Subject, Created, Received, Size, Unread, Modified})
        if (column == general) names.push_back(templates::GetHintPageName(std::nullopt));
    return names;
}

struct Page {
    std::optional<HintContent> content;
    Ref<TMsgContent> message = {}; // null if the page was made from the index
};

void BindIndex(templates::TLowMsgTemplate& processor, const Ref<TMailMessage>& message,
               const TUser& account) {
    const std::string address = TextOfBytes(message->Get(MessageField::SenderAddress));
    processor.SetMessage(message);
    processor.SetHeader("From",
                        FullAddress(message->SenderName() == address ? "" : message->SenderName(), address));
    processor.SetHeader("To", TextOfBytes(message->Get(MessageField::RecipientAddresses)));
    processor.SetHeader("Subject", message->Subject());
    processor.state.overrides["AccountName"] = account.GetName();
}

std::optional<HintContent> ContactPage(html::HintPages& pages, const Ref<TMailMessage>& message,
                                       const TUser& account, std::string_view address) {
    addrbook::AddressBooks* books = pages.Help().books;
    const bool isOneAddress = !address.empty() && address.find(',') == address.npos;
    const addrbook::Contact contact =
        books && isOneAddress ? books->FindItemByAddress(address, &account) : addrbook::Contact();
    if (!contact) return std::nullopt;
    templates::TTAddressItemTemplate processor(pages.Help());
    BindIndex(processor, message, account);
    processor.SetAddressItem(contact);
    std::optional<HintContent> page = pages.Expand("AddrBookUser.html", processor);
    if (page && contact->HasPhoto())
        page->pictures = [photo = contact.book->GetPhoto(contact->id).ValueOr({})](std::string_view name) {
            return EqualNoCase(name, kPhotoName) ? std::optional(photo) : std::nullopt;
        };
    return page;
}

Page MessagePage(html::HintPages& pages, const Ref<TMailMessage>& message, FolderHandle& folder,
                 const std::string& name, const TMsgContentLoader& loader) {
    const bool isIncomplete = message->record.Is(MessageFlag::Incomplete);
    if (isIncomplete && EqualNoCase(name, templates::GetHintPageName(std::nullopt))) return {};
    Ref<TMsgContent> content;
    if (!isIncomplete && !EqualNoCase(name, templates::GetHintPageName(ColumnKind::Status)))
        content = loader.LoadFromFolder(folder, message->record.number).ValueOr({});
    if (!content) {
        templates::TLowMsgTemplate processor(pages.Help());
        BindIndex(processor, message, folder.Account());
        return {pages.Expand(name, processor)};
    }
    templates::TAccountTemplate processor(pages.Help());
    processor.SetContent(*content);
    templates::BindMessage(processor, content);
    processor.state.originalText = std::string(Trim(CutUtf8(processor.GetOriginalText(), kMaxText)));
    return {pages.Expand(name, processor), content};
}

}

bool MessageHints::HasHint(int column) { return !PagesOfColumn(column).empty(); }

void MessageHints::GetColumnPage(const Ref<TMailMessage>& message, int column, Receiver receive) {
    std::string_view address;
    if (message && column == ColumnKind::From) address = message->Get(MessageField::SenderAddress);
    if (message && column == ColumnKind::To) address = message->Get(MessageField::RecipientAddresses);
    GetPage(message, PagesOfColumn(column), std::move(receive), TextOfBytes(address));
}

void MessageHints::GetPage(const Ref<TMailMessage>& message, std::vector<std::string> names, Receiver receive,
                           std::string contactAddress) {
    const Ref<FolderHandle> folder = message ? services_.store.FindHandle(message->folder) : nullptr;
    if (!folder || !folder->Account().IsAccessible()) return receive(std::nullopt);
    auto& viewers = services_.interfaces.Get<viewer::ViewerEnvironment>();
    const auto make = [pages = pages_, message = message->Clone(), folder, names, contactAddress,
                       loader = TMsgContentLoader(ContentOptions::PlainText(),
                                                  viewers.HelpFor(&folder->Account()))]() -> Page {
        if (auto page = ContactPage(*pages, message, folder->Account(), contactAddress))
            return {std::move(page)};
        const auto name = std::ranges::find_if(
            names, [&](const std::string& each) { return pages->Files().ReadFile(each).has_value(); });
        return name == names.end() ? Page() : MessagePage(*pages, message, *folder, *name, loader);
    };
    RunInBackground(services_.executor, this, make, [this, &viewers, folder, receive](Result<Page> made) {
        Page page = made ? std::move(*made) : Page();
        const TMailFolder* place = services_.store.FindFolderByNumber(folder->FolderNumber());
        if (page.content && page.message && place) {
            const bool isDecrypted =
                SecrecyOf(*page.message).isSecret || viewers.attachments.HoldsDecryptedMail(place->Number());
            // A page can put a subject or a file into an address, so it loads nothing from the network.
            const viewer::PictureSource source{
                isDecrypted ? viewer::PictureOrigin::Decrypted : viewer::PictureOrigin::Offline,
                page.message.get(), viewer::PictureContextOf(*page.message, place->GetName())};
            page.content->pictures = [&viewers, source, kept = page.message](std::string_view address) {
                return ResolvePicture(address, source,
                                      [&]() -> viewer::TDLManager& { return viewers.pictures.Downloads(); });
            };
        }
        receive(std::move(page.content));
    });
}

}
