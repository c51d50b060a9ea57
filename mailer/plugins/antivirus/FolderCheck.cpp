/*
 * Checks the stored messages of the chosen folders, one folder after the other, and cures, deletes
 * or quarantines the infected ones. For each folder a TAVDoctor lists the message numbers, reads
 * and checks the messages one by one, and at the end compresses the folder if something in it was
 * changed. A stop request is noticed between messages, during a check and during compression, but
 * a cure that has begun is completed. Findings go both to the account's log and to the callbacks
 * of FolderCheck.
 */
#include "plugins/antivirus/FolderCheck.h"

#include "core/Texts.h"
#include "message/content/AttachmentFiles.h"
#include "plugins/antivirus/TextNames.h"
#include "plugins/library/StoredMail.h"
#include "store/actions/MailActions.h"
#include "store/actions/StandardActions.h"
#include "store/folders/MailStore.h"
#include "templates/makers/TemplateMakers.h"

namespace mailer::plugins {

namespace {

// Lets Compress ask a stop token whether it should give up.
class StopUpdater final : public TTaskUpdater {
public:
    explicit StopUpdater(std::stop_token stop) : stop_(std::move(stop)) {}
    bool CheckStop() override { return stop_.stop_requested(); }

private:
    const std::stop_token stop_;
};

// The check of one folder.
class TAVDoctor {
public:
    TAVDoctor(const FolderCheck& check, const AntiVirus& antiVirus, Ref<FolderHandle> folder,
              std::stop_token stop)
        : check_(check),
          antiVirus_(antiVirus),
          help_(antiVirus.Help()),
          folder_(std::move(folder)),
          files_(help_.store->Accounts(), folder_->Account(), help_.store->Context().dataFolder),
          stop_(stop) {}

    void Run() {
        // The numbers are collected before any message is handled, because handling removes
        // messages from this folder and stores cured ones in it. Those added on the way are not in
        // the list and are not visited.
        std::vector<MessageNumber> numbers;
        const Status listed = folder_->OpenBase()->ForEach({}, [&](const MessageRow& row) {
            numbers.push_back(row.Record().number);
            return true;
        });
        check_.folderBegun(folder_->FolderNumber(), numbers.size());
        // If the listing broke off, the numbers found so far are still checked.
        if (!listed) Report(false, listed.error().text);
        for (const MessageNumber number : numbers) {
            if (stop_.stop_requested()) return;
            Check(number);
        }
        if (!check_.compacts || !hasChanged_) return;
        check_.compacting();
        const auto updater = MakeRef<StopUpdater>(stop_);
        // An error after a stop request is taken as the result of the stop and is not logged.
        if (const auto saved = folder_->OpenBase()->Compress(updater.get());
            !saved && !stop_.stop_requested())
            antiVirus_.Log(folder_->Account(), LogLevel::Warning, saved.error().text);
    }

private:
    void Report(bool isInfected, const std::string& text) const {
        antiVirus_.Log(folder_->Account(), LogLevel::Error, text);
        check_.found(folder_->FolderNumber(), isInfected, text);
    }

    void Check(MessageNumber number) {
        const Ref<TMailMessage> stored = folder_->OpenBase()->GetMessage(number).ValueOr({});
        // A message that is gone is still counted, so that the progress can reach the total given
        // to folderBegun.
        if (!stored || !stored->record.Live()) return check_.messageChecked(); // It was deleted meanwhile.
        const CheckOptions options{&files_, !stored->Get(MessageField::IsOurs).empty(), stop_};
        const Result<TRFCMessage> message = ReadStoredMessage(*folder_, number);
        // A message that cannot be read gets a failed verdict, so the infected branch below, which
        // dereferences the message, is reached only with one that was read.
        const Verdict verdict =
            message ? antiVirus_.CheckMessage(*message, options) : Verdict::Failed(message.error().text);
        // After a stop request the check may have been cut short, so its verdict is dropped. A
        // virus that was found is still dealt with.
        if (stop_.stop_requested() && !verdict.IsInfected()) return;
        check_.messageChecked();
        if (verdict.IsInfected())
            Report(true, DescribeInfection(*message, verdict) + " " + Handle(*stored, *message, options));
        else if (!verdict.IsClean())
            Report(false, FormatText(NamedText::MessageUnchecked, DescribeFailure(verdict),
                                     stored->SenderName(), stored->Subject()));
    }

