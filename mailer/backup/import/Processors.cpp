#include "backup/import/Processors.h"

#include <algorithm>
#include <map>
#include <set>

#include "backup/import/OutlookExpress.h"
#include "backup/import/PstStore.h"
#include "backup/import/SourceFiles.h"
#include "backup/import/TextNames.h"
#include "backup/import/UnixMailbox.h"
#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/rfc822/MessageFile.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;

// Directories and list files may refer to each other, so each is read only once.
class Visited {
public:
    bool Enter(const fs::path& path) {
        std::error_code failure;
        const fs::path real = fs::canonical(path, failure);
        return !failure && paths_.insert(real).second;
    }

private:
    std::set<fs::path> paths_;
};

bool IsDirectory(const fs::path& path) {
    std::error_code ignored;
    return fs::is_directory(path, ignored);
}

std::string NameOf(const fs::path& path) {
    return TextOfBytes((path / "").parent_path().filename().string());
}

void Append(ImportFolders& target, ImportFolders more) {
    std::ranges::move(more, std::back_inserter(target));
}

void AddGroup(ImportFolders& target, std::string name, ImportFolders children) {
    if (!children.empty()) target.push_back({.name = std::move(name), .children = std::move(children)});
}

TImportFolder Mailbox(std::string name, const fs::path& file, MailboxOptions options = {}) {
    return {std::move(name), [file, options](ImportSink& sink) { return ReadMailbox(file, options, sink); }};
}

bool IsMaildir(const fs::path& path) { return IsDirectory(path / "cur"); }

// Reads a directory with one file for each message. The letters at the end of a name are flags.
Status ReadMaildir(const fs::path& mailbox, ImportSink& sink) {
    constexpr std::pair<char, std::uint32_t> kFlags[] = {{'S', MessageFlag::Read},
                                                         {'R', MessageFlag::Replied},
                                                         {'F', MessageFlag::Flagged},
                                                         {'P', MessageFlag::Forwarded}};
    std::vector<fs::path> files = ListMatching(mailbox / "cur", "*.*");
    std::ranges::move(ListMatching(mailbox / "new", "*.*"), std::back_inserter(files));
    for (std::size_t i = 0; i < files.size(); ++i) {
        const auto read = [&]() -> Status {
            auto file = OpenSource(files[i]);
            if (!file) return sink.Fail(file.error().text);
            // Some versions write the separator of a text mailbox.
            if (ReadStart(files[i], 5) == "From ") return ReadMailbox(std::move(*file), {}, sink);
            NewMessage message{.raw = std::move(*file)};
            const std::string name = files[i].filename().string();
            const std::string_view letters =
                std::string_view(name).substr(std::min(name.size(), name.rfind(":2,")));
            for (const auto& [letter, flag] : kFlags)
                if (letters.find(letter) != letters.npos) message.flags |= flag;
            std::error_code failure;
            const auto written = fs::last_write_time(files[i], failure);
            message.received = FindArrivalTime(
                *message.raw,
                failure ? std::chrono::sys_seconds()
                        : std::chrono::floor<std::chrono::seconds>(std::chrono::file_clock::to_sys(written)));
            return sink.FlushMozillaMessage(std::move(message));
        };
        Status done = sink.Advance(i, files.size());
        if (done) done = read();
        if (!done) return done;
    }
    return {};
}

// A mailbox is a file beside a summary of the same name, or a directory. Its subfolders are in "NAME.sbd".
ImportFolders ScanMozillaDirectory(const fs::path& directory, std::string_view summaryMask,
                                   Visited& visited) {
    ImportFolders folders;
    if (!visited.Enter(directory)) return folders;
    std::set<std::string> summaries, names;
    for (const fs::path& path : ListMatching(directory, summaryMask))
        summaries.insert(FoldCase(path.stem().string()));
    for (const fs::path& path : ListMatching(directory, "*.*")) {
        // A summary can be made again, and copies of a profile often lack them.
        if (EqualNoCase(path.extension().string(), ".sbd"))
            names.insert(path.stem().string());
        else if (IsDirectory(path) ? IsMaildir(path)
                                   : (summaries.contains(FoldCase(path.filename().string())) ||
                                      ReadStart(path, 5) == "From "))
            names.insert(path.filename().string());
    }
    for (const std::string& name : names) {
        TImportFolder folder = Mailbox(TextOfBytes(name), directory / name);
        if (IsMaildir(directory / name))
            folder.import = [path = directory / name](ImportSink& sink) { return ReadMaildir(path, sink); };
        else if (IsDirectory(directory / name) || FindPath(directory, name).empty())
            folder.import = {};
        folder.children = ScanMozillaDirectory(FindPath(directory, name + ".sbd"), summaryMask, visited);
        if (folder.import || !folder.children.empty()) folders.push_back(std::move(folder));
    }
    return folders;
}

