#include "imap/session/ImapConnection.h"

#include "core/Texts.h"
#include "core/Unicode.h"
#include "imap/protocol/Flags.h"
#include "imap/session/TextNames.h"

namespace mailer::imap {

namespace {

constexpr std::size_t kMaxUnapplied = 2'000'000;

constexpr std::pair<std::string_view, SpecialUse> kSpecialUses[] = {
    {"\\Sent", SpecialUse::Sent},
    {"\\Trash", SpecialUse::Trash},
    {"\\Drafts", SpecialUse::Drafts},
    {"\\Junk", SpecialUse::Junk},
    {"\\All", SpecialUse::All},
    {"\\Flagged", SpecialUse::Flagged},
    {"\\Important", SpecialUse::Important},
};

}

TImapThread::TImapThread(Client::Options options)
    : client_([&] {
          options.observer = [this](const Response& response) { return Observe(response); };
          return std::move(options);
      }()) {}

Status TImapThread::Observe(const Response& response) {
    // A server cannot fill the memory with changes. The next listing finds those that are dropped.
    if (flagReplies_.size() + expunged_.size() >= kMaxUnapplied) {
        flagReplies_.clear();
        expunged_.clear();
        isOutOfStep_ = true;
    }
    if (response.name == "FETCH") {
        TImapMessage message(response);
        if (message.uid != 0) sequence_.SetSeqUid(message.sequence, message.uid);
        if (message.uid == 0) message.uid = sequence_.SeqToUid(message.sequence);
        if (message.uid == 0) {
            isOutOfStep_ = true;
            return {};
        }
        state_.uidNext = std::max(state_.uidNext, message.uid + 1);
        // The flags of a summary are stored with it.
        if (message.flags && !message.envelope) {
            FlagReply reply{message.uid, *message.flags};
            if (keepsKeywords_) reply.colour = 0;
            if (!message.colours.empty()) reply.colour = message.colours.back();
            flagReplies_.push_back(reply);
        }
        if (onMessage_ && handled_)
            handled_ = response.fileError ? *response.fileError : (*onMessage_)(message);
    } else if (response.name == "EXISTS" && response.number != sequence_.Count()) {
        sequence_.SetCount(response.number);
        ++countChanges_;
        isOutOfStep_ = true;
    } else if (response.name == "EXPUNGE") {
        const Uid uid = sequence_.Expunge(response.number);
        ++countChanges_;
        if (uid != 0) expunged_.push_back(uid);
        isOutOfStep_ |= uid == 0;
    } else if (response.HasCode("PERMANENTFLAGS")) {
        permanentFlags_ = 0;
        keepsKeywords_ = false;
        for (std::string_view name : response.code) {
            if (name.starts_with('(')) name.remove_prefix(1);
            if (name.ends_with(')')) name.remove_suffix(1);
            for (const FlagName& each : kFlagNames)
                if (EqualNoCase(name, each.name)) permanentFlags_ |= each.flag;
            keepsKeywords_ |= name == "\\*" || ColourOfKeyword(name);
        }
    } else if (response.HasCode("UIDNEXT", 1)) {
        state_.uidNext = std::max(ParseInteger<Uid>(response.code[1]).value_or(0), Uid{1});
    } else if (response.HasCode("HIGHESTMODSEQ", 1)) {
        if (!selected_) state_.modSeq = ParseInteger<std::uint64_t>(response.code[1]).value_or(0);
    } else if (response.HasCode("UIDVALIDITY", 1)) {
        const auto validity = ParseInteger<std::uint32_t>(response.code[1]).value_or(0);
        // Connecting again is the one safe way to start over.
        if (selected_ && validity != state_.uidValidity)
            return Error(ErrorKind::Closed,
                         FormatText(NamedText::ImapMailboxReplaced, selected_->DisplayName()));
        state_.uidValidity = validity;
    }
    return {};
}

Status TImapThread::ApplyChanges() {
    if (!selected_) return {}; // A mailbox that is being selected gets them afterwards.
    const auto flags = std::exchange(flagReplies_, {});
    const auto expunged = std::exchange(expunged_, {});
    if (flags.empty() && expunged.empty()) return {};
    return IsSelectionValid() ? selected_->OnChanged(flags, expunged) : Status();
}

bool TImapThread::IsSelectionValid() const {
    return selected_->UidValidity() == state_.uidValidity && selected_->Generation() == selectedGeneration_;
}

Result<Reply> TImapThread::Execute(const TImapRfcCommand& command, const Client::Handler& handler) {
    auto reply = client_.Execute(command, handler);
    // A failed local write is repaired by the next listing; the caller must still learn the server's answer.
    if (!ApplyChanges()) isOutOfStep_ = true;
    return reply;
}

Status TImapThread::ForEachSet(std::string_view verb, std::vector<Uid> uids, std::string_view arguments,
                               const MessageHandler& handler, const SectionTarget& sections) {
    for (const std::string& set : UidSet(std::move(uids)).Texts()) {
        onMessage_ = handler ? &handler : nullptr;
        handled_ = {};
        const auto reply = client_.Execute(TImapRfcCommand(verb).Raw(set).Raw(arguments), {}, sections);
        onMessage_ = nullptr;
        wasRefused_ = reply && !reply->Ok();
        wasThrottled_ = wasRefused_ && IsThrottled(*reply);
        const Status applied = ApplyChanges();
        // Messages that another client has just expunged are no reason to give up on the others.
        if (!reply || (!reply->Ok() && !reply->HasCode("EXPUNGEISSUED"))) return Accepted(reply);
        if (!handled_) return handled_;
        if (!applied) return applied;
    }
    return {};
}

Status TImapThread::Fetch(std::vector<Uid> uids, std::string_view items, const MessageHandler& handler,
                          const SectionTarget& sections) {
    return ForEachSet("UID FETCH", std::move(uids), "(" + std::string(items) + ")", handler, sections);
}

Status TImapThread::Store(std::vector<Uid> uids, std::string_view change, const MessageHandler& handler) {
    return ForEachSet("UID STORE", std::move(uids), change, handler, {});
}

Result<bool> TImapThread::Expunge(std::vector<Uid> uids) {
    if (client_.Has("UIDPLUS")) {
        for (const std::string& set : UidSet(std::move(uids)).Texts())
            if (auto done = Accepted(Execute(TImapRfcCommand("UID EXPUNGE").Raw(set))); !done)
                return done.error();
        return true;
    }
    const auto marked = Search("DELETED");
    if (!marked) return marked.error();
    std::ranges::sort(uids);
    if (!std::ranges::includes(uids, *marked)) return false;
    const Status done = marked->empty() ? Status() : Accepted(Execute(TImapRfcCommand("EXPUNGE")));
    return done ? Result<bool>(true) : done.error();
}

Result<std::vector<Uid>> TImapThread::Search(std::string_view criteria) {
    std::vector<Uid> uids;
    if (sequence_.Count() == 0) return uids;
    TImapRfcCommand command("UID SEARCH");
    if (std::ranges::any_of(criteria, [](unsigned char c) { return c >= 0x80; }))
        command.Raw("CHARSET UTF-8");
    const auto reply = Execute(command.Raw("1:*").Criteria(criteria), [&](const Response& response) {
        if (uids.size() <= SequenceMap::kMaxKnown)
            uids.insert(uids.end(), response.numbers.begin(), response.numbers.end());
        return Status();
    });
    if (auto accepted = Accepted(reply); !accepted) return accepted.error();
    if (!std::ranges::is_sorted(uids)) std::ranges::sort(uids);
    uids.erase(std::unique(uids.begin(), uids.end()), uids.end());
    return uids;
}

Result<std::vector<Uid>> TImapThread::ListUids() {
    constexpr int kTries = 5;
    for (int tries = 0; tries < kTries; ++tries) {
        isOutOfStep_ = false;
        const std::vector<Uid>& known = sequence_.Uids();
        if (known.size() == sequence_.Count() && std::ranges::count(known, 0) == 0 &&
            std::ranges::is_sorted(known))
            return known;
        // A search can lack a message before the server reports that it was expunged.
        if (tries > 0)
            if (auto polled = Accepted(Execute(TImapRfcCommand("NOOP"))); !polled) return polled.error();
        const std::uint64_t changesBefore = countChanges_;
        auto uids = Search("ALL");
        if (!uids) return uids;
        // Only an undisturbed list matches the sequence numbers.
        if (countChanges_ != changesBefore || uids->size() != sequence_.Count()) continue;
        if (!uids->empty()) state_.uidNext = std::max(state_.uidNext, uids->back() + 1);
        sequence_.Assign(*uids);
        return uids;
    }
    isOutOfStep_ = false;
    return Error(ErrorKind::Busy, FormatText(Text::CouldNotGetDataOf, selected_->DisplayName(), "SEARCH"));
}

void TImapThread::ForgetSelection() {
    (void)ApplyChanges(); // Whatever is lost here is found by the next listing.
    selected_.reset();
    state_ = {};
    permanentFlags_ = ~0u;
    keepsKeywords_ = true;
    sequence_ = {};
    isOutOfStep_ = false;
}

Result<Reply> TImapThread::SendSelect(const std::string& rawName) {
    ForgetSelection();
    selectedName_ = rawName;
    auto reply = client_.Execute(TImapRfcCommand("SELECT").String(rawName));
    // Responses that preceded the new state may belong to the previous mailbox.
    flagReplies_.clear();
    expunged_.clear();
    sequence_.Assign({});
    isOutOfStep_ = false;
    return reply;
}

Status TImapThread::Select(const std::shared_ptr<Mailbox>& mailbox) {
    const std::string name = mailbox->RawName();
    if (selected_ == mailbox && selectedName_ == name && IsSelectionValid() && !mailbox->IsMissing())
        return {};
    auto reply = SendSelect(name);
    if (reply && reply->name == "NO" && !IsTemporary(*reply)) {
        if (const auto listed = ListFolders(*this, "LIST", "", name)) {
            const auto found = std::ranges::find_if(
                *listed, [&](const ListedFolder& folder) { return IsSameMailbox(folder.rawName, name); });
            const bool isMissing = found == listed->end();
            if (isMissing || !found->isSelectable) {
                if (mailbox->RawName() != name) return Select(mailbox); // It has been renamed meanwhile.
                mailbox->OnPresence(isMissing ? Mailbox::Presence::Missing
                                              : Mailbox::Presence::NotSelectable);
                const TextId text =
                    isMissing ? NamedText::ImapFolderNotOnServer : NamedText::ImapFolderNotSelectable;
                return Error(ErrorKind::NotFound, FormatText(text, mailbox->DisplayName()));
            }
            reply = SendSelect(name);
        }
    }
    if (!reply) return reply.error();
    if (!reply->Ok())
        return Error(Refusal(*reply).kind, FormatText(Text::ErrorSelectingFolderServerResponse,
                                                      mailbox->DisplayName(), TextOfBytes(reply->text)));
    if (state_.uidValidity == 0) state_.uidValidity = 1; // Locally, 0 means that there was no contact yet.
    if (auto recognised = mailbox->OnSelecting(*this, state_.uidValidity); !recognised) return recognised;
    mailbox->OnPresence(Mailbox::Presence::Selectable);
    if (auto compared = CompareWith(*mailbox); !compared) return compared;
    mayHaveOtherFlags_ = !mailbox->HasFlagsOf(state_.modSeq);
    selected_ = mailbox;
    selectedGeneration_ = mailbox->Generation();
    return {};
}

Status TImapThread::CompareWith(Mailbox& mailbox) {
    state_.exists = sequence_.Count();
    const auto isInStep = mailbox.OnSelected(state_);
    if (!isInStep) return isInStep.error();
    isOutOfStep_ |= !*isInStep;
    return {};
}

Status TImapThread::Compare() {
    if (!selected_) return {};
    if (IsSelectionValid()) return CompareWith(*selected_);
    isOutOfStep_ = true; // The next listing selects it again.
    return {};
}

Status TImapThread::Poll() {
    const Status polled = Accepted(Execute(TImapRfcCommand("NOOP")));
    return polled ? Compare() : polled;
}

Status TImapThread::Unselect() {
    if (!selected_) return {};
    ForgetSelection();
    if (client_.Has("UNSELECT")) return Accepted(client_.Execute(TImapRfcCommand("UNSELECT")));
    // CLOSE expunges unless the mailbox is read-only. A refused EXAMINE leaves nothing selected.
    const auto examined = client_.Execute(TImapRfcCommand("EXAMINE").String(selectedName_));
    if (!examined) return examined.error();
    const Status closed = examined->Ok() ? Accepted(client_.Execute(TImapRfcCommand("CLOSE"))) : Status();
    ForgetSelection();
    return closed;
}

ListedFolder::ListedFolder(const Response& response)
    : rawName(response.GetItem(2).GetText()), delimiter(response.GetItem(1).GetText()) {
    for (auto attribute = response.GetItem(0).GetItem(0); attribute; attribute = attribute.Next()) {
        const std::string_view name = attribute.GetText();
        if (EqualNoCase(name, "\\Noselect") || EqualNoCase(name, "\\NonExistent")) isSelectable = false;
        for (const auto& [attribute, meaning] : kSpecialUses)
            if (EqualNoCase(name, attribute)) use = meaning;
    }
    if (!delimiter.empty() && rawName.ends_with(delimiter)) rawName.resize(rawName.size() - delimiter.size());
}

Result<std::vector<ListedFolder>> ListFolders(TImapThread& connection, std::string_view verb,
                                              std::string_view rawReference, std::string_view rawPattern,
                                              std::string_view selection,
                                              const std::function<void(std::size_t)>& onCount) {
    constexpr std::size_t kMaxFolders = 200'000, kMaxName = 4096;
    std::vector<ListedFolder> folders;
    bool isComplete = true;
    TImapRfcCommand command(verb);
    if (!selection.empty()) command.Raw(selection);
    const auto reply =
        connection.Execute(command.String(rawReference).String(rawPattern), [&](const Response& response) {
            if (response.name != verb) return Status();
            ListedFolder folder(response);
            isComplete &= folders.size() < kMaxFolders;
            if (isComplete && !folder.rawName.empty() && folder.rawName.size() <= kMaxName)
                folders.push_back(std::move(folder));
            if (onCount) onCount(folders.size());
            return Status();
        });
    if (!reply) return reply.error();
    if (!reply->Ok() || !isComplete)
        return Error(Refusal(*reply).kind,
                     FormatText(Text::CouldNotListIMAPFolders, TextOfBytes(reply->text)),
                     TextOfBytes(reply->text));
    return folders;
}

bool IsSameMailbox(std::string_view rawName, std::string_view otherRawName) {
    constexpr std::string_view kInbox = "INBOX";
    if (!StartsWithNoCase(rawName, kInbox) || !StartsWithNoCase(otherRawName, kInbox))
        return rawName == otherRawName;
    const std::string_view rest = rawName.substr(kInbox.size());
    const bool isLongerWord = !rest.empty() && (IsAsciiLetter(rest.front()) || IsDigit(rest.front()));
    return isLongerWord ? rawName == otherRawName : rest == otherRawName.substr(kInbox.size());
}

}
