#include "msglist/FolderWork.h"

#include <algorithm>
#include <memory>
#include <set>

#include "core/CountText.h"
#include "core/NameSome.h"
#include "core/OneLine.h"
#include "imap/folders/ImapFolder.h"
#include "msglist/TextNames.h"
#include "msglist/selector/NewFolder.h"
#include "store/actions/RunningMoves.h"
#include "store/config/Settings.h"
#include "store/msgbase/ExpectedBases.h"
#include "store/sounds/Sounds.h"
#include "ui/base/Counts.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/ChoiceQuestion.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/TaskExecProcessor.h"

namespace mailer {

namespace {

bool IsInTrash(const TMailFolder& folder) {
    const TMailFolder* trash = folder.Tree().Trash();
    return trash && folder.IsSelfOrBelow(*trash);
}

// Asking for the Trash creates a missing one. A question must not do that, because the user may cancel.
bool IsTrashYetToBeMade(const TMailFolder& folder) {
    const TUser& account = folder.Account();
    const bool isTrashOnServer =
        account.GetProtocol() == MailProtocol::Imap && account.Get(AccountProperty::ImapServerTrash);
    return !folder.Tree().Trash() && !isTrashOnServer;
}

// Returns a sentence that says where deleted messages of the folder go.
std::string DescribeDeletion(const TMailFolder& folder, bool alternative) {
    namespace A = AccountProperty;
    namespace F = FolderProperty;
    const std::int32_t mode = folder.Get(F::OwnDeletion)
                                  ? folder.Get(alternative ? F::AltDeleteMode : F::DeleteMode)
                                  : folder.Account().Get(alternative ? A::AltDeleteMode : A::DeleteMode);
    if (DeleteMode(mode) == DeleteMode::ToTrash && IsTrashYetToBeMade(folder))
        return FormatText(NamedText::DuplicatesGoTo, GetLng(Text::Trash));
    const TMailFolder* target = folder.GetDeleteTarget(alternative).folder;
    return target ? FormatText(NamedText::DuplicatesGoTo, OnOneLine(target->GetDisplayName()))
                  : GetLng(NamedText::DuplicatesAreDeleted);
}

enum class Deletion { ToTrash, Wipe, LeaveFiles };

// A virtual folder may have real subfolders, whose messages need the full question.
bool HoldsOnlyViews(const TMailFolder& folder) {
    return folder.IsVirtual() && std::ranges::all_of(folder.Subfolders(), [](const TMailFolder* below) {
               return HoldsOnlyViews(*below);
           });
}

std::optional<Deletion> AskAboutView(UserPrompts& prompts, const TMailFolder& folder) {
    const Answer answer = prompts.Ask(
        {.text = FormatText(Text::OKToDeleteTheVirtual, OnOneLine(folder.GetDisplayPath(), kMostPathBytes)),
         .buttons = Buttons::YesNo,
         .icon = PromptIcon::Question,
         .preset = Answer::No});
    return answer == Answer::Yes ? std::optional(Deletion::Wipe) : std::nullopt;
}

std::optional<Deletion> ConfirmFolderDelete(QWidget* owner, const TMailFolder& folder, int messages,
                                            const std::vector<std::string>& rules) {
    const TextId count =
        folder.Subfolders().empty() ? NamedText::FolderHoldsCount : NamedText::FolderAndBelowHoldCount;
    ChoiceQuestion question{.name = "DelFolderConfirm",
                            .caption = Lng(NamedText::DeleteFolderCaption),
                            .text = Lng(NamedText::AskDeleteFolder, OnOneLine(folder.GetDisplayName())) +
                                    "\n\n" + Lng(count, MessageCountText(messages))};
    if (!rules.empty()) question.text += "\n\n" + Lng(NamedText::FolderUsedByRules, NameSome(rules));
    std::vector<Deletion> ways;
    const auto offer = [&](Deletion way, TextId caption) {
        ways.push_back(way);
        question.choices += Lng(caption);
    };
    // What a server no longer has cannot be moved there.
    const bool isMissing = imap::GetPresence(folder) == imap::Mailbox::Presence::Missing;
    const bool hasTrash =
        !IsInTrash(folder) && !isMissing && (folder.Tree().Trash() || IsTrashYetToBeMade(folder));
    if (hasTrash) offer(Deletion::ToTrash, NamedText::DeleteFolderToTrash);
    offer(Deletion::Wipe, NamedText::DeleteFolderWipe);
    if (!folder.IsImap()) offer(Deletion::LeaveFiles, NamedText::DeleteFolderLeaveFiles);
    if (!hasTrash) question.preset = static_cast<int>(ways.size()) - 1;
    const std::optional<int> chosen = AskWithChoices(owner, question);
    return chosen ? std::optional(ways[*chosen]) : std::nullopt;
}

}

void FolderWork::Start(std::string_view job, TMailFolder& folder, bool subfolders,
                       const FolderJobSettings& settings, Done done) {
    Start(services_.jobs.CreateFolderActions(job, {&folder}, subfolders, settings), std::move(done));
}

void FolderWork::Start(Actions actions, Done done) {
    if (!actions) {
        Check(actions.error());
        return;
    }
    const TTaskExecProcessor progress(owner_);
    const auto finish = [progress, owner = owner_, done = std::move(done)](const FolderJobResult& result) {
        progress.Finish();
        if (owner) done(result);
    };
    services_.jobs.Run(std::move(*actions), finish, progress.Updater());
}

// The status bar shows the totals over all folders. Problems need a window.
void FolderWork::ShowResult(std::string_view job, const FolderJobResult& result) {
    using namespace FolderJob;
    if (result.problems > 0 && !result.report.empty())
        ShowMessage(owner_, QString::fromStdString(Join(result.report, "\n")), PromptIcon::Warning);
    std::vector<std::string> sentences;
    if (result.removed > 0 && (job == kPurge || job == kPurgeCompress))
        sentences.push_back(FormatText(NamedText::FolderWorkPurged, FormatCount(result.removed)));
    if (result.removed > 0 && job == kUndupe)
        sentences.push_back(FormatText(NamedText::FolderWorkDuplicates, FormatCount(result.removed)));
    if (result.bytesGained > 0)
        sentences.push_back(FormatText(
            NamedText::FolderWorkReleased,
            FormatCount(std::max<std::uint64_t>(1, static_cast<std::uint64_t>(result.bytesGained) / 1024))));
    const bool isQuiet = result.problems > 0 || result.stopped || job == kEmpty || job == kEmptyCompress ||
                         job == kMarkAllRead;
    if (sentences.empty() && !isQuiet) sentences.push_back(GetLng(NamedText::FolderWorkNothing));
    if (!sentences.empty()) showStatus_(Join(sentences, ". "));
}

void FolderWork::Run(std::string_view job, TMailFolder& folder, bool subfolders) {
    Start(job, folder, subfolders, {.confirmPurge = AskBeforePurge(services_.prompts)},
          [this, job](const FolderJobResult& result) { ShowResult(job, result); });
}

void FolderWork::MarkRead(TMailFolder& folder) {
    Confirmations questions(services_.config, services_.prompts);
    const std::uint32_t number = folder.Number();
    const bool isAccount = folder.IsRoot(), offersSubfolders = !isAccount && !folder.Subfolders().empty();
    bool subfolders = services_.settings.Get<"Mark Subfolders As Read">();
    // What arrives while the question is open stays unread. A virtual folder lists its messages right here.
    const FolderJobSettings settings{.newest =
                                         services_.jobs.NoteNewest(folder, isAccount || offersSubfolders)};
    const auto create = [&](bool withSubfolders) {
        return services_.jobs.CreateFolderActions(FolderJob::kMarkAllRead, {&folder}, withSubfolders,
                                                  settings);
    };
    Actions alone = create(isAccount), all = offersSubfolders ? create(true) : alone;
    const bool wanted = isAccount ? questions.Confirm(Confirmation::MarkAccountRead, Buttons::YesNo)
                                  : questions.Confirm(Confirmation::MarkFolderRead, Buttons::OkCancel,
                                                      {OnOneLine(folder.GetDisplayName())},
                                                      offersSubfolders ? &subfolders : nullptr);
    if (!wanted) return;
    services_.settings.Set<"Mark Subfolders As Read">(subfolders);
    if (!services_.store.FindFolderByNumber(number)) return;
    Start(std::move(subfolders ? all : alone),
          [this](const FolderJobResult& result) { ShowResult(FolderJob::kMarkAllRead, result); });
}

void FolderWork::Empty(TMailFolder& folder) {
    const TextId question = folder.GetStandardFolder() == StandardFolder::Outbox ? NamedText::AskEmptyOutbox
                            : IsInTrash(folder)                                  ? NamedText::AskEmptyTrash
                                                                                 : NamedText::AskEmptyFolder;
    const std::uint32_t number = folder.Number();
    // What is marked as deleted in a server's Trash is not counted.
    const std::int32_t total = folder.GetCounts().total;
    const QString count = total > 0 ? Lng(NamedText::FolderHoldsCount, MessageCountText(total)) : QString();
    // What a virtual folder lists is deleted as its own folders have it, which may differ.
    const std::string where =
        folder.IsVirtual() || IsInTrash(folder) ? std::string() : ' ' + DescribeDeletion(folder, false);
    const std::string_view job =
        folder.GetCompressAfterEmpty() ? FolderJob::kEmptyCompress : FolderJob::kEmpty;
    // What arrives while the question is open stays. A virtual folder lists its messages when its job is
    // created. For any other, that would create a missing Trash, even if the user cancels.
    const FolderJobSettings settings{.newest = services_.jobs.NoteNewest(folder, false)};
    const auto create = [&](TMailFolder& emptied) {
        return services_.jobs.CreateFolderActions(job, {&emptied}, false, settings);
    };
    std::optional<Actions> actions;
    if (folder.IsVirtual()) actions = create(folder);
    const Answer answer =
        services_.prompts.Ask({.text = FormatText(question, OnOneLine(folder.GetDisplayName())) +
                                       (total > 0 ? "\n\n" : "") + count.toStdString() + where,
                               .buttons = Buttons::OkCancel,
                               .icon = PromptIcon::Warning,
                               .preset = Answer::Cancel});
    TMailFolder* emptied = services_.store.FindFolderByNumber(number);
    if (answer != Answer::Ok || !emptied) return;
    Start(actions ? std::move(*actions) : create(*emptied),
          [this, job](const FolderJobResult& result) { ShowResult(job, result); });
}

void FolderWork::RemoveDuplicates(TMailFolder& folder) {
    Start(FolderJob::kUndupe, folder, false, {.onlyCounts = true},
          [this, number = folder.Number()](const FolderJobResult& result) {
              TMailFolder* searched = services_.store.FindFolderByNumber(number);
              if (!searched || result.duplicates == 0 || result.stopped)
                  return ShowResult(FolderJob::kUndupe, result);
              const std::string count =
                  MessageCountText(static_cast<std::int64_t>(result.duplicates)).toStdString();
              const std::string where = DescribeDeletion(*searched, searched->PurgesByAlternative());
              const Answer answer =
                  services_.prompts.Ask({.text = FormatText(NamedText::AskRemoveDuplicates, count,
                                                            OnOneLine(searched->GetDisplayName())) +
                                                 "\n\n" + where,
                                         .buttons = Buttons::OkCancel,
                                         .icon = PromptIcon::Question,
                                         .preset = Answer::Cancel});
              if (answer != Answer::Ok) return;
              if (TMailFolder* chosen = services_.store.FindFolderByNumber(number))
                  Run(FolderJob::kUndupe, *chosen);
          });
}

bool FolderWork::Content::HasMoreThan(const Content& before) const {
    return std::ranges::any_of(newest, [&](const auto& folder) {
        const auto known = before.newest.find(folder.first);
        return known == before.newest.end() || known->second < folder.second;
    });
}

void FolderWork::Count(TMailFolder& folder, std::function<void(TMailFolder&, const Content&)> done) {
    const auto content = std::make_shared<Content>();
    FolderJobSettings settings;
    settings.visit = [content](FolderHandle& visited, const MessageRow& row) {
        ++content->messages;
        MessageNumber& newest = content->newest[visited.FolderNumber()];
        newest = std::max(newest, row.Record().number);
        if (row.Record().Is(MessageFlag::Parked)) ++content->parked;
        return true;
    };
    Start(FolderJob::kScanFilter, folder, true, settings,
          [this, content, done, number = folder.Number()](const FolderJobResult& result) {
              if (result.problems > 0 || result.stopped) // The content is unknown.
                  return ShowResult(FolderJob::kScanFilter, result);
              if (TMailFolder* counted = services_.store.FindFolderByNumber(number)) done(*counted, *content);
          });
}

void FolderWork::Delete(TMailFolder& folder) {
    if (!FolderTree::CanBeDeleted(folder))
        return ShowMessage(owner_, Lng(Text::CannotDeleteASystemFolder), PromptIcon::Error);
    if (IsMovingMail(folder)) return;
    const Status available =
        folder.Handle()->HasBase() ? CheckExpectedBase(folder.Handle()->BaseFile()) : Status();
    if (!available && !folder.IsImap()) {
        const std::uint32_t number = folder.Number();
        Prompt question{.text = available.error().text + "\n\n" +
                                FormatText(NamedText::AskForgetFolder, OnOneLine(folder.GetDisplayName())),
                        .buttons = Buttons::YesNo,
                        .icon = PromptIcon::Warning,
                        .preset = Answer::No};
        if (const auto rules = services_.findRules ? services_.findRules(folder) : std::vector<std::string>();
            !rules.empty())
            question.text += "\n\n" + FormatText(NamedText::FolderUsedByRules, NameSome(rules));
        const Answer answer = services_.prompts.Ask(question);
        TMailFolder* chosen = services_.store.FindFolderByNumber(number);
        if (answer == Answer::Yes && chosen) Remove(*chosen, FolderTree::Files::Keep);
        return;
    }
    if (!folder.IsVirtual() || !folder.Subfolders().empty())
        return Count(folder, [this](TMailFolder& counted, const Content& content) { Ask(counted, content); });
    Ask(folder, {});
}

void FolderWork::Ask(TMailFolder& folder, const Content& content) {
    const std::string name = OnOneLine(folder.GetDisplayName());
    if (content.parked > 0)
        return ShowMessage(owner_, QString::fromStdString(FormatText(NamedText::FolderHoldsParked, name)),
                           PromptIcon::Error);
    const std::uint32_t number = folder.Number();
    const std::optional<Deletion> how =
        HoldsOnlyViews(folder) ? AskAboutView(services_.prompts, folder) : [&] {
            Play("ConfirmFolderDelete");
            return ConfirmFolderDelete(
                owner_, folder, content.messages,
                services_.findRules ? services_.findRules(folder) : std::vector<std::string>());
        }();
    TMailFolder* chosen = services_.store.FindFolderByNumber(number);
    if (!how || !chosen) return;
    if (*how == Deletion::LeaveFiles) return Remove(*chosen, FolderTree::Files::Keep);
    const auto wipe = [this](TMailFolder& wiped) {
        Play("ActionFolderDeleteWipe");
        Remove(wiped);
    };
    if (*how == Deletion::ToTrash) {
        const auto remove = [this, owner = owner_, number] {
            TMailFolder* allowed = owner ? services_.store.FindFolderByNumber(number) : nullptr;
            if (!allowed) return;
            Play("ActionFolderDeleteTrash");
            MoveToTrashAndRemove(*allowed);
        };
        // A shared folder that the user may not delete must keep its messages, too.
        ServerFolderCommands* server = ServerCommandsFor(*chosen);
        server ? server->CheckDeletion(*chosen, remove) : remove();
    } else if (HoldsOnlyViews(*chosen)) {
        wipe(*chosen);
    } else {
        // What has arrived while the question was open would be lost for good, so the user is asked again.
        Count(*chosen, [this, wipe, content](TMailFolder& counted, const Content& now) {
            now.HasMoreThan(content) ? Ask(counted, now) : wipe(counted);
        });
    }
}

void FolderWork::MoveToTrashAndRemove(TMailFolder& folder) {
    const std::uint32_t number = folder.Number();
    Start(FolderJob::kEmpty, folder, true, {.deleteHow = MailActions::DeleteHow::ToTrash},
          [this, number](const FolderJobResult& result) {
              TMailFolder* emptied = services_.store.FindFolderByNumber(number);
              if (!emptied) return;
              // The folder stays if messages could not be moved or have arrived meanwhile.
              Count(*emptied, [this, result](TMailFolder& left, const Content& rest) {
                  if (rest.messages == 0 && result.problems == 0 && !result.stopped) return Remove(left);
                  const std::string text = FormatText(NamedText::FolderKept, left.GetDisplayName(),
                                                      CountText(rest.messages).toStdString());
                  ShowMessage(owner_, QString::fromStdString(text + "\n\n" + Join(result.report, "\n")),
                              PromptIcon::Warning);
              });
          });
}

// Messages on their way to another folder would be lost, and so would those that are about to arrive.
bool FolderWork::IsMovingMail(TMailFolder& folder) {
    std::set<std::uint32_t> numbers;
    for (const TMailFolder* each : folder.Tree().All())
        if (each->IsSelfOrBelow(folder)) numbers.insert(each->Number());
    if (!HasRunningMoves(numbers)) return false;
    ShowMessage(owner_, Lng(NamedText::FolderMovesMail, OnOneLine(folder.GetDisplayName())),
                PromptIcon::Warning);
    return true;
}

void FolderWork::Remove(TMailFolder& folder, FolderTree::Files files) {
    if (IsMovingMail(folder)) return; // Much may have happened during the questions.
    if (services_.removing) services_.removing(folder);
    if (ServerFolderCommands* server = ServerCommandsFor(folder)) return server->Delete(folder);
    const std::string name = folder.GetDisplayName();
    if (Check(folder.Tree().Remove(folder, files))) showStatus_(FormatText(NamedText::FolderDeleted, name));
}

void FolderWork::FindLostFolders(TUser& account) {
    FolderTree& tree = services_.store.Folders(account);
    if (ServerFolderCommands* server = ServerCommandsFor(tree.Root())) {
        const Ref<TUser> kept(&account);
        const Prompt question{.text = GetLng(NamedText::AskResetFolderList),
                              .buttons = Buttons::YesNo,
                              .icon = PromptIcon::Warning,
                              .preset = Answer::No};
        if (services_.prompts.Ask(question) == Answer::Yes) server->ResetFolderList(*kept);
        return;
    }
    const Result<int> found = tree.RestoreLostFolders();
    found ? ShowMessage(owner_, Lng(NamedText::LostFoldersFound, *found)) : ShowError(owner_, found.error());
}

void FolderWork::Play(std::string_view sound) const {
    if (services_.sounds) services_.sounds->Play(sound);
}

bool FolderWork::Check(const Status& done) {
    if (!done) ShowMessage(owner_, QString::fromStdString(done.error().text), PromptIcon::Error);
    return bool(done);
}

}