void ReadMozillaProfile(const fs::path& profile, std::string name, ImportFolders& target) {
    const fs::path mail = FindPath(profile, "Mail");
    Visited visited;
    ImportFolders children;
    for (const fs::path& account : ListMatching(mail, "*.*"))
        if (IsDirectory(account) && !EqualNoCase(account.extension().string(), ".sbd"))
            AddGroup(children, NameOf(account), ScanMozillaDirectory(account, "*.msf", visited));
    Append(children, ScanMozillaDirectory(mail, "*.msf", visited));
    AddGroup(target, std::move(name), std::move(children));
}

// A full path may come from another system.
fs::path FindProfile(const fs::path& base, const std::string& path) {
    return path.starts_with('/') && IsDirectory(path) ? fs::path(path) : FindMovedPath(base, path);
}

void ReadThunderbird(const fs::path& base, FoundMailboxes& found) {
    // A profile's directory has a random name.
    const std::string program = GetLng(NamedText::ImportThunderbird);
    const auto lines = ReadLines(FindPath(base, "profiles.ini"));
    ImportFolders profiles;
    std::vector<std::string> names;
    for (int number = 0;; ++number) {
        const std::string section = "Profile" + std::to_string(number);
        const std::string path = FindIniValue(lines, section, "Path");
        if (path.empty()) break;
        const std::size_t before = profiles.size();
        ReadMozillaProfile(FindProfile(base, path), program, profiles);
        if (profiles.size() > before) names.push_back(FindIniValue(lines, section, "Name"));
    }
    for (std::size_t i = 0; profiles.size() > 1 && i < profiles.size(); ++i)
        profiles[i].name += " (" + (names[i].empty() ? std::to_string(i + 1) : names[i]) + ")";
    Append(found.folders, std::move(profiles));
    if (lines.empty()) ReadMozillaProfile(base, program, found.folders);
    if (Visited visited; found.folders.empty()) found.folders = ScanMozillaDirectory(base, "*.msf", visited);
}

void ReadNetscape6(const fs::path& base, FoundMailboxes& found) {
    constexpr std::string_view kKey("\0directory\0", 11);
    int number = 0;
    for (const char* name : {"registry.dat", "appreg"}) {
        const std::string bytes = ReadStart(FindPath(base, name), 16 << 20);
        for (std::size_t at = 0; (at = FindNoCase(bytes, kKey, at)) != bytes.npos;) {
            at += kKey.size();
            const fs::path profile = FindProfile(base, TextOfBytes(bytes.c_str() + at));
            if (!IsDirectory(profile)) continue;
            const std::string user = NameOf(profile.parent_path());
            ++number;
            ReadMozillaProfile(profile, user.empty() ? FormatText(NamedText::ImportUser, number) : user,
                               found.folders);
        }
    }
}

void ReadNetscape(const fs::path& directory, FoundMailboxes& found) {
    Visited visited;
    Append(found.folders, ScanMozillaDirectory(directory, "*.snm", visited));
}

void ReadMessenger4(const fs::path& users, FoundMailboxes& found) {
    Visited visited;
    for (const fs::path& user : ListMatching(users, "*.*"))
        AddGroup(found.folders, FormatText(NamedText::ImportUser, NameOf(user)),
                 ScanMozillaDirectory(FindPath(user, "Mail"), "*.snm", visited));
    if (found.folders.empty()) ReadNetscape(users, found);
}

ImportFolders ReadEudoraMap(const fs::path& directory, const fs::path& attachments, Visited& visited) {
    ImportFolders folders;
    if (!visited.Enter(directory)) return folders;
    for (const std::string& line : ReadLines(FindPath(directory, "descmap.pce"))) {
        const auto fields = Split(line, ',');
        const fs::path file = fields.size() < 3 ? fs::path() : FindPath(directory, fields[1]);
        if (file.empty()) continue;
        if (StartsWithNoCase(fields[2], "F"))
            AddGroup(folders, std::string(fields[0]), ReadEudoraMap(file, attachments, visited));
        else
            folders.push_back(Mailbox(std::string(fields[0]), file,
                                      {.kind = MailboxKind::Eudora, .attachments = attachments}));
    }
    return folders;
}

void ReadEudora(const fs::path& directory, FoundMailboxes& found) {
    Visited visited;
    Append(found.folders, ReadEudoraMap(directory, FindPath(directory, "attach"), visited));
}

