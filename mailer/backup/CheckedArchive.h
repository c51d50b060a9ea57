#pragma once

#include <map>
#include <optional>
#include <set>

#include "backup/AccountData.h"
#include "backup/AccountMatcher.h"
#include "backup/Job.h"
#include "backup/RestoreRequest.h"

namespace mailer::backup {

// An archive to restore, and all that is known about it.
//
// Check comes first. Then the caller settles `origin`, perhaps with a question, and calls MatchAccounts. Only
// the job uses this object: on its own thread, or on the main thread while it waits for that.
class CheckedArchive {
public:
    // The job must outlive this object.
    CheckedArchive(Archive archive, Origin whose, TBckProcessThread& job)
        : origin(whose), archive_(std::move(archive)), job_(job) {}

    // Whose archive it is, which decides what is taken from it.
    Origin origin;

    const std::filesystem::path& Path() const { return archive_.Path(); }
    const std::string& Password() const { return archive_.Password(); }
    const Record& Information() const { return archive_.Information(); }
    Archive::Nodes Sections() const { return archive_.Sections(); }
    Archive::Nodes Children(const Node& node) const { return archive_.Children(node); }
    // For entries that the request leaves out, so that Check has not read them.
    const Archive& Unchecked() const { return archive_; }

    // Reads everything that the request includes. Returns the names of what is damaged.
    Result<std::vector<std::string>> Check(const RestoreRequest& request, const Authenticator& authenticate);
    // Returns what the records and the contents prove.
    Archive::Proof GetProof() const { return proof_; }
    // Returns whether Check has reported this child of a section.
    bool IsDamaged(const Node& child) const { return damaged_.contains(child.offset); }
    // Reads an entry that is no message base. Fails if it is not what Check has read.
    Result<std::string> Read(const Node& entry) const;
    // Unpacks an entry. Fails when the job should stop.
    Status Extract(const Node& entry, OutputStream& target) const;

    // From now on, the accounts here can be found to which those in the archive belong.
    void MatchAccounts() { matcher_.emplace(archive_, origin == Origin::Own); }
    AccountMatcher& Matcher() { return *matcher_; }
    const AccountMatcher& Matcher() const { return *matcher_; }
    // Returns the account to which a section belongs; null if it is not here.
    Ref<TUser> FindAccount(const AccountList& present, const Node& section) const {
        return matcher_->Find(present, section.Text(Key::Account));
    }

private:
    Archive archive_;
    TBckProcessThread& job_;
    Archive::Proof proof_ = Archive::Proof::None;
    // The digests of the entries that Check has read, except message bases, by their offsets.
    std::map<std::uint64_t, std::string> digests_;
    std::set<std::uint64_t> damaged_; // the offsets of children that Check has reported
    std::optional<AccountMatcher> matcher_;
};

// Returns the name of a section, or of a child of it, for the user.
std::string SubjectOf(const Node& section);
std::string SubjectOf(const Node& section, const Node& child);

}
