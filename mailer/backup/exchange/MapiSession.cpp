/*
 * Logs on to a mail server through MAPI, opens the default message store and turns failed calls
 * into log and trace lines. Open initialises the library, makes sure of a profile if the account
 * names none, logs on, opens the store and looks for the Inbox; the destructor undoes this in
 * reverse order. Check passes a failed result through Describe to Report, and Describe also notes
 * whether the network was the cause. The ids of the special folders are gathered in special_,
 * first from the store and then from the Inbox.
 */
#include "backup/exchange/MapiSession.h"

#include <algorithm>

#include "backup/exchange/TextNames.h"
#include "core/Ascii.h"
#include "core/StoredFiles.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/rfc822/HeaderDate.h"

namespace mailer::exchange {

using namespace mapi;

namespace {

constexpr std::pair<std::string_view, std::int64_t> kSupportBits[] = {{"ANSI_OK", 0x20000},
                                                                      {"ATTACH_OK", 0x20},
                                                                      {"CATEGORIZE_OK", 0x400},
                                                                      {"CREATE_OK", 0x10},
                                                                      {"ENTRYID_UNIQUE", 0x1},
                                                                      {"HTML_OK", kStoreHtmlOk},
                                                                      {"LOCALSTORE", 0x80000},
                                                                      {"MODIFY_OK", 0x8},
                                                                      {"MV_PROPS_OK", 0x200},
                                                                      {"NOTIFY_OK", 0x100},
                                                                      {"OLE_OK", 0x40},
                                                                      {"PUBLIC_FOLDERS", 0x4000},
                                                                      {"READONLY", 0x2},
                                                                      {"RESTRICTION_OK", 0x1000},
                                                                      {"RTF_OK", 0x800},
                                                                      {"SEARCH_OK", 0x4},
                                                                      {"SORT_OK", 0x2000},
                                                                      {"SUBMIT_OK", 0x80},
                                                                      {"UNCOMPRESSED_RTF", 0x8000},
                                                                      {"UNICODE_OK", 0x40000}};

// A mask of 0x5 gives "ENTRYID_UNIQUE, SEARCH_OK". Bits that the table does not have are left out,
// so a mask with no others also gives "none".
std::string SupportText(std::int64_t mask) {
    std::vector<std::string_view> names;
    for (const auto& [name, bit] : kSupportBits)
        if (mask & bit) names.push_back(name);
    return names.empty() ? "none" : Join(names, ", ");
}

// Rows without a display name are skipped. A failed call gives an empty list, which callers cannot
// tell from having no profiles.
std::vector<std::string> ProfilesOf(ProfileAdmin& admin) {
    std::vector<std::string> names;
    if (const auto table = admin.GetProfileTable())
        for (const Props& row : (*table)->QueryAllRows({Prop::DisplayName}).ValueOr({}))
            if (row.Has(Prop::DisplayName)) names.push_back(row.Text(Prop::DisplayName));
    return names;
}

}

std::vector<std::string> GetMapiProfileNames(TMapiInterface& provider) {
    std::vector<std::string> names;
    if (!provider.Initialize()) return names;
    // The admin object lives only within this statement, so it is released before the library is
    // uninitialised.
    if (const auto admin = provider.AdminProfiles()) names = ProfilesOf(**admin);
    provider.Uninitialize();
    return names;
}

MapiSession::MapiSession(TMapiInterface& provider, const TUser& account, TMailConnectionCentreTask& job,
                         Logger log)
    : provider_(provider),
      job_(job),
      log_(std::move(log)),
      server_(account.Get(AccountProperty::MailServer)),
      user_(account.GetUserName()),
      profile_(account.Get(AccountProperty::ExchangeProfile)) {
    // If the file cannot be created, traceFile_ stays null and Trace does nothing; the session
    // works without it.
    if (account.Get(AccountProperty::ExchangeLog))
        traceFile_ = PlainFiles()
                         .Open(account.GetHomeDir() / "account_exchange.log", platform::OpenMode::Create)
                         .ValueOr(nullptr);
    Trace("---");
    Trace(FormatRFCDate({account.Context().clock.NowSeconds()}));
    Trace("Initializing MAPI library");
}

MapiSession::~MapiSession() {
    Trace("Finalizing MAPI Library");
    // The order matters from here on: the store is released before the logoff, the session after
    // it, and the library is uninitialised last. Each step is taken only if Open got that far, so
    // this also cleans up after a failed Open.
    if (store_) SetStatusText(GetLng(Text::LoggingOffFromServer));
    store_.reset();
    if (session_) Check(session_->Logoff(), "Session.Logoff");
    session_.reset();
    if (isInitialized_) provider_.Uninitialize();
    Trace("Done!");
}

std::string MapiSession::Describe(const std::string& step, const Error& error) {
    // The provider is named only in the first error of a session; hasNamedProvider_ is set by the
    // same expression.
    const std::string name = std::exchange(hasNamedProvider_, true) ? "" : ' ' + provider_.GetName();
    const HResult code = CodeOf(error);
    // Once set here, the flag survives later errors of other kinds, so IsServerAway still tells of
    // an earlier network failure.
    isServerAway_ |= code == kNetworkError;
    return step + name + " HResult=" + MakeError(code).detail + " (" + error.text + ')';
}

void MapiSession::Report(const std::string& text) {
    log_(LogLevel::Error, text);
    Trace(text);
}

void MapiSession::Trace(const std::string& line) {
    if (!traceFile_) return;
    std::string bytes;
    // Each UTF-16 unit is written with its low byte first, so "A" (0x0041) becomes the bytes 41
    // 00.
    for (const char16_t unit : Utf16Of(line + "\r\n"))
        bytes += {static_cast<char>(unit), static_cast<char>(unit >> 8)};
    // The line is appended at the current end of the file. If that fails, the file is given up and
    // tracing ends, without an error report that would itself be traced.
    const Result<std::uint64_t> end = traceFile_->Size();
    if (!end || !traceFile_->WriteAt(*end, bytes)) traceFile_.reset();
}

void MapiSession::SetStatusText(const std::string& text) const {
    job_.SetStatus([&](auto& status) { status.text = text; });
}

bool MapiSession::Open() {
    SetStatusText(GetLng(NamedText::ExInitialising));
    isInitialized_ = Check(provider_.Initialize(), "MAPI.MapiInitialize");
    // User "anna" on server "mail" gets the profile "Exchange-anna@mail". The name has to stay the
    // same between runs, because EnsureProfile finds an existing profile by it. A profile that the
    // account names is used as it is and is not created here.
    const std::string profile = profile_.empty() ? "Exchange-" + user_ + '@' + server_ : profile_;
    if (!isInitialized_ || (profile_.empty() && !EnsureProfile(profile))) return false;

    SetStatusText(GetLng(NamedText::ExLoggingOn));
    job_.SetState(JobState::Connected);
    const auto logon = provider_.Logon(profile);
    // This assigns instead of adding to the flag, so a successful logon clears a network error
    // noted before it.
    isServerAway_ = !logon && CodeOf(logon.error()) == kNetworkError;
    if (!logon) return Report(GetLng(NamedText::ExLogonFailed)), false;
    // The session is kept before the store is opened, so that the destructor logs off even if
    // OpenStore fails.
    session_ = *logon;
    if (!OpenStore()) {
        Report(profile_.empty() ? FormatText(NamedText::ExStoreRefused, server_, user_)
                                : FormatText(NamedText::ExProfileRefused, profile_));
        return false;
    }
    Log(profile_.empty() ? FormatText(NamedText::ExConnected, server_, user_)
                         : FormatText(NamedText::ExConnectedByProfile, profile_));
    job_.SetState(JobState::Transferring);
    // The result of this step does not count: without an Inbox, the session is still usable and
    // Special lacks the ids that come from it.
    FindInbox();
    return true;
}

bool MapiSession::EnsureProfile(const std::string& name) {
    const auto admin = provider_.AdminProfiles();
    if (!Check(admin, "Mapi.MAPIAdminProfiles")) return false;
    // An existing profile is taken as it is, without configuring it again. The names must match
    // exactly, including their case.
    if (std::ranges::count(ProfilesOf(**admin), name) > 0) return true;

    SetStatusText(GetLng(NamedText::ExCreatingProfile));
    // This prefix goes before the step names in the error reports, so that each tells which
    // profile could not be made.
    const std::string prefix = FormatText(NamedText::ExProfileFailed, name) + ", ";
    if (!Check((*admin)->CreateProfile(name), prefix + "ProfAdmin.CreateProfile")) return false;
    if (ConfigureProfile(**admin, name, prefix)) return true;
    (void)(*admin)->DeleteProfile(name); // The next attempt must not find a half-made one.
    return false;
}

bool MapiSession::ConfigureProfile(ProfileAdmin& admin, const std::string& name, const std::string& prefix) {
    // A message service is added first and configured afterwards. In between, the service table
    // has to be read, because ConfigureMsgService needs the uid that the new service was given.
    const auto services = admin.AdminServices(name);
    if (!Check(services, prefix + "ProfAdmin.AdminServices") ||
        !Check((*services)->CreateMsgService("MSEMS"), prefix + "ServiceAdmin.CreateMsgService"))
        return false;
    const auto table = (*services)->GetMsgServiceTable();
    if (!Check(table, prefix + "ServiceAdmin.GetMsgServiceTable")) return false;
    Result<Rows> rows = (*table)->QueryAllRows({Prop::ServiceUid});
    // Rows without a uid are dropped, and an empty rest is turned into an error. Otherwise the
    // front row used below might be missing or have no uid.
    if (rows) std::erase_if(*rows, [](const Props& row) { return !row.Has(Prop::ServiceUid); });
    if (rows && rows->empty()) rows = MakeError(kNotFound);
    if (!Check(rows, prefix + "Mapi.HrQueryAllRows")) return false;

    const Status configured = (*services)->ConfigureMsgService(
        rows->front().Text(Prop::ServiceUid),
        {{{Prop::ProfileUnresolvedName, user_}, {Prop::ProfileUnresolvedServer, server_}}});
    if (configured) return true;
    // This failure does not go through Check, so the network flag has to be set by hand. It also
    // chooses between the two messages.
    isServerAway_ = CodeOf(configured.error()) == kNetworkError;
    Report(isServerAway_ ? FormatText(NamedText::ExNetworkError, server_)
                         : FormatText(NamedText::ExServiceRefused, server_, user_));
    return false;
}

bool MapiSession::OpenStore() {
    SetStatusText(GetLng(NamedText::ExOpeningStore));
    const auto table = session_->GetMsgStoresTable();
    if (!Check(table, "Cannot open the messages stores table")) return false;
    const Result<Rows> rows = (*table)->QueryAllRows({Prop::DefaultStore, Prop::EntryId});
    if (!Check(rows, "Cannot HrQueryAllRows for MsgStoresTable")) return false;
    // A row without the DefaultStore property is expected to read as 0 and is passed over. If no
    // row is marked, there is no store to open and Open reports the refusal.
    const auto row =
        std::ranges::find_if(*rows, [](const Props& each) { return each.Number(Prop::DefaultStore) != 0; });
    if (row == rows->end()) return false;
    const auto store = session_->OpenMsgStore(row->Text(Prop::EntryId));
    if (!Check(store, "Session.OpenMsgStore")) return false;
    store_ = *store;

    const Result<Props> special =
        store_->GetProps({Prop::StoreSupportMask, Prop::IpmOutboxEntryId, Prop::IpmSentMailEntryId,
                          Prop::IpmSubtreeEntryId, Prop::IpmWastebasketEntryId, Prop::SentMailEntryId});
    if (!special) return false;
    special_ = *special;
    // An id that the store gave for IpmSentMailEntryId stays, since emplace does not overwrite.
    // The other property serves only as a substitute when it is absent.
    special_.values.emplace(Prop::IpmSentMailEntryId, Binary{special_.Text(Prop::SentMailEntryId)});
    Trace("Store support mask: " + SupportText(special_.Number(Prop::StoreSupportMask)) + '.');
    return true;
}

void MapiSession::FindInbox() {
    const Result<EntryId> id = store_->GetReceiveFolder();
    if (!Check(id, "GetReceiveFolder") || id->empty()) return;
    // Prop::EntryId was not among the properties read in OpenStore, so this slot is free to hold
    // the id of the Inbox.
    special_.Set(Prop::EntryId, Binary{*id});
    const std::shared_ptr<Folder> inbox = OpenFolder(*id, "Cannot open the Inbox folder");
    if (!inbox) return;
    Result<Props> others =
        inbox->GetProps({Prop::IpmAppointmentEntryId, Prop::IpmContactEntryId, Prop::IpmJournalEntryId,
                         Prop::IpmNoteEntryId, Prop::IpmTaskEntryId});
    // The merge adds only ids that special_ does not have yet, so the values read from the store
    // take precedence.
    if (Check(others, "Cannot get the properties of the Inbox folder")) special_.values.merge(others->values);
}

std::shared_ptr<Folder> MapiSession::OpenFolder(const EntryId& id, const std::string& step) {
    const auto folder = store_->OpenFolder(id);
    return Check(folder, step) ? *folder : nullptr;
}

// Two empty ids are not the same entry either. Identical bytes settle the matter without asking
// the store; different bytes do not, because the store may know one object under several ids. A
// failed comparison is reported and counts as different.
bool MapiSession::IsSameEntry(const EntryId& a, const EntryId& b) {
    if (a.empty() || b.empty()) return false;
    const Result<bool> same = a == b ? true : store_->CompareEntryIds(a, b);
    return Check(same, "CompareEntryIDs") && *same;
}

}