ImportFolders ReadPegasusTray(const fs::path& tray, Visited& visited) {
    ImportFolders folders;
    const auto lines = visited.Enter(tray) ? ReadLines(tray) : std::vector<std::string>();
    for (std::size_t i = 2; i < lines.size(); ++i) {
        const fs::path file = FindMovedPath(tray.parent_path(), Trim(lines[i]));
        if (!EqualNoCase(file.extension().string(), ".PMM")) {
            const auto title = ReadLines(file);
            AddGroup(folders,
                     title.empty() || Trim(title[0]).empty() ? NameOf(file) : std::string(Trim(title[0])),
                     ReadPegasusTray(file, visited));
        } else if (const std::string start = ReadStart(file, 129);
                   start.size() > 128 && static_cast<unsigned char>(start[0]) > 31) {
            folders.push_back(
                Mailbox(TextOfBytes(start.substr(0, 81).c_str()), file, {.kind = MailboxKind::Pegasus}));
        }
    }
    return folders;
}

struct TPegasBox {
    std::string id, name;
};
using PegasusBoxes = std::multimap<std::string, TPegasBox>; // by the id of their parent

PegasusBoxes ReadPegasusHierarchy(const fs::path& file) {
    PegasusBoxes boxes;
    for (const std::string& line : ReadLines(file)) {
        std::vector<std::string> fields(1);
        for (std::size_t i = 0; i < line.size(); ++i) {
            if (line[i] == ',' && !(fields.back().starts_with('"') &&
                                    (fields.back().size() == 1 || !fields.back().ends_with('"'))))
                fields.emplace_back();
            else if (line[i] != '\\' || ++i < line.size())
                fields.back() += line[i];
        }
        fields.resize(5);
        for (std::string& field : fields)
            if (field.size() >= 2 && field.starts_with('"') && field.ends_with('"'))
                field = field.substr(1, field.size() - 2);
        if (!fields[2].empty() && !fields[4].empty())
            boxes.emplace(fields[3], TPegasBox{fields[2], fields[4]});
    }
    return boxes;
}

// Removes the boxes that it converts, so that a cycle ends.
ImportFolders ConvertPegasusBoxes(PegasusBoxes& boxes, const std::string& parent, const fs::path& home,
                                  int depth) {
    constexpr int kMaxDepth = 100;
    ImportFolders folders;
    while (depth < kMaxDepth && boxes.contains(parent)) {
        const TPegasBox box = boxes.extract(boxes.lower_bound(parent)).mapped();
        const std::size_t colon = box.id.rfind(':');
        const std::string base = colon == box.id.npos ? "" : box.id.substr(colon + 1);
        if (depth == 0)
            Append(folders, ConvertPegasusBoxes(boxes, box.id, home, 1));
        else if (boxes.contains(box.id))
            AddGroup(folders, box.name, ConvertPegasusBoxes(boxes, box.id, home, depth + 1));
        else if (const fs::path file = FindPath(home, base + ".MBX"); !file.empty())
            folders.push_back(Mailbox(box.name, file, {.kind = MailboxKind::Eudora}));
        else if (const fs::path own = FindPath(home, base + ".PMM"); !own.empty())
            folders.push_back(Mailbox(box.name, own, {.kind = MailboxKind::Pegasus}));
    }
    return folders;
}

void ReadPegasus(const fs::path& mail, FoundMailboxes& found) {
    std::vector<fs::path> users;
    for (const std::string& line : ReadLines(FindPath(mail, "PMAIL.usr")))
        if (const auto fields = Split(Trim(line), ';'); fields.size() > 1)
            users.push_back(FindPath(mail, fields[1]));
    if (users.empty()) users.push_back(mail);
    for (const fs::path& user : users) {
        constexpr std::string_view kSection = "Pegasus Mail for Windows - Run Info";
        const auto ini = ReadLines(FindPath(user, "PMAIL.INI"));
        fs::path home = FindMovedPath(mail, FindIniValue(ini, kSection, "Working home mailbox location"));
        if (home.empty()) home = user;
        Visited visited;
        PegasusBoxes boxes = ReadPegasusHierarchy(FindPath(home, "HIERARCH.PM"));
        AddGroup(found.folders, FormatText(NamedText::ImportUser, NameOf(user)),
                 FindIniValue(ini, kSection, "Program version").starts_with("v2.")
                     ? ReadPegasusTray(FindPath(home, "Main.pmt"), visited)
                     : ConvertPegasusBoxes(boxes, "", home, 0));
    }
}

void ReadOutlookExpress(const fs::path& directory, FoundMailboxes& found) {
    Append(found.folders, FindDbxFolders(directory));
}

