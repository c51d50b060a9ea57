#include "app/switches/SwitchesFeature.h"

#include <QMimeDatabase>

#include "app/commandline/CommandLineQueue.h"
#include "app/switches/Switches.h"
#include "app/switches/TextNames.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "message/text/MailLinkFiles.h"
#include "store/folders/MailStore.h"
#include "ui/dialogs/Confirm.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/FolderWindows.h"
#include "ui/shell/MailLink.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;

// Characters that could disguise a path are replaced.
std::string PathToShow(const fs::path& path) {
    std::u32string text = QString::fromStdString(path).toStdU32String();
    for (char32_t& c : text)
        if (!QChar::isPrint(c)) c = QChar::ReplacementCharacter;
    return WholeOnOneLine(QString::fromStdU32String(text).toStdString());
}

// A mail link from another program may name files to attach. Links on web pages arrive in the same way, so
// the user decides.
void Compose(Services& services, CommandLine& line, const TURLMailTo& link,
             const std::vector<std::string>& files) {
    ComposeRequest request = RequestOfLink(link, {});
    request.isForProgram = true;
    std::vector<std::string> shown;
    for (const std::string& file : files) {
        std::error_code ignored;
        const fs::path named = line.ResolvePath(file), target = fs::canonical(named, ignored);
        request.files.push_back(target.empty() ? named : target);
        shown.push_back(PathToShow(request.files.back()));
    }
    if (!files.empty() && !AskToConfirm(&services.window.Widget(), GetLng(NamedText::SwitchAttachFiles),
                                        Buttons::YesNo, Answer::No, Join(shown, "\n")))
        request.files.clear();
    // The switches that follow don't wait until the user has chosen the account.
    services.mainQueue.Post([&services, request] {
        if (auto* editors = services.interfaces.Find<MessageEditors>()) editors->Compose(request);
    });
}

Status OpenAddress(Services& services, CommandLine& line, std::string_view text) {
    const LinkTarget target = ClassifyLink(Unquote(text));
    const std::unique_ptr<TURLContainer> link =
        target.kind == LinkTarget::Kind::Mail ? ParseURL(target.url) : nullptr;
    if (const auto* mail = dynamic_cast<const TURLMailTo*>(link.get()))
        return Compose(services, line, *mail, FilesOfMailLink(target.url)), Status();
    const TMailFolder* shown = services.selection.Folder();
    OpenLink(services, Unquote(text), &services.window.Widget(), {shown ? shown->Number() : 0});
    return {};
}

bool IsMessageFile(const fs::path& path) {
    return MatchFileMasks(path.filename().string(), "*.eml,*.msg") ||
           QMimeDatabase()
               .mimeTypeForFile(QString::fromStdString(path))
               .inherits(QStringLiteral("message/rfc822"));
}

Status OpenPathOrLink(Services& services, CommandLine& line, std::string_view text) {
    text = Unquote(Trim(text));
    if (text.empty()) return services.window.Activate(), Status();
    const fs::path path = line.ResolvePath(text);
    std::error_code ignored;
    if (!fs::exists(path, ignored)) {
        if (text.find(':') != text.npos && !StartsWithNoCase(text, "file:") && !text.starts_with('/'))
            return OpenAddress(services, line, text);
        return Error(ErrorKind::NotFound, FormatText(NamedText::SwitchNoSuchFile, path.string()));
    }
    auto* navigator = services.interfaces.Find<MessageNavigator>();
    auto* contacts = services.interfaces.Find<ContactWindows>();
    if (navigator && (fs::is_directory(path, ignored) || IsMessageFile(path)))
        navigator->OpenMessageFile(path);
    else if (contacts && EqualNoCase(path.extension().string(), ".vcf"))
        contacts->EditVCardFile(&services.window.Widget(), path, {}, {});
    else
        return OpenAddress(services, line, path.string());
    return {};
}

