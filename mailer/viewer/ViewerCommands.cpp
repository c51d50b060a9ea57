#include "viewer/ViewerCommands.h"

#include <QApplication>
#include <QClipboard>
#include <QFileInfo>
#include <algorithm>
#include <span>

#include "core/MailAddress.h"
#include "core/OneLine.h"
#include "message/content/ContentLoader.h"
#include "message/text/Links.h"
#include "message/text/Url.h"
#include "store/config/ConfigDB.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/headergrid/HeaderViewerItems.h"
#include "ui/headergrid/RichTextEditor.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/QrCodes.h"
#include "ui/shell/RunInBackground.h"
#include "viewer/CharsetChooser.h"
#include "viewer/FindBar.h"
#include "viewer/HeaderPane.h"
#include "viewer/TextNames.h"
#include "viewer/parts/PartViewers.h"
#include "viewer/remote/ManagerDialog.h"
#include "viewer/source/SourceWindow.h"
#include "viewer/text/DetectCharset.h"

namespace mailer::viewer {
namespace {

constexpr NameId kQueries[] = {"ViewFrameAttachments"_id, "ViewerProfile"_id, "ViewMsgHeaders"_id};
constexpr std::size_t kMaxMenuAttachments = 100, kMaxLinkText = 4096, kCharsetSample = 256 * 1024;

// The values of the commands, in the order of AttachViewMode and of PanePlacement.
constexpr PropertyValue kViewModes[] = {"pane"_id, "button"_id, "hide"_id};
constexpr PropertyValue kPlacements[] = {0, 2, 3, 1};

constexpr struct ActionName {
    PropertyValue value;
    NameId onObject;
    AttachAction action;
} kActions[] = {
    {"open"_id, "AttachedObjectsOpen"_id, AttachAction::Open},
    {"save"_id, "AttachedObjectsSave"_id, AttachAction::Save},
    {"print"_id, "AttachedObjectsPrint"_id, AttachAction::Print},
    {"AttachSendTo"_id, 0, AttachAction::SendTo},
    {0, "AttachedObjectsDelete"_id, AttachAction::Delete},
};

template <class Enum>
Enum EnumOf(std::span<const PropertyValue> values, const TProperty& property) {
    return static_cast<Enum>((std::ranges::find(values, property.GetInt()) - values.begin()) % values.size());
}

AttachAction ActionOf(const TProperty& property) {
    const ActionName* found = std::ranges::find(kActions, property.GetInt(), &ActionName::value);
    return found == std::end(kActions) || !found->value ? AttachAction::Save : found->action;
}

bool IsMailLink(std::string_view link) { return ClassifyLink(link).kind == LinkTarget::Kind::Mail; }

// Returns the address that was clicked in a row of the header, or all if it was none of them. They are as the
// message has them, because long names are cut on display.
std::string AddressesIn(const TXHeaderField& row, const QString& clicked, const TMsgViewFrame& frame) {
    const Ref<TMsgContent> content = frame.Content();
    const HeaderFields fields = content ? content->Headers() : HeaderFields();
    // Each field has a row of its own. Those of earlier redirections have none.
    std::vector<TXHeaderField> rows = frame.Header().Grid().Fields();
    std::erase_if(rows, [&](const TXHeaderField& each) { return each.name != row.name; });
    auto place = std::ranges::find(rows, row.text, &TXHeaderField::text) - rows.begin();
    for (std::size_t i = 0; i < fields.Count(); ++i) {
        if (!EqualNoCase(fields.Name(i), row.name.toStdString()) || place-- > 0) continue;
        const TRFCAddressList addresses(UnfoldHeader(fields.RawValue(i))), shown(clicked.toStdString());
        const TRFCAddressItem* found = nullptr;
        for (const TRFCAddressItem& address : addresses)
            // A family may share an address.
            if (shown.size() == 1 && IsSameAddress(address.GetAddress(), shown[0].GetAddress()) &&
                (!found || address.GetDisplayName(content->GetCharset()) == shown[0].GetDisplayName()))
                found = &address;
        if (found) return found->GetFullText(content->GetCharset());
        const std::string text = addresses.ToText(content->GetCharset());
        return text.empty() ? row.text.toStdString() : text;
    }
    return (clicked.isEmpty() ? row.text : clicked).toStdString();
}

// Returns the address in which a click has placed the cursor.
QString AddressAtCursor(const TXTRichTextEditor& row) {
    const TextSpan cursor = row.Selection(), address = cursor.IsEmpty() ? row.LinkAt(cursor.start) : cursor;
    return row.Text().mid(address.start, address.end - address.start);
}

// Returns the addresses of a "mailto:" link, or the text itself.
std::string AddressesOf(const std::string& link) {
    const std::unique_ptr<TURLContainer> url = StartsWithNoCase(link, "mailto:") ? ParseURL(link) : nullptr;
    const auto* mail = dynamic_cast<const TURLMailTo*>(url.get());
    return mail ? mail->to : link;
}

}

const Command<ViewerCommands> ViewerCommands::kCommands[] = {
    {"ShowHeaders"_id, &ViewerCommands::ChangeLayout},
    {"ShowRFC822Info"_id, &ViewerCommands::ChangeLayout},
    {"ShowCurrentPartSize"_id, &ViewerCommands::ChangeLayout},
    {"AttachViewMode"_id, &ViewerCommands::ChangeLayout},
    {"AttachPaneViewMode"_id, &ViewerCommands::ChangeLayout},
    {"AttachPaneViewPlace"_id, &ViewerCommands::ChangeLayout},
    {"DefaultAttachAction"_id, &ViewerCommands::ChangeLayout},
    {"HeaderItems"_id, &ViewerCommands::ChooseHeaderItems},
    {"ViewUsePlainView"_id, &ViewerCommands::SetSwitch},
    {"ShowSmileys"_id, &ViewerCommands::SetSwitch},
    {"DisplaySenderImage"_id, &ViewerCommands::SetSwitch},
    {"PreferPhotoFromAddrBook"_id, &ViewerCommands::SetSwitch},
    {"FitHeadersToImage"_id, &ViewerCommands::SetSwitch},

    {"CurAttachAction"_id, &ViewerCommands::OnSelectedAttachments},
    {"DelCurAttachAction"_id, &ViewerCommands::OnSelectedAttachments},
    {"SaveAllAttachments"_id, &ViewerCommands::OnAllAttachments},
    {"SaveAllAttachmentsTo"_id, &ViewerCommands::OnAllAttachments},
    {"AttachedObjects"_id, &ViewerCommands::OnAttachedObject},
    {"AttachedObjectsOpen"_id, &ViewerCommands::OnAttachedObject},
    {"AttachedObjectsSave"_id, &ViewerCommands::OnAttachedObject},
    {"AttachedObjectsPrint"_id, &ViewerCommands::OnAttachedObject},
    {"AttachedObjectsDelete"_id, &ViewerCommands::OnAttachedObject},

    {"ViewerProfile"_id, &ViewerCommands::ChooseProfile},
    {"SetMessageCharset"_id, &ViewerCommands::ChooseCharset, &ViewerCommands::HasMessage},
    {"CharsetAction"_id, &ViewerCommands::CharsetAction, &ViewerCommands::HasMessage},
    {"MoreCharsets"_id, &ViewerCommands::MoreCharsets, &ViewerCommands::HasMessage},
    {"EditHeaders"_id, &ViewerCommands::EditPreferences, &ViewerCommands::MayEditPreferences},
    {"EditHeaderLayout"_id, &ViewerCommands::EditPreferences, &ViewerCommands::MayEditPreferences},
    {"EditViewerProfiles"_id, &ViewerCommands::EditPreferences, &ViewerCommands::MayEditPreferences},
    {"ViewerPrefs"_id, &ViewerCommands::EditPreferences, &ViewerCommands::MayEditPreferences},
    {"ViewSizeHi"_id, &ViewerCommands::Zoom, &ViewerCommands::CanZoom},
    {"ViewSizeLow"_id, &ViewerCommands::Zoom, &ViewerCommands::CanZoom},

    {"MessageURLCopy"_id, &ViewerCommands::CopyLink},
    {"MessageURLOpen"_id, &ViewerCommands::OpenLink},
    {"HeaderURLOpen"_id, &ViewerCommands::OpenLink},
    {"MessageTextAddressAction"_id, &ViewerCommands::AddressAction},
    {"HeaderAddressAction"_id, &ViewerCommands::AddressAction},
    {"HeaderTextCopy"_id, &ViewerCommands::CopyHeaderText},
    {"MessageTextAction"_id, &ViewerCommands::TextAction},
    {"MessageSelectedTextAction"_id, &ViewerCommands::SelectedTextAction, &ViewerCommands::HasSelection},
    {"ShowQRPhone"_id, &ViewerCommands::ShowQrCode},
    {"ShowQRFreeText"_id, &ViewerCommands::ShowQrCode},
    {"ShowQRURL"_id, &ViewerCommands::ShowQrCode},
    {"ShowQREmail"_id, &ViewerCommands::ShowQrCode},
    {"MessageFind"_id, &ViewerCommands::Find, &ViewerCommands::CanFind},
    {"MessageFindNext"_id, &ViewerCommands::Find, &ViewerCommands::CanFind},
    {"MessageFindPrev"_id, &ViewerCommands::Find, &ViewerCommands::CanFind},

    {"PictureViewerAction"_id, &ViewerCommands::PictureAction},
    {"PictureViewerFitImage"_id, &ViewerCommands::FitPicture},
    {"ImageDownload"_id, &ViewerCommands::DownloadCommand},
    {"DownloadImagesForCurrentMsg"_id, &ViewerCommands::DownloadCommand},
    {"DownloadAllImages"_id, &ViewerCommands::DownloadCommand},
    {"ClearImageList"_id, &ViewerCommands::DownloadCommand},
    {"DownloadRule"_id, &ViewerCommands::DownloadCommand},
    {"ShowURLManager"_id, &ViewerCommands::ShowDownloadManager},
};

const Command<ViewerCommands> ViewerCommands::kListCommands[] = {
    {"ViewMessageHeader"_id, &ViewerCommands::ChangeLayout},
    {"ViewKludges"_id, &ViewerCommands::ChangeLayout},
    {"ViewUsePlainView"_id, &ViewerCommands::SetSwitch},
    {"ViewCharset"_id, &ViewerCommands::ChooseCharset, &ViewerCommands::HasMessage},
    {"MessageSourceView"_id, &ViewerCommands::ShowSource},
    {"Copy"_id, &ViewerCommands::SelectedTextAction, &ViewerCommands::HasSelection},
    {"CopyTo"_id, &ViewerCommands::SelectedTextAction, &ViewerCommands::HasSelection},
    {"Search"_id, &ViewerCommands::Find, &ViewerCommands::CanFind},
    {"SearchNext"_id, &ViewerCommands::Find, &ViewerCommands::CanFind},
    {"ImgDownloadManager"_id, &ViewerCommands::ShowDownloadManager},
};

ViewerCommands::ViewerCommands(TMsgViewFrame& frame)
    : frame_(frame),
      services_(frame.Environment().services),
      commands_(frame.Commands()),
      listCommands_(frame.ListCommands()),
      runner_(*this, commands_, kCommands),
      listRunner_(*this, listCommands_, kListCommands),
      picturesWatcher_(frame.Environment().pictures.changed.Watch([this] { PublishPictures(); })) {
    for (const NameId query : kQueries) commands_.AddDynamicProvider(query, this);
    commands_.SetVisible({"ImageDownload"_id}, false);
    TXTHeaderViewerItems& grid = frame.Header().Grid();
    connect(&grid, &QWidget::customContextMenuRequested, this, &ViewerCommands::PrepareHeaderPopup);
    connect(&grid, &TXTHeaderViewerItems::LinkActivated, this,
            [this](const TXHeaderField& field, const QString& link) {
                if (!field.isAddrList)
                    return mailer::OpenLink(services_, link.toStdString(), &frame_, frame_.Origin());
                if (auto* editors = services_.interfaces.Find<MessageEditors>())
                    editors->Compose({.folder = frame_.Origin().folder,
                                      .message = frame_.Origin().number,
                                      .fields = {{"To", AddressesIn(field, link, frame_)}}});
            });
    Publish();
}

ViewerCommands::~ViewerCommands() {
    for (const NameId query : kQueries) commands_.RemoveDynamicProvider(query);
}

// ---- States

std::vector<DynamicItem> ViewerCommands::Items(NameId query) {
    std::vector<DynamicItem> items;
    if (query == "ViewerProfile"_id) {
        items.push_back({0, GetLng(Text::GenericProfile)});
        for (const TMsgViewerProfile* profile : services_.config.All<TMsgViewerProfile>())
            items.push_back({profile->StorageId(), profile->Get(TMsgViewerProfile::kName)});
    } else if (query == "ViewMsgHeaders"_id) {
        for (const TRFCHeader* header : services_.config.HeaderFields())
            items.push_back(
                {KeywordHash(header->Get(TRFCHeader::kName)), ReplaceAll(header->GetCaption(), ":", "")});
    } else {
        for (const Ref<TAttach>& part : frame_.Attachments()) {
            if (items.size() == kMaxMenuAttachments) break;
            items.push_back({.value = std::ssize(items),
                             .caption = SavedNameOf(*WithReadableName(*part)) + "  " + part->GetSizeText()});
        }
    }
    return items;
}

void ViewerCommands::Publish() {
    const Runner::Quiet quiet(runner_), listQuiet(listRunner_);
    const Settings& settings = services_.settings;
    const auto [isPlain, isOptional] = frame_.GetPlainView();
    for (TPropertyCollection* collection : {&commands_, &listCommands_}) {
        collection->SetBool("ViewUsePlainView"_id, isPlain);
        collection->SetEnabled({"ViewUsePlainView"_id}, isOptional);
    }
    commands_.SetBool("ShowSmileys"_id, settings.Get<"Show smiley">());
    commands_.SetEnabled({"ShowSmileys"_id}, !isPlain || CanZoom(0));
    commands_.SetBool("DisplaySenderImage"_id, settings.Get<"Show header photo">());
    commands_.SetBool("PreferPhotoFromAddrBook"_id, settings.Get<"Prefer AB Photo">());
    commands_.SetBool("FitHeadersToImage"_id, settings.Get<"Fit header to photo">());
    commands_.SetInt("ViewerProfile"_id, frame_.CurrentProfile());

    const Ref<TAttach> part = frame_.ActivePart();
    const std::uint32_t charset = part && part->charset ? part->charset->Key() : 0;
    commands_.SetInt("SetMessageCharset"_id, charset);
    listCommands_.SetInt("ViewCharset"_id, charset);
    PublishLayout();
    PublishAttachments();
    PublishPictures();
    PublishSelection();
}

void ViewerCommands::PublishSelection() {
    runner_.UpdateEnabled();
    listRunner_.UpdateEnabled();
    const auto* codes = services_.interfaces.Find<QrCodes>();
    const std::string selected = HasSelection(0) ? frame_.ActiveViewer()->GetSelectedText() : "";
    for (const NameId id : QrCodes::kCommands)
        commands_.SetEnabled({id}, codes && codes->Accepts(id, selected));
}

void ViewerCommands::PublishLayout() {
    const PlaceSettings& layout = frame_.Layout();
    commands_.SetBool("ShowHeaders"_id, layout.showsHeaders);
    listCommands_.SetBool("ViewMessageHeader"_id, layout.showsHeaders);
    commands_.SetBool("ShowRFC822Info"_id, layout.showsHeaderBlock);
    listCommands_.SetBool("ViewKludges"_id, layout.showsHeaderBlock);
    commands_.SetBool("ShowCurrentPartSize"_id, layout.showsSize);
    commands_.SetInt("AttachViewMode"_id, kViewModes[static_cast<int>(layout.attachViewMode)]);
    commands_.SetInt("AttachPaneViewMode"_id, layout.hasSmallIcons);
    commands_.SetInt("AttachPaneViewPlace"_id, kPlacements[static_cast<int>(layout.panePlacement)]);
    std::vector<PropertyValue> headers;
    for (const std::string_view name : Split(layout.headerNames, ':')) headers.push_back(KeywordHash(name));
    commands_.FindProperty("HeaderItems"_id)->SetSelection(std::move(headers));
}

void ViewerCommands::PublishAttachments() {
    const bool hasAny = !frame_.Attachments().empty();
    commands_.SetVisible({"CurAttachAction"_id, "SaveAllAttachments"_id, "SaveAllAttachmentsTo"_id}, hasAny);
    commands_.SetEnabled({"SaveAllAttachments"_id, "SaveAllAttachmentsTo"_id}, hasAny);
    for (const auto& [value, onObject, action] : kActions) {
        const bool isDefault = action == frame_.Layout().defaultAction;
        if (isDefault) commands_.SetInt("DefaultAttachAction"_id, value);
        if (value) commands_.SetVisible({onObject}, !isDefault);
    }
    commands_.SetVisible({"DelCurAttachAction"_id, "AttachedObjectsDelete"_id},
                         !frame_.DeletableOf(frame_.Attachments()).empty());
}

void ViewerCommands::PublishPictures() {
    const Runner::Quiet quiet(runner_);
    if (auto* picture = dynamic_cast<TMsgGraphicViewer*>(frame_.ActiveViewer()))
        picture->SetNaturalSize(commands_.GetInt("PictureViewerFitImage"_id) == "full"_id);
    TDLManager* downloads = frame_.Environment().pictures.DownloadsIfStarted();
    commands_.SetEnabled({"DownloadImagesForCurrentMsg"_id}, !frame_.BlockedPictures().empty());
    commands_.SetEnabled({"DownloadAllImages"_id, "ClearImageList"_id},
                         downloads && !downloads->Blocked().empty());
    if (downloads) commands_.SetInt("DownloadRule"_id, static_cast<int>(downloads->Rules().mode) + 1);
}

void ViewerCommands::RememberLink() {
    TMsgPartViewer* viewer = frame_.ActiveViewer();
    link_ = viewer ? viewer->GetLinkUnderPointer() : "";
    if (link_.empty() && HasSelection(0)) {
        const std::string selected = viewer->GetSelectedText().substr(0, kMaxLinkText);
        if (const auto links = FindLinks(std::string_view(selected)); !links.empty())
            link_ = selected.substr(links[0].begin, links[0].end - links[0].begin);
    }
    commands_.SetVisible({"MessageURLCopy"_id}, !link_.empty());
    commands_.SetVisible({"MessageURLOpen"_id}, !link_.empty() && !IsMailLink(link_));
    commands_.SetVisible({"MessageTextAddressAction"_id}, IsMailLink(link_));
    commands_.RefreshDynamic("ViewerProfile"_id);
    commands_.RefreshDynamic("ViewMsgHeaders"_id);
}

void ViewerCommands::PrepareHeaderPopup() {
    const TXTHeaderViewerItems& grid = frame_.Header().Grid();
    const QString link = grid.LinkUnderCursor();
    const TXHeaderField* row = grid.FocusedField();
    headerLink_ = row && row->isAddrList && link == row->text
                      ? AddressesIn(*row, AddressAtCursor(*grid.Editor()), frame_)
                      : link.toStdString();
    const bool isAddress = !headerLink_.empty() && (row->isAddrList || IsMailLink(headerLink_));
    commands_.SetEnabled({"HeaderTextCopy"_id}, grid.Editor() && !grid.Editor()->SelectedText().isEmpty());
    commands_.SetVisible({"HeaderURLOpen"_id}, !headerLink_.empty() && !isAddress);
    commands_.SetVisible({"HeaderAddressAction"_id}, isAddress);
    commands_.RefreshDynamic("ViewMsgHeaders"_id);
}

bool ViewerCommands::HasSelection(NameId) const {
    return frame_.ActiveViewer() && frame_.ActiveViewer()->HasSelection();
}

bool ViewerCommands::CanFind(NameId) const {
    return frame_.ActiveViewer() && frame_.ActiveViewer()->CanFind();
}

bool ViewerCommands::CanZoom(NameId) const {
    return frame_.ActiveViewer() && frame_.ActiveViewer()->CanZoom();
}

// ---- Layout and switches

void ViewerCommands::ChangeLayout(TProperty& property) {
    PlaceSettings layout = frame_.Layout();
    switch (property.Id()) {
        case "ShowHeaders"_id:
        case "ViewMessageHeader"_id:
            layout.showsHeaders = property.GetBool();
            break;
        case "ShowRFC822Info"_id:
        case "ViewKludges"_id:
            layout.showsHeaderBlock = property.GetBool();
            break;
        case "ShowCurrentPartSize"_id:
            layout.showsSize = property.GetBool();
            break;
        case "AttachViewMode"_id:
            layout.attachViewMode = EnumOf<AttachViewMode>(kViewModes, property);
            break;
        case "AttachPaneViewMode"_id:
            layout.hasSmallIcons = property.GetInt() != 0;
            break;
        case "AttachPaneViewPlace"_id:
            layout.panePlacement = EnumOf<PanePlacement>(kPlacements, property);
            layout.paneSize = PlaceSettings::kUnchangedPaneSize;
            break;
        case "DefaultAttachAction"_id:
            layout.defaultAction = ActionOf(property);
            break;
    }
    frame_.SetLayout(layout);
}

void ViewerCommands::ChooseHeaderItems(TProperty& items) {
    PlaceSettings layout = frame_.Layout();
    std::vector<std::string> names;
    for (const TRFCHeader* header : services_.config.HeaderFields())
        if (const std::string name = header->Get(TRFCHeader::kName); items.IsSelected(KeywordHash(name)))
            names.push_back(ToUpperAscii(name));
    for (const std::string_view name : Split(layout.headerNames, ':'))
        if (!services_.config.FindHeaderItem(name)) names.emplace_back(name);
    layout.headerNames = Join(names, ":");
    frame_.SetLayout(layout);
}

void ViewerCommands::SetSwitch(TProperty& property) {
    Settings& settings = services_.settings;
    const bool isOn = property.GetBool();
    switch (property.Id()) {
        case "ViewUsePlainView"_id:
            return settings.Set<"Message Preview Type">(isOn ? 0 : 1);
        case "ShowSmileys"_id:
            return settings.Set<"Show smiley">(isOn);
        case "DisplaySenderImage"_id:
            settings.Set<"Show header photo">(isOn);
            break;
        case "PreferPhotoFromAddrBook"_id:
            settings.Set<"Prefer AB Photo">(isOn);
            break;
        case "FitHeadersToImage"_id:
            settings.Set<"Fit header to photo">(isOn);
            break;
    }
    for (TMsgViewFrame* frame : frame_.Environment().frames) frame->Header().ShowMessage();
}

// ---- Attachments

void ViewerCommands::OnSelectedAttachments(TProperty& command) {
    const bool deletes = command.Id() == "DelCurAttachAction"_id;
    frame_.RunAttachAction(deletes ? AttachAction::Delete : ActionOf(command), frame_.SelectedAttachments());
}

void ViewerCommands::OnAllAttachments(TProperty& command) {
    const bool toFolder = command.Id() == "SaveAllAttachmentsTo"_id;
    frame_.RunAttachAction(toFolder ? AttachAction::SaveTo : AttachAction::Save, frame_.Attachments());
}

void ViewerCommands::OnAttachedObject(TProperty& command) {
    const auto index = static_cast<std::size_t>(command.GetInt());
    if (index >= frame_.Attachments().size()) return;
    const ActionName* named = std::ranges::find(kActions, command.Id(), &ActionName::onObject);
    frame_.RunAttachAction(named == std::end(kActions) ? frame_.Layout().defaultAction : named->action,
                           {frame_.Attachments()[index]});
}

// ---- How the text is shown

void ViewerCommands::ChooseCharset(TProperty& charset) {
    const auto key = static_cast<std::uint32_t>(charset.GetInt());
    frame_.ApplyCharset(key ? FindCharsetByKey(key) : nullptr, true);
}

void ViewerCommands::CharsetAction(TProperty& command) {
    const Ref<TAttach> part = frame_.ActivePart();
    if (!part) return;
    if (command.GetInt() == "autodetect"_id) return DetectCharset();
    if (TMailFolder* folder = services_.store.FindFolderByNumber(frame_.Folder()); folder && part->charset) {
        folder->Set(FolderProperty::Charset, part->charset->Name());
        if (const Status saved = folder->Save(); !saved) ShowError(&frame_, saved.error());
    }
}

void ViewerCommands::MoreCharsets(TProperty&) { BrowseCharsets(frame_); }

bool ViewerCommands::MayEditPreferences(NameId command) const {
    return MayOpenPreferences(services_.interfaces) && (command != "ViewerPrefs"_id || CanFind(command));
}

void ViewerCommands::EditPreferences(TProperty& command) {
    OpenPreferences(services_.interfaces, PreferencePageOf(command.Id()), &frame_);
}

void ViewerCommands::DetectCharset() {
    const Ref<TAttach> part = frame_.ActivePart();
    const auto detect = [body = BodyWithin(part->body, 0, kCharsetSample), isHtml = part->IsHtml()] {
        const auto input = body->Open();
        return input ? viewer::DetectCharset(ReadAll(**input).ValueOr({}), isHtml) : nullptr;
    };
    RunInBackground(services_.executor, this, detect, [this, part](const Result<const Charset*>& charset) {
        if (charset && *charset && part == frame_.ActivePart()) frame_.ApplyCharset(*charset, true);
    });
}

void ViewerCommands::Zoom(TProperty& command) {
    if (frame_.ActiveViewer()) frame_.ActiveViewer()->Zoom(command.Id() == "ViewSizeHi"_id);
}

void ViewerCommands::ShowSource(TProperty&) {
    frame_.WithContent([this](const TMsgContent& shown) {
        const Ref<const TMsgContent> content(&shown);
        const Prompt question{.text = FormatText(Text::TheMessageFromWithSubjectContains,
                                                 OnOneLine(content->GetHeaderText("From")),
                                                 OnOneLine(content->GetHeaderText("Subject"))),
                              .buttons = Buttons::YesNo,
                              .icon = PromptIcon::Question,
                              .preset = Answer::Yes};
        if (!content->folder || content->record.Complete() ||
            ShowConfirmation(&frame_, question) != Answer::Yes)
            return ShowFrom(&frame_, *new TMsgSrcView(services_, *content, frame_.Origin()));
        const auto load = [folder = content->folder, number = content->record.number] {
            return TMsgContentLoader().LoadFromFolder(*folder, number); // This fetches the whole message.
        };
        RunInBackground(services_.executor, this, load, [this](const Result<Ref<TMsgContent>>& whole) {
            if (!whole) return ShowError(&frame_, whole.error());
            if (!(*whole)->record.Complete())
                return ShowError(&frame_, Error(GetLng(NamedText::SourceNotDownloaded)));
            ShowFrom(&frame_, *new TMsgSrcView(services_, **whole));
        });
    });
}

// ---- Text, links and addresses

void ViewerCommands::CopyLink(TProperty&) {
    QApplication::clipboard()->setText(QString::fromStdString(link_));
}

void ViewerCommands::OpenLink(TProperty& command) {
    const std::string link = command.Id() == "HeaderURLOpen"_id ? headerLink_ : link_;
    mailer::OpenLink(services_, link, &frame_, frame_.Origin());
}

void ViewerCommands::AddressAction(TProperty& command) {
    const std::string addresses = AddressesOf(command.Id() == "HeaderAddressAction"_id ? headerLink_ : link_);
    if (addresses.empty() || !frame_.Content()) return;
    auto* editors = services_.interfaces.Find<MessageEditors>();
    if (editors && command.GetInt() == "newmessage"_id)
        editors->Compose({.folder = frame_.Origin().folder,
                          .message = frame_.Origin().number,
                          .fields = {{"To", addresses}}});
    if (editors && command.GetInt() == "reply"_id)
        frame_.WithStoredMessage(
            [editors, addresses](MessageId message) { editors->ReplyTo(message, addresses); });
    if (auto* contacts = services_.interfaces.Find<ContactWindows>();
        contacts && command.GetInt() == "addtoaddrbook"_id)
        contacts->AddAddresses(&frame_, frame_.Account(), addresses);
    if (auto* history = services_.interfaces.Find<AddressHistoryWindows>();
        history && command.GetInt() == "viewhistory"_id)
        history->AddToHistory(&frame_, addresses);
}

void ViewerCommands::CopyHeaderText(TProperty&) {
    if (TXTRichTextEditor* editor = frame_.Header().Grid().Editor()) editor->copy();
}

void ViewerCommands::TextAction(TProperty& command) {
    TMsgPartViewer* viewer = frame_.ActiveViewer();
    if (command.GetInt() == "selectall"_id) {
        if (viewer) viewer->SelectAll();
    } else if (!viewer || !viewer->Scroll(MessageView::Scroll::PageDown)) {
        listCommands_.FindProperty("SmartSpace"_id)->Fire();
    }
}

void ViewerCommands::SelectedTextAction(TProperty& command) {
    if (!HasSelection(0)) return;
    if (command.Id() == "CopyTo"_id || command.GetInt() == "copyto"_id) return WriteSelectionToFile();
    frame_.ActiveViewer()->CopyToClipboard();
}

void ViewerCommands::ShowQrCode(TProperty& command) {
    if (auto* codes = services_.interfaces.Find<QrCodes>(); codes && HasSelection(0))
        codes->Show(command.Id(), frame_.ActiveViewer()->GetSelectedText());
}

void ViewerCommands::WriteSelectionToFile() {
    const Ref<TAttach> text =
        MakeRef<TAttach>(BodyOfBytes(frame_.ActiveViewer()->GetSelectedText()), Origin::Received);
    TSaveDialog dialog;
    dialog.title = Lng(NamedText::ViewerWriteBlock);
    dialog.filter = Lng(Text::TextFilesTxtTxtAll);
    dialog.initialDir = QString::fromStdString(services_.settings.Get<"Last save-text path">());
    if (!dialog.Execute(&frame_)) return;
    services_.settings.Set<"Last save-text path">(QFileInfo(dialog.fileName).absolutePath().toStdString());
    const std::string file = dialog.fileName.toStdString();
    if (const Status saved = SaveAttachmentAs(*text, file); !saved)
        ShowError(&frame_,
                  {saved.error().kind, FormatText(Text::CannotWriteTheFile, file), saved.error().text});
}

void ViewerCommands::Find(TProperty& command) {
    FindBar& bar = frame_.Finder();
    if (command.Id() == "MessageFind"_id || command.Id() == "Search"_id)
        return bar.SetWanted(!bar.IsWanted());
    bar.Step(command.Id() == "MessageFindPrev"_id ? FindStep::Previous : FindStep::Next);
}

// ---- Pictures

void ViewerCommands::PictureAction(TProperty& command) {
    auto* picture = dynamic_cast<TMsgGraphicViewer*>(frame_.ActiveViewer());
    if (!picture) return;
    if (command.GetInt() == "copy"_id) return picture->CopyToClipboard();
    frame_.RunAttachAction(AttachAction::Save, {frame_.ActivePart()});
}

void ViewerCommands::DownloadCommand(TProperty& command) {
    RemotePictures& pictures = frame_.Environment().pictures;
    switch (command.Id()) {
        case "DownloadImagesForCurrentMsg"_id:
            return pictures.Downloads().AllowAndDownload(frame_.BlockedPictures());
        case "DownloadAllImages"_id:
            return pictures.Downloads().AllowAll();
        case "ClearImageList"_id:
            return pictures.Downloads().ClearBlocked();
        case "DownloadRule"_id:
            pictures.Downloads().Rules().mode = static_cast<TImgRulesMngr::Mode>(command.GetInt() - 1);
            return pictures.StoreRules(&frame_);
    }
}

void ViewerCommands::ShowDownloadManager(TProperty&) {
    Tfm_DwnldUrlMngr(frame_.Environment().pictures, frame_.window()).exec();
}

}