    // Returns what was done.
    std::string Handle(const TMailMessage& stored, const TRFCMessage& message, CheckOptions options) {
        using Action = FolderCheck::Action;
        const MessageNumber number = stored.record.number;
        if (check_.action == Action::Delete) return Outcome(Delete(number), GetLng(Text::MessageDeleted));
        if (check_.action == Action::Quarantine) return Quarantine(number);
        // The cure gets an empty stop token, so that a stop request does not break it off. The
        // options were passed by value, and the caller's stay as they were.
        options.stop = {};
        const auto cured = AVCureMessageStream(antiVirus_.GetCheckers(), message,
                                               check_.action == Action::RemoveParts, options);
        // The reason why the cure failed is put before the outcome of the quarantine, so the
        // report tells both.
        if (!cured) return cured.error().text + " " + Quarantine(number);
        // The old message is deleted only after the cured one has been stored. If storing fails,
        // the folder still has the original.
        if (!StoreBack(stored, cured->file))
            return FormatText(NamedText::CuredNotStored, folder_->DisplayName());
        return Outcome(Delete(number), cured->Describe());
    }

    std::string Outcome(const Status& status, std::string success) {
        // A later failure does not clear the mark, so one successful change is enough for Run to
        // compress the folder.
        hasChanged_ |= bool(status);
        return status ? success : status.error().text;
    }

    Status StoreBack(const TMailMessage& old, DataRef file) const {
        // The other flags describe the text, or its state on a server.
        constexpr std::uint32_t kKept = MessageFlag::Read | MessageFlag::Replied | MessageFlag::Parked |
                                        MessageFlag::Flagged | MessageFlag::Forwarded | MessageFlag::Delayed;
        const auto store = help_.actions->CreateStoreAction(folder_);
        if (!store) return RunAction(store);
        // The copy takes over the marks, memo and tags of the old message. In a server folder it
        // gets no server id, as the old id belongs to the message being replaced.
        store->messages.push_back(
            {.raw = std::move(file),
             .serverId = std::string(folder_->IsServerFolder() ? "" : old.Get(MessageField::ServerId)),
             .flags = old.record.flags & kKept,
             .colour = old.record.colour,
             .memo = old.Memo(),
             .tags = std::string(old.Get(MessageField::Tags)),
             .extra = std::string(old.Get(MessageField::Extra)),
             .received = TimeOf(old.record.received),
             .withoutLocalFiles = false, // Those of a stored message are the program's own.
             .isOurs = !old.Get(MessageField::IsOurs).empty()});
        const ActionResult& result = store->ExecuteAndWait();
        // Storing can succeed and still require the old version to stay. That counts as a failure
        // here, so Handle does not delete the original.
        const bool isReplaced = result.AllDone() && !result.MustKeepOldVersion(old.record.number);
        return isReplaced ? Status() : Error(result.FirstProblem());
    }

    Status Delete(MessageNumber number) const {
        return RunAction(MakeDeleteAction(*help_.store, *help_.actions, folder_, {number},
                                          MailActions::DeleteHow::AsSet, true));
    }

    std::string Quarantine(MessageNumber number) {
        const Ref<FolderHandle> target =
            templates::FindStandardFolder(help_, Ref(&folder_->Account()), StandardFolder::Quarantine, {});
        // When the quarantine folder itself is checked, the message stays where it is and nothing
        // is added to the report.
        if (target == folder_) return {};
        const auto move = target ? help_.actions->CreateMsgCopyAction(folder_, target, {&number, 1},
                                                                      {.move = true, .force = true})
                                 : nullptr;
        // The success text is built before the status is known, so it has to cope with a missing
        // target folder.
        return Outcome(RunAction(move),
                       FormatText(Text::StoredIntoTheFolder, target ? target->DisplayName() : ""));
    }

    const FolderCheck& check_;
    const AntiVirus& antiVirus_;
    const templates::TemplateHelp& help_;
    const Ref<FolderHandle> folder_;
    // Built from help_ and folder_, so it must be declared after them: members are initialised in
    // the order of their declaration.
    const AttachmentFolders files_;
    const std::stop_token stop_;
    bool hasChanged_ = false;
};

}

FolderCheck::Action FolderCheck::DefaultAction(TAVSettings::Action setting) {
    // The index is the number of the setting, so the entries must follow the order of
    // TAVSettings::Action. Settings 1 and 2 both give RemoveParts, and 4 gives Quarantine.
    constexpr Action kBySetting[] = {Action::Cure, Action::RemoveParts, Action::RemoveParts, Action::Delete,
                                     Action::Quarantine};
    return kBySetting[int(setting)];
}

void FolderCheck::Run(const AntiVirus& antiVirus, std::stop_token stop) const {
    // Each folder gets a new TAVDoctor, so a change in one folder does not cause the next one to
    // be compressed.
    for (const Ref<FolderHandle>& folder : folders)
        if (!stop.stop_requested()) TAVDoctor(*this, antiVirus, folder, stop).Run();
}

}
