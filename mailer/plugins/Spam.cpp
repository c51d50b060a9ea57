/*
 * Has plug-ins score arriving mail, and passes the user's own verdicts back to those that learn.
 * For each session RegisterStoreHook supplies a hook that parses a message, collects the scores,
 * combines them and compares the result with the limits for deletion and junk. FeedSpam works on
 * stored mail instead: it teaches first, gathers the moves by folder pair, and carries them out at
 * the end. Both ways find the junk folder through GetJunkFolder.
 */
#include "plugins/Spam.h"

#include <algorithm>
#include <map>
#include <numeric>

#include "core/Texts.h"
#include "filters/run/RuleServices.h"
#include "message/rfc822/MessageRecords.h"
#include "plugins/MessageData.h"
#include "plugins/TextNames.h"
#include "plugins/library/StoredMail.h"
#include "store/folders/AccountChoice.h"
#include "store/folders/MailStore.h"
#include "templates/HeaderValues.h"
#include "templates/makers/TemplateMakers.h"

namespace mailer::plugins {

std::optional<Int> CombineScores(std::span<const Int> scores, Int scoreType) {
    constexpr Int kHighest = 100;
    std::vector<Int> counted;
    // Negative scores are no opinion and higher ones are cut to 100. The scores -3, 70 and 250
    // count as 70 and 100, which gives 85 as average, 100 as maximum and 70 as minimum.
    for (const Int score : scores)
        if (score >= 0) counted.push_back(std::min(score, kHighest));
    // The code below needs at least one score, or it would divide by zero.
    if (counted.empty()) return std::nullopt;
    if (scoreType == SpamOptions::Maximum) return std::ranges::max(counted);
    if (scoreType == SpamOptions::Minimum) return std::ranges::min(counted);
    // Any other score type means the average. The division drops the fraction: 80 and 81 give 80,
    // which does not exceed a limit of 80.
    return std::reduce(counted.begin(), counted.end()) / Int(counted.size());
}

class AntiSpam::TAntiSpamPOPStoreHook final : public ArrivalHook {
public:
    TAntiSpamPOPStoreHook(const AntiSpam& antiSpam, TUser& account)
        : antiSpam_(antiSpam), account_(&account) {}

    // Each early return leaves the message as it came, so it is stored as if no plug-in had been
    // asked.
    void BeforeStore(IncomingMessage& incoming) override {
        if (incoming.skipRules) return; // An earlier hook has chosen its place.
        const Result<TRFCMessage> message = ParseRFCMessage(incoming.message.raw);
        if (!message) return;
        const SpamOptions options = antiSpam_.plugins_.GetOptions();
        const std::optional<Int> score = CombineScores(ScoresOf(*message), options.scoreType);
        if (!score) return;
        // Deletion is tested first and wins when both limits are exceeded. With the default limits
        // a score of 80 is not deleted, but it can still go to the junk folder.
        if (options.deletes && *score > options.deleteScore) {
            incoming.handled = true;
            Report(*message, *score, "ActionSpamDeleted", Text::DeletedLogSuffix);
        } else if (options.movesJunk && *score > options.junkScore) {
            const Ref<FolderHandle> junk = antiSpam_.GetJunkFolder(*account_);
            if (!junk) return;
            incoming.folder = junk;
            // Keeps the chosen folder from being overruled by the rules.
            incoming.skipRules = true;
            if (options.markJunkRead) incoming.message.flags |= MessageFlag::Read;
            Report(*message, *score, "ActionSpamMoved", Text::QualifiedAsJUNKMAIL);
        }
    }

private:
    std::vector<Int> ScoresOf(const TRFCMessage& message) const {
        // The handle must outlive the loop, because the plug-ins read the message through it while
        // they score.
        const MessageHandle handle(message);
        std::vector<Int> scores;
        for (const auto& plugin : antiSpam_.plugins_.FindWith(TJoxPlugin::ScoresSpam))
            scores.push_back(plugin->GetSpamScore(handle.Get(), MessageHandle::Read));
        return scores;
    }

    void Report(const TRFCMessage& message, Int score, std::string_view sound, TextId outcome) const {
        if (antiSpam_.playSound) antiSpam_.playSound(sound);
        const std::string name =
            FormatText(Text::MessageFromToWithSubjectLog, GetMessageRecord(message, RecordNumber::Author),
                       GetMessageRecord(message, RecordNumber::FirstRecipient),
                       GetMessageRecord(message, RecordNumber::Subject));
        // A subject can contain line breaks, which are folded to keep the report in one entry.
        filters::LogForRules(
            *account_, LogLevel::Information,
            templates::FoldLineBreaks(FormatText(Text::Scored, name, score) + GetLng(outcome)));
    }

