#include "backup/CheckedArchive.h"

#include "backup/TextNames.h"
#include "backup/archive/BlockStream.h"
#include "core/Texts.h"
#include "crypto/Hash.h"

namespace mailer::backup {

Result<std::vector<std::string>> CheckedArchive::Check(const RestoreRequest& request,
                                                       const Authenticator& authenticate) {
    std::vector<std::string> damaged;
    const std::string doing = FormatText(NamedText::RestoreChecking, archive_.Path().filename().string());
    const Archive::Nodes sections = archive_.Sections();
    proof_ = archive_.GetProof(authenticate);
    const auto isIntact = [&](const Node& entry, bool isMessages) {
        job_.ShowProgress({doing, entry.offset, sections.nodes.back().offset + sections.nodes.back().length});
        crypto::Hasher hasher(crypto::HashKind::Sha256);
        FunctionOutput output([&](std::string_view bytes) {
            if (!isMessages) hasher.Update(bytes);
            return Status();
        });
        const bool isRead = bool(Extract(entry, output));
        if (isMessages) return isRead;
        const std::string digest = hasher.Finish();
        if (proof_ == Archive::Proof::Whole && !(isRead && Archive::IsGenuine(entry, digest, authenticate)))
            proof_ = Archive::Proof::Changed;
        if (isRead) digests_[entry.offset] = digest;
        return isRead;
    };
    for (const Node& section : sections.nodes) {
        if (!request.Includes(section)) continue;
        const Archive::Nodes children = archive_.Children(section);
        for (const Node& child : children.nodes) {
            if (auto going = job_.CheckStop(); !going) return going.error();
            if (HoldsFolders(section) && !request.IncludesFolder(section, child)) continue;
            const Archive::Nodes entries =
                HoldsFolders(section) ? archive_.Children(child) : Archive::Nodes{{child}};
            bool isWhole = entries.complete;
            for (const Node& entry : entries.nodes)
                isWhole &= isIntact(entry, HoldsFolders(section) && !entry.Is(Section::kSyncList));
            if (isWhole) continue;
            damaged.push_back(SubjectOf(section, child));
            damaged_.insert(child.offset);
        }
        if (!children.complete)
            damaged.push_back(FormatText(NamedText::RestoreRestOfSection, SubjectOf(section)));
    }
    if (!sections.complete) damaged.push_back(GetLng(NamedText::RestoreRestOfArchive));
    if (auto going = job_.CheckStop(); !going) return going.error();
    return damaged;
}

Result<std::string> CheckedArchive::Read(const Node& entry) const {
    auto bytes = archive_.Read(entry);
    const auto checked = digests_.find(entry.offset);
    const bool isSame = bytes && checked != digests_.end() &&
                        checked->second == crypto::Hash(crypto::HashKind::Sha256, *bytes);
    return isSame || !bytes ? std::move(bytes) : ArchiveDamaged();
}

Status CheckedArchive::Extract(const Node& entry, OutputStream& target) const {
    FunctionOutput stoppable([&](std::string_view bytes) {
        const Status going = job_.CheckStop();
        return going ? target.Write(bytes) : going;
    });
    const Status read = archive_.Extract(entry, stoppable);
    return read ? target.Finish() : read;
}

std::string SubjectOf(const Node& section) {
    if (section.Flag(Key::Account)) return OnOneLine(DisplayNameOf(section.Text(Key::Account)));
    return OnOneLine(section.Text(section.Flag(Key::Name) ? Key::Name : Key::Type));
}

std::string SubjectOf(const Node& section, const Node& child) {
    return SubjectOf(section) + "\\" +
           OnOneLine(HoldsFolders(section) ? child.Text(Key::Type) : child.EntryName());
}

}
