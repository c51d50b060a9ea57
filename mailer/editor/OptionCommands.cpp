#include "editor/OptionCommands.h"

#include <algorithm>

#include "core/Texts.h"
#include "editctl/view/PlainEd.h"
#include "editor/EditorStoring.h"
#include "editor/EditorTemplates.h"
#include "editor/MsgEditor.h"
#include "editor/TextNames.h"
#include "editor/completion/Completion.h"
#include "editor/dialogs/DelayDialog.h"
#include "message/charsets/CharsetNames.h"
#include "store/config/ConfigDB.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/Confirm.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/UserRights.h"

namespace mailer::editor {

namespace {

constexpr struct Switch {
    NameId id;
    bool DraftOptions::* member;
} kSwitches[] = {{"ApplyPGP"_id, &DraftOptions::usePgp},
                 {"ApplySMIME"_id, &DraftOptions::useSmime},
                 {"Crypt"_id, &DraftOptions::encrypt},
                 {"RcptConfirm"_id, &DraftOptions::receiptConfirm},
                 {"ReadConfirm"_id, &DraftOptions::readConfirm},
                 {"Sign"_id, &DraftOptions::sign},
                 {"Split"_id, &DraftOptions::split}};

constexpr NameId kPriorities[] = {"Low"_id, "Normal"_id, "High"_id}; // from -1
constexpr NameId kPgpMimeModes[] = {"auto"_id, "on"_id, "off"_id};   // in the order of PgpMime
constexpr NameId kQueries[] = {"EditorAccounts"_id,   "EditorCharsets"_id, "EditorProfiles"_id,
                               "GetMessageDelays"_id, "HeadersView"_id,    "MsgFormatItems"_id};

// Returns the character sets that the user has chosen for menus and that mail can be written in, with UTF-8
// and the one in use.
std::vector<const Charset*> OfferedCharsets(const Settings& settings, const Charset* current) {
    std::vector<const Charset*> charsets{&Utf8Charset()};
    for (const CharsetMenuItem& item : BuildCharsetMenuList(settings.Get<"XLT/Displayed">()))
        if (item.charset->IsAvailable() && item.charset->IsAsciiCompatible() &&
            item.charset != &Utf8Charset())
            charsets.push_back(item.charset);
    if (current && current->Key() != 0 && std::ranges::count(charsets, current) == 0)
        charsets.push_back(current);
    return charsets;
}

int PositionOf(std::span<const NameId> values, const TProperty& choice) {
    return static_cast<int>(std::ranges::find(values, choice.GetInt()) - values.begin());
}

}

const Command<OptionCommands> OptionCommands::kCommands[] = {
    {"ActiveAccount"_id, &OptionCommands::SetAccount},
    {"AddrFavs"_id, &OptionCommands::AddFavourite},
    {"AddressPicker"_id, &OptionCommands::PickRecipients},
    {"AdvanceAddressSearch"_id, &OptionCommands::SearchAddress},
    {"ApplyPGP"_id, &OptionCommands::SetSwitch},
    {"ApplySMIME"_id, &OptionCommands::SetSwitch},
    {"CheckComplete"_id, &OptionCommands::SetCheckComplete},
    {"Configure"_id, &OptionCommands::EditAccount},
    {"Crypt"_id, &OptionCommands::SetSwitch},
    {"EdSetDefault"_id, &OptionCommands::SetDefaultKind},
    {"EditHeaders"_id, &OptionCommands::EditPreferences},
    {"EditMsgDelays"_id, &OptionCommands::EditAccount},
    {"EditShortcuts"_id, &OptionCommands::Customize},
    {"EditViewerProfiles"_id, &OptionCommands::EditPreferences},
    {"GPMIME"_id, &OptionCommands::SetPgpMime},
    {"HeadersView"_id, &OptionCommands::ShowHeader},
    {"MessageDelay"_id, &OptionCommands::ApplyMessageDelay},
    {"MessageDelaySave"_id, &OptionCommands::ApplyMessageDelay},
    {"Messageformat"_id, &OptionCommands::SetKind},
    {"MsgDelayNone"_id, &OptionCommands::ApplyMessageDelay},
    {"MsgDelayNoneSave"_id, &OptionCommands::ApplyMessageDelay},
    {"MsgDelayUser"_id, &OptionCommands::ApplyMessageDelay},
    {"MsgDelayUserSave"_id, &OptionCommands::ApplyMessageDelay},
    {"Priority"_id, &OptionCommands::SetPriority},
    {"RcptConfirm"_id, &OptionCommands::SetSwitch},
    {"ReadConfirm"_id, &OptionCommands::SetSwitch},
    {"ShowOrigin"_id, &OptionCommands::ShowOriginal},
    {"Sign"_id, &OptionCommands::SetSwitch},
    {"Split"_id, &OptionCommands::SetSwitch},
    {"StorePos"_id, &OptionCommands::KeepPosition},
    {"ViewerProfile"_id, &OptionCommands::SetProfile},
    {"XLats"_id, &OptionCommands::SetCharset},
    {"mePrefs"_id, &OptionCommands::EditPreferences},
};

OptionCommands::OptionCommands(TMsgEditor& editor)
    : editor_(editor), runner_(*this, editor.Commands(), kCommands) {
    TPropertyCollection& commands = editor.Commands();
    const Interfaces& interfaces = editor.GetServices().interfaces;
    for (const NameId query : kQueries) commands.AddDynamicProvider(query, this);
    commands.SetVisible({"AddressPicker"_id}, interfaces.Find<AddressPicker>() != nullptr);
    commands.SetVisible({"Configure"_id, "EditMsgDelays"_id}, interfaces.Find<AccountEditor>() != nullptr);
    if (const auto* rights = interfaces.Find<UserRights>())
        commands.SetEnabled({"mePrefs"_id, "EditShortcuts"_id}, !rights->Has(Restriction::Editor));
    if (!MayOpenPreferences(interfaces))
        commands.SetEnabled({"mePrefs"_id, "EditHeaders"_id, "EditViewerProfiles"_id}, false);
    commands.SetInt("ViewerProfile"_id, 0, &runner_);
    commands.SetBool("CheckComplete"_id, editor.GetServices().settings.Get<"Editor/SpellCheckComplete">(),
                     &runner_);
    connect(&editor, &TMsgEditor::DraftChanged, this, &OptionCommands::ShowOptions);
    connect(&editor, &TMsgEditor::BodyReplaced, this, &OptionCommands::ShowKind);
    connect(&editor, &TMsgEditor::StateChanged, this, &OptionCommands::ShowHeaderState);
    connect(&editor.Header(), &TXTHeaderEditorItems::FieldFocused, this, &OptionCommands::ShowHeaderState);
}

OptionCommands::~OptionCommands() {
    for (const NameId query : kQueries) editor_.Commands().RemoveDynamicProvider(query);
}

std::vector<DynamicItem> OptionCommands::Items(NameId query) {
    Services& services = editor_.GetServices();
    std::vector<DynamicItem> items;
    const auto add = [&](PropertyValue value, std::string caption) {
        items.push_back({.value = value, .caption = std::move(caption)});
    };
    switch (query) {
        case "EditorAccounts"_id:
            for (const Ref<TUser>& account : services.store.Accounts().All())
                if (account->IsAvailable()) add(account->Number(), account->GetName());
            break;
        case "EditorCharsets"_id:
            add(0, GetLng(Text::None));
            for (const Charset* charset : OfferedCharsets(services.settings, shownCharset_))
                add(charset->Key(), charset->DisplayText());
            break;
        case "EditorProfiles"_id:
            add(0, GetLng(Text::GenericProfile));
            for (const TMsgViewerProfile* profile : services.config.All<TMsgViewerProfile>())
                add(profile->StorageId(), profile->Get(TMsgViewerProfile::kName));
            break;
        case "GetMessageDelays"_id:
            for (const auto& [caption, code] : editor_.Account().GetPostponedSendingChoices())
                add(std::ssize(items), caption.empty() ? code : caption + " (" + code + ')');
            break;
        case "HeadersView"_id:
            for (const TXHeaderField& field : editor_.Header().Fields())
                add(std::ssize(items), field.caption.chopped(field.caption.endsWith(u':')).toStdString());
            break;
        default:
            for (const EditorKind kind : AvailableEditorKinds())
                add(static_cast<int>(kind), EditorKindName(kind).toStdString());
    }
    return items;
}

void OptionCommands::ShowOptions() {
    TPropertyCollection& commands = editor_.Commands();
    const TUser& account = editor_.Account();
    const DraftOptions options = editor_.GetDraft().options;
    for (const Switch& each : kSwitches) commands.SetBool(each.id, options.*each.member, &runner_);
    // Exchange rebuilds each message, which would break its protection.
    const bool isExchange = account.GetProtocol() == MailProtocol::Exchange;
    commands.SetEnabled({"ApplyPGP"_id, "ApplySMIME"_id}, !isExchange);
    // A wish that is set must remain removable.
    const bool canProtect = (options.usePgp || options.useSmime) && !isExchange;
    commands.SetEnabled({"Sign"_id}, canProtect || options.sign);
    commands.SetEnabled({"Crypt"_id}, canProtect || options.encrypt);
    commands.SetInt("GPMIME"_id, kPgpMimeModes[static_cast<int>(options.pgpMime)], &runner_);
    commands.SetInt("Priority"_id, kPriorities[options.priority + 1], &runner_);
    commands.SetInt("ActiveAccount"_id, account.Number(), &runner_);
    commands.SetVisible({"Store2"_id}, account.Get(AccountProperty::DeferredDelivery));
    commands.SetVisible({"Store"_id}, !account.Get(AccountProperty::DeferredDelivery));
    if (std::exchange(shownAccount_, account.Number()) != account.Number())
        commands.RefreshDynamic("GetMessageDelays"_id);

    commands.SetInt("XLats"_id, options.charset ? options.charset->Key() : 0, &runner_);
    if (std::exchange(shownCharset_, options.charset) != options.charset) {
        commands.RefreshDynamic("EditorCharsets"_id);
        const TMsgViewerProfile* profile =
            options.charset ? editor_.GetServices().config.FindProfileByKeyword(options.charset->Name())
                            : nullptr;
        commands.SetInt("ViewerProfile"_id, profile ? profile->StorageId() : 0, &runner_);
        SetProfile(*commands.FindProperty("ViewerProfile"_id));
    }

    const auto delays = account.GetPostponedSendingChoices();
    const auto delay = std::ranges::find(delays, options.delay, &TUser::PostponedChoice::code);
    std::vector<PropertyValue> chosen;
    if (delay != delays.end()) chosen.push_back(delay - delays.begin());
    commands.SetBool("MsgDelayNone"_id, options.delay.empty(), &runner_);
    commands.SetBool("MsgDelayUser"_id, !options.delay.empty() && chosen.empty(), &runner_);
    commands.FindProperty("MessageDelay"_id)->SetSelection(chosen, &runner_);

    const editctl::TPlainEdW* original = editor_.OriginalPane();
    commands.SetEnabled({"ShowOrigin"_id}, original != nullptr);
    commands.SetBool("ShowOrigin"_id, original && !original->isHidden(), &runner_);
    ShowHeaderState();
}

void OptionCommands::ShowHeaderState() {
    const std::vector<TXHeaderField> fields = editor_.Header().Fields();
    std::vector<PropertyValue> visible;
    for (std::size_t i = 0; i < fields.size(); ++i)
        if (fields[i].visible) visible.push_back(static_cast<PropertyValue>(i));
    editor_.Commands().FindProperty("HeadersView"_id)->SetSelection(visible, &runner_);
    editor_.Commands().SetEnabled({"AdvanceAddressSearch"_id, "AddrFavs"_id},
                                  editor_.Header().HasAdvancedSearch());
}

void OptionCommands::ShowKind() {
    const int kind = static_cast<int>(editor_.Body().Kind());
    editor_.Commands().SetInt("Messageformat"_id, kind, &runner_);
    editor_.Commands().SetBool("EdSetDefault"_id,
                               kind == editor_.GetServices().settings.Get<"Editor/Format">(), &runner_);
}

void OptionCommands::SetSwitch(TProperty& option) {
    const auto member = std::ranges::find(kSwitches, option.Id(), &Switch::id)->member;
    const bool isOn = option.GetBool();
    const bool reveals = option.Id() == "Crypt"_id && !isOn && editor_.GetDraft().quotesSecret;
    if (reveals &&
        !AskToConfirm(&editor_, GetLng(NamedText::EdAskStopEncrypting), Buttons::YesNo, Answer::No))
        return ShowOptions();
    editor_.ChangeDraft([&](Draft& draft) {
        draft.options.*member = isOn;
        // A message is protected by one method, and the one chosen last is meant.
        if (isOn && option.Id() == "ApplyPGP"_id) draft.options.useSmime = false;
        if (isOn && option.Id() == "ApplySMIME"_id) draft.options.usePgp = false;
        if (reveals) draft.quotesSecret = false;
    });
}

void OptionCommands::SetPriority(TProperty& choice) {
    editor_.ChangeDraft(
        [&](Draft& draft) { draft.options.priority = PositionOf(kPriorities, choice) % 3 - 1; });
}

void OptionCommands::SetPgpMime(TProperty& choice) {
    editor_.ChangeDraft([&](Draft& draft) {
        draft.options.pgpMime = static_cast<PgpMime>(PositionOf(kPgpMimeModes, choice) % 3);
    });
}

void OptionCommands::SetCharset(TProperty& choice) {
    const auto key = static_cast<std::uint32_t>(choice.GetInt());
    editor_.ChangeDraft([&](Draft& draft) { draft.options.charset = key ? FindCharsetByKey(key) : nullptr; });
}

void OptionCommands::SetAccount(TProperty& choice) {
    const Ref<TUser> account =
        editor_.GetServices().store.Accounts().FindByNumber(static_cast<std::uint32_t>(choice.GetInt()));
    if (account && UnlockAccount(*account, &editor_)) editor_.SetAccount(*account);
    ShowOptions();
}

void OptionCommands::ApplyMessageDelay(TProperty& command) {
    const NameId id = command.Id();
    std::optional<std::string> delay = "";
    if (id == "MsgDelayUser"_id || id == "MsgDelayUserSave"_id) {
        delay = ShowDelayDialog(&editor_, editor_.GetServices(), editor_.GetDraft().options.delay);
    } else if (id == "MessageDelay"_id || id == "MessageDelaySave"_id) {
        const auto choices = editor_.Account().GetPostponedSendingChoices();
        const auto position = static_cast<std::size_t>(command.GetInt());
        delay = position < choices.size() ? std::optional(choices[position].code) : std::nullopt;
    }
    // Without a time, "Send later" would send the message at once.
    const bool needsTime = id == "MsgDelayUserSave"_id || id == "MessageDelaySave"_id;
    if (!delay || (needsTime && delay->empty())) return ShowOptions();
    editor_.ChangeDraft([&](Draft& draft) { draft.options.delay = *delay; });
    if (id == "MsgDelayNoneSave"_id || id == "MessageDelaySave"_id || id == "MsgDelayUserSave"_id)
        editor_.Storing().Send();
}

void OptionCommands::SetKind(TProperty& choice) {
    const auto kind = static_cast<EditorKind>(choice.GetInt());
    const bool losesFormatting =
        editor_.Body().IsHtml() && kind < EditorKind::HtmlAndPlain && !editor_.Templates().IsBodyUntouched();
    if (!losesFormatting ||
        AskToConfirm(&editor_, GetLng(NamedText::EdAskPlainText), Buttons::YesNo, Answer::No))
        editor_.ChangeEditorType(kind);
    ShowKind();
}

void OptionCommands::SetDefaultKind(TProperty&) {
    editor_.GetServices().settings.Set<"Editor/Format">(static_cast<int>(editor_.Body().Kind()));
    ShowKind();
}

void OptionCommands::SetProfile(TProperty& choice) {
    editor_.SetViewProfile(static_cast<std::uint32_t>(choice.GetInt()));
}

void OptionCommands::ShowHeader(TProperty& choice) {
    const std::vector<TXHeaderField> fields = editor_.Header().Fields();
    const PropertyValue position = choice.LastSelectionChange();
    if (position < 0 || position >= std::ssize(fields)) return;
    const QString& name = fields[static_cast<std::size_t>(position)].name;
    // Hiding the row that has the focus moves that first, which sets the menu while the row is still visible.
    const bool isShown = choice.IsSelected(position);
    editor_.Header().ShowField(name, isShown);
    ShowHeaderState();

    // Rows that only this message has brought up do not go into the setting.
    Settings& settings = editor_.GetServices().settings;
    QStringList names = VisibleFieldNames(settings);
    names.removeAll(name.toUpper());
    if (isShown) names.append(name.toUpper());
    settings.Set<"Editor/Headers">(names.join(u':').toStdString());
}

void OptionCommands::ShowOriginal(TProperty& shown) {
    editor_.GetServices().settings.Set<"Editor/Show original text">(shown.GetBool());
    editor_.ShowOriginalText(shown.GetBool());
}

void OptionCommands::SetCheckComplete(TProperty& on) {
    editor_.GetServices().settings.Set<"Editor/SpellCheckComplete">(on.GetBool());
}

void OptionCommands::PickRecipients(TProperty&) { editor_.Completion().PickRecipients(); }

void OptionCommands::AddFavourite(TProperty& choice) {
    editor_.Completion().AppendFavourite(choice.GetInt());
}

void OptionCommands::SearchAddress(TProperty& direction) {
    editor_.Header().AdvancedSearch(direction.GetInt() != 0);
}

void OptionCommands::EditPreferences(TProperty& command) {
    OpenPreferences(editor_.GetServices().interfaces, PreferencePageOf(command.Id()), &editor_);
}

void OptionCommands::EditAccount(TProperty& command) {
    using Page = AccountEditor::Page;
    auto* accounts = editor_.GetServices().interfaces.Find<AccountEditor>();
    const Page page = command.Id() == "Configure"_id ? Page::Options : Page::PostponedSending;
    if (!accounts || !accounts->EditAccountProperties(editor_.Account(), page, &editor_)) return;
    shownAccount_ = 0;
    ShowOptions();
}

void OptionCommands::Customize(TProperty&) { editor_.GetServices().controller.Customize(&editor_); }

}