Status FocusFolder(Services& services, CommandLine&, const SwitchItems& items) {
    const Result<TMailFolder*> folder = RequireFolder(services.store, items);
    if (!folder) return folder.error();
    services.selection.SelectFolder(*folder);
    return {};
}

Status RefilterFolder(Services& services, CommandLine&, const SwitchItems& items) {
    TMailFolder* inbox = nullptr;
    if (!items.Has({"FOLDER", "F", "USER", "U"}))
        for (const Ref<TUser>& account : services.store.Accounts().All())
            if (!inbox && account->IsAccessible()) inbox = services.store.Folders(*account).Inbox();
    const Result<TMailFolder*> folder = inbox ? inbox : RequireFolder(services.store, items);
    if (!folder) return folder.error();

    FolderWindows::RuleSets sets{.incoming = items.Has({"INCOMING", "IN"}),
                                 .outgoing = items.Has({"OUTGOING", "OUT"}),
                                 .read = items.Has({"READ", "RD"}),
                                 .replied = items.Has({"REPLIED", "RP"}),
                                 .manualOnly = items.Has({"MANUAL", "MANUALONLY"})};
    const auto hasAny = [&sets] { return sets.incoming || sets.outgoing || sets.read || sets.replied; };
    if (!hasAny()) {
        const StandardFolder kind = (*folder)->GetStandardFolder();
        sets.incoming = kind == StandardFolder::Inbox || kind == StandardFolder::Junk;
        sets.outgoing = kind == StandardFolder::Sent;
        sets.read = sets.replied = !sets.outgoing;
    }
    sets.incoming &= !items.Has({"NOINCOMING", "NOIN"});
    sets.outgoing &= !items.Has({"NOOUTGOING", "NOOUT"});
    sets.read &= !items.Has({"NOREAD", "NORD"});
    sets.replied &= !items.Has({"NOREPLIED", "NORP"});
    if (hasAny())
        services.interfaces.Get<FolderWindows>().Refilter(&services.window.Widget(), {*folder}, sets);
    return {};
}

// For switches that old scripts may pass, and that mean nothing on this system.
Status Ignore(Services&, CommandLine&, std::string_view) { return {}; }

template <Status (*run)(Services&, CommandLine&, const SwitchItems&)>
Status WithItems(Services& services, CommandLine& line, std::string_view text) {
    if (text.starts_with(':')) text.remove_prefix(1);
    return run(services, line, SwitchItems(text, line));
}

struct Switch {
    std::string_view name;
    Status (*run)(Services&, CommandLine&, std::string_view text);
    std::optional<std::size_t> textStart = {}; // By default the text starts after the name.
};

constexpr Switch kSwitches[] = {
    {"/MAIL", WithItems<RunMailSwitch>},
    {"/IMPORT", WithItems<RunImportSwitch>},
    {"/EXPORT", WithItems<RunExportSwitch>},
    {"/FOCUS", WithItems<FocusFolder>},
    {"/ADD", WithItems<RunAddSwitch>},
    {"/REFILTER", WithItems<RefilterFolder>},
    {"/CARDFILE", WithItems<RunCardFileSwitch>},
    {"/OPEN:", OpenPathOrLink},
    {"/O:", OpenPathOrLink},
    {"/URL:", OpenAddress},
    {.name = "MAILTO:", .run = OpenAddress, .textStart = 0},
    {.name = "/MsgID:", .run = OpenAddress, .textStart = 1},
    {"/SIMULATE_DEP_MODE:", Ignore},
    {"/GETPROCESSID:", Ignore},
    {"/OP:", Ignore},
};

}

bool SwitchesFeature::RunSwitch(std::string_view text) {
    CommandLine& line = services_.interfaces.Get<CommandLine>();
    for (const Switch& each : kSwitches) {
        if (!StartsWithNoCase(text, each.name)) continue;
        const Status done = each.run(services_, line, text.substr(each.textStart.value_or(each.name.size())));
        if (!done) line.Fail(done.error());
        return true;
    }
    return false;
}

}