void ReadOutlook(const fs::path& file, FoundMailboxes& found) {
    const auto store = OpenSource(file) ? mapi::OpenPstStore(file) : mapi::MakeError(mapi::kNotFound);
    if (store)
        found.folders.push_back(
            found.outlookStores.emplace_back(*store, TextOfBytes(file.stem().string())).Folders());
}

void ReadInternetMail(const fs::path& directory, FoundMailboxes& found) {
    for (const fs::path& file : ListMatching(directory, "*.MBX"))
        if (IsMbxFile(file))
            found.folders.push_back({TextOfBytes(file.stem().string()), [file](ImportSink& sink) {
                                         const auto source = OpenSource(file);
                                         return source ? ReadMbxMessages(**source, sink) : source.error();
                                     }});
}

std::vector<fs::path> ExpandPlace(const fs::path& home, std::string_view place) {
    std::vector<fs::path> paths{home};
    for (const std::string_view name : Split(place, '/')) {
        std::vector<fs::path> below;
        for (const fs::path& path : paths)
            std::ranges::move(ListMatching(path, name), std::back_inserter(below));
        paths = std::move(below);
    }
    return paths;
}

}

FoundMailboxes TMailboxImportProcessor::FindMailboxes(const fs::path& home) const {
    FoundMailboxes all;
    Visited visited;
    for (const std::string_view place : places)
        for (const fs::path& path : ExpandPlace(home, place)) {
            FoundMailboxes found;
            if (visited.Enter(path)) read(path, found);
            Append(all.folders, std::move(found.folders));
            std::ranges::move(found.outlookStores, std::back_inserter(all.outlookStores));
        }
    return all;
}

bool HasOtherMailProgram(const fs::path& home) {
    // Web browsers have this directory too.
    constexpr std::string_view kShared = ".mozilla";
    return std::ranges::any_of(ImportProcessors(), [&](const TMailboxImportProcessor& processor) {
        return std::ranges::any_of(processor.places, [&](std::string_view place) {
            return place != kShared && !ExpandPlace(home, place).empty();
        });
    });
}

std::span<const TMailboxImportProcessor> ImportProcessors() {
    const TextId netscapePrompt = NamedText::ImportAskNetscape;
    const TextId nothing = NamedText::ImportNothingFound;
    static const TMailboxImportProcessor processors[] = {
        {NamedText::ImportThunderbird,
         {".thunderbird", ".mozilla-thunderbird", ".config/thunderbird",
          ".var/app/org.mozilla.Thunderbird/.thunderbird",
          ".var/app/net.thunderbird.Thunderbird/.thunderbird", "snap/thunderbird/common/.thunderbird"},
         ReadThunderbird,
         NamedText::ImportThunderbird,
         NamedText::ImportAskThunderbird,
         nothing},
        {NamedText::ImportEudora,
         {".wine/drive_c/users/*/Application Data/Qualcomm/Eudora",
          ".wine/drive_c/users/*/AppData/Roaming/Qualcomm/Eudora"},
         ReadEudora,
         Text::ImportEudoraMailboxes,
         NamedText::ImportAskEudora,
         NamedText::ImportNoEudora},
        {NamedText::ImportPegasus,
         {".wine/drive_c/PMAIL/MAIL"},
         ReadPegasus,
         Text::ImportPegasusMailboxes,
         NamedText::ImportAskPegasus,
         nothing},
        {NamedText::ImportNetscape6,
         {".mozilla"},
         ReadNetscape6,
         Text::ImportNetscapeMailboxes,
         netscapePrompt,
         nothing},
        {NamedText::ImportMessenger4,
         {"nsmail"},
         ReadMessenger4,
         Text::ImportNetscapeMailboxes,
         netscapePrompt,
         nothing},
        {NamedText::ImportNetscape3,
         {"nsmail"},
         ReadNetscape,
         Text::ImportNetscapeMailboxes,
         netscapePrompt,
         nothing},
        {NamedText::ImportOutlookExpress,
         {".wine/drive_c/users/*/Local Settings/Application Data/Identities/*/Microsoft/Outlook Express"},
         ReadOutlookExpress,
         Text::ImportOutlookExpressMailboxes,
         Text::PleaseSpecifyOutlookExpressDirectory,
         Text::CannotFindMSOutlookExpress},
        {NamedText::ImportOutlook,
         {"Documents/Outlook Files/*.pst"},
         ReadOutlook,
         NamedText::ImportOutlook,
         NamedText::ImportAskOutlook,
         NamedText::ImportNoOutlook,
         "*.pst;*.ost"},
        {NamedText::ImportInternetMail,
         {},
         ReadInternetMail,
         Text::ImportMicrosoftMailMailboxes,
         NamedText::ImportAskInternetMail,
         NamedText::ImportNoInternetMail}};
    return processors;
}

}