    const AntiSpam& antiSpam_;
    const Ref<TUser> account_;
};

void AntiSpam::RegisterStoreHook(ArrivalHooks& hooks) const {
    hooks.Register(ArrivalStage::AntiSpam, [this](TUser& account, std::stop_token stop) {
        // Waits for the plug-ins to be loaded. A session without a scoring plug-in gets no hook,
        // so its mail is not parsed here.
        return plugins_.FindWith(TJoxPlugin::ScoresSpam, stop).empty()
                   ? nullptr
                   : std::make_unique<TAntiSpamPOPStoreHook>(*this, account);
    });
}

Ref<FolderHandle> AntiSpam::GetJunkFolder(TUser& account) const {
    TUser& owner = plugins_.GetOptions().globalJunkFolder ? help_.store->Root() : account;
    return templates::FindStandardFolder(help_, Ref(&owner), StandardFolder::Junk, {});
}

// Returns null unless the message is in a junk folder.
Ref<FolderHandle> AntiSpam::GetRescueFolder(const Ref<FolderHandle>& folder, MessageNumber number) const {
    const Ref<TMailMessage> message = folder->OpenBase()->GetMessage(number).ValueOr({});
    // Captures by value, so the work on the main queue does not depend on this stack frame.
    const auto find = [store = help_.store, folder, message]() -> Ref<FolderHandle> {
        const TMailFolder* junk = store->FindFolderByNumber(folder->FolderNumber());
        if (!message || !junk || junk->GetStandardFolder() != StandardFolder::Junk) return nullptr;
        Ref<TUser> account(&junk->Account());
        // The common junk folder belongs to the root, so the account has to be guessed from the
        // message. If none is found, the message stays where it is.
        if (account->IsRoot())
            account =
                ChooseAccount(store->Accounts(), GuessAccount(store->Accounts(), *folder, *message).account);
        const TMailFolder* inbox = account ? store->Folders(*account).Inbox() : nullptr;
        return inbox ? inbox->Handle() : nullptr;
    };
    return help_.store->Context().mainQueue.Call(find).value_or(nullptr);
}

Status AntiSpam::FeedSpam(std::span<const MessageRef> messages, bool isSpam, std::stop_token stop) const {
    const Plugins learners = plugins_.FindWith(TJoxPlugin::Learns, stop);
    if (learners.empty()) return Error(GetLng(NamedText::NoLearningPlugins));
    const SpamOptions options = plugins_.GetOptions();
    Status status;
    // Grouping gives one action for each pair of source and target. Five messages from two folders
    // into one junk folder need two actions.
    std::map<std::pair<Ref<FolderHandle>, Ref<FolderHandle>>, std::vector<MessageNumber>> moves;
    for (const MessageRef& each : messages) {
        // A stop here moves nothing, although the plug-ins have already learned from the earlier
        // messages.
        if (stop.stop_requested()) return Error(ErrorKind::Cancelled, {});
        const Ref<FolderHandle> folder = help_.store->FindHandle(each.folder);
        if (!folder) continue;
        const Result<TRFCMessage> message = ReadStoredMessage(*folder, each.number);
        if (!message) {
            // The remaining messages still get their turn, and the last error is the one returned.
            status = message.error();
            continue;
        }
        const MessageHandle handle(*message);
        for (const auto& plugin : learners) plugin->FeedSpam(handle.Get(), isSpam, MessageHandle::Read);
        const Ref<FolderHandle> target = !isSpam                  ? GetRescueFolder(folder, each.number)
                                         : options.markJunkToJunk ? GetJunkFolder(folder->Account())
                                                                  : nullptr;
        // A message that already lies in its target is taught but not moved.
        if (target && target != folder) moves[{folder, target}].push_back(each.number);
    }
    // Junk is marked as read only if the option says so. Rescued mail loses its read flag, so that
    // it shows up as new in the Inbox.
    const CopyOptions move{.move = true,
                           .markRead = isSpam && options.markJunkRead,
                           .values = {.clearFlags = isSpam ? 0 : MessageFlag::Read}};
    for (const auto& [folders, numbers] : moves)
        if (Status moved = RunAction(
                help_.actions->CreateMsgCopyAction(folders.first, folders.second, numbers, move), stop);
            !moved)
            status = moved;
    return status;
}

}
