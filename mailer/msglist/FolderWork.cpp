#include "msglist/FolderWork.h"

#include <QInputDialog>
#include <algorithm>
#include <memory>

#include "msglist/TaskExecProcessor.h"
#include "msglist/TextNames.h"
#include "msglist/selector/TextNames.h"
#include "ui/base/Counts.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

namespace {

bool IsInTrash(const TMailFolder& folder) {
    const TMailFolder* trash = folder.Tree().Trash();
    return trash && folder.IsSelfOrBelow(*trash);
}

}

void FolderWork::Start(std::string_view job, TMailFolder& folder, bool subfolders,
                       const FolderJobSettings& settings, Done done) {
    auto actions = services_.jobs.CreateFolderActions(job, {&folder}, subfolders, settings);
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

void FolderWork::Tell(const FolderJobResult& result) {
    const std::string report = Join(result.report, "\n");
    if (result.problems > 0 && !report.empty())
        ShowMessage(owner_, QString::fromStdString(report), PromptIcon::Warning);
    tell_(report);
}

void FolderWork::Run(std::string_view job, TMailFolder& folder, bool subfolders,
                     const FolderJobSettings& settings) {
    Start(job, folder, subfolders, settings, [this](const FolderJobResult& result) { Tell(result); });
}

void FolderWork::MarkRead(TMailFolder& folder) {
    Confirmations questions(services_.config, services_.prompts);
    bool subfolders = false;
    const std::uint32_t number = folder.Number();
    const bool wanted = folder.IsRoot() ? questions.Confirm(Confirmation::MarkAccountRead, Buttons::YesNo)
                                        : questions.Confirm(Confirmation::MarkFolderRead, Buttons::OkCancel,
                                                            {folder.GetDisplayName()}, &subfolders);
    if (!wanted) return;
    if (TMailFolder* chosen = services_.store.FindFolderByNumber(number)) // the question took its time
        Run(FolderJob::kMarkAllRead, *chosen, subfolders);
}

void FolderWork::Empty(TMailFolder& folder) {
    const TextId question = IsInTrash(folder) ? NamedText::AskEmptyTrash : NamedText::AskEmptyFolder;
    const std::uint32_t number = folder.Number();
    const Answer answer = services_.prompts.Ask({.text = FormatText(question, folder.GetDisplayName()),
                                                 .buttons = Buttons::YesNo,
                                                 .icon = PromptIcon::Warning,
                                                 .preset = Answer::No});
    if (answer != Answer::Yes) return;
    if (TMailFolder* chosen = services_.store.FindFolderByNumber(number))
        Run(chosen->GetCompressAfterEmpty() ? FolderJob::kEmptyCompress : FolderJob::kEmpty, *chosen);
}

void FolderWork::Count(TMailFolder& folder, std::function<void(TMailFolder&, const Content&)> done) {
    const auto content = std::make_shared<Content>();
    FolderJobSettings settings;
    settings.visit = [content](FolderHandle&, const MessageRow& row) {
        ++content->messages;
        if (row.Record().Is(MessageFlag::Parked)) ++content->parked;
        return true;
    };
    Start(FolderJob::kScanFilter, folder, true, settings,
          [this, content, done, number = folder.Number()](const FolderJobResult& result) {
              if (result.problems > 0 || result.stopped) return Tell(result); // nobody knows what is in it
              if (TMailFolder* counted = services_.store.FindFolderByNumber(number)) done(*counted, *content);
          });
}

void FolderWork::Delete(TMailFolder& folder) {
    if (!FolderTree::CanBeDeleted(folder))
        return ShowMessage(owner_, Lng(Text::CannotDeleteASystemFolder), PromptIcon::Error);
    if (folder.HasMessageBase() || !folder.Subfolders().empty())
        return Count(folder, [this](TMailFolder& counted, const Content& content) { Ask(counted, content); });
    Ask(folder, {});
}

void FolderWork::Ask(TMailFolder& folder, const Content& content) {
    const std::string name = folder.GetDisplayName();
    if (content.parked > 0)
        return ShowMessage(owner_, QString::fromStdString(FormatText(NamedText::FolderHoldsParked, name)),
                           PromptIcon::Error);
    Prompt question{.caption = GetLng(Text::DeleteFolder),
                    .text = FormatText(NamedText::AskDeleteFolder, name),
                    .buttons = Buttons::YesNo,
                    .icon = PromptIcon::Question,
                    .preset = Answer::No};
    const bool toTrash =
        content.messages > 0 && !IsInTrash(folder) && folder.Tree().TrashTarget().folder != nullptr;
    if (toTrash) {
        question.text =
            FormatText(NamedText::AskDeleteFolderToTrash, name, CountText(content.messages).toStdString());
        question.checkText = GetLng(NamedText::DeleteForGood);
    } else if (content.messages > 0) {
        question.text =
            FormatText(NamedText::AskDeleteFolderForGood, name, CountText(content.messages).toStdString());
        question.icon = PromptIcon::Warning;
    }
    const std::uint32_t number = folder.Number();
    bool forGood = !toTrash;
    if (services_.prompts.Ask(question, forGood) != Answer::Yes) return;
    TMailFolder* chosen = services_.store.FindFolderByNumber(number); // the question took its time
    if (!chosen) return;
    if (forGood) return Remove(*chosen);
    Start(FolderJob::kEmpty, *chosen, true, {.deleteHow = MailActions::DeleteHow::ToTrash},
          [this, number](const FolderJobResult& result) {
              TMailFolder* emptied = services_.store.FindFolderByNumber(number);
              if (!emptied) return;
              // What could not be moved, and what came meanwhile, keeps the folder.
              Count(*emptied, [this, result](TMailFolder& left, const Content& rest) {
                  if (rest.messages == 0 && result.problems == 0 && !result.stopped) return Remove(left);
                  const std::string text = FormatText(NamedText::FolderKept, left.GetDisplayName(),
                                                      CountText(rest.messages).toStdString());
                  ShowMessage(owner_, QString::fromStdString(text + "\n\n" + Join(result.report, "\n")),
                              PromptIcon::Warning);
              });
          });
}

void FolderWork::Remove(TMailFolder& folder) {
    const std::string name = folder.GetDisplayName();
    if (Check(folder.Tree().Remove(folder))) tell_(FormatText(NamedText::FolderDeleted, name));
}

bool FolderWork::Check(const Status& done) {
    if (!done) ShowMessage(owner_, QString::fromStdString(done.error().text), PromptIcon::Error);
    return bool(done);
}

TMailFolder* FolderWork::Create(TMailFolder& parent) {
    const std::uint32_t number = parent.Number();
    for (QString name;;) {
        bool accepted = false;
        name = QInputDialog::getText(owner_, Lng(NamedText::NewFolderCaption), Lng(NamedText::NewFolderName),
                                     QLineEdit::Normal, name, &accepted);
        TMailFolder* place = services_.store.FindFolderByNumber(number);
        if (!accepted || !place || name.trimmed().isEmpty()) return nullptr;
        const auto made = place->Tree().Add(*place, name.trimmed().toStdString());
        if (made) return *made;
        Check(made.error());
    }
}

namespace {

// Where a folder stands among its neighbours.
struct Place {
    TMailFolder* parent;
    std::size_t index, count;

    explicit Place(const TMailFolder& folder) : parent(folder.Parent()), index(0), count(0) {
        if (!parent) return;
        count = parent->Subfolders().size();
        index = static_cast<std::size_t>(std::ranges::find(parent->Subfolders(), &folder) -
                                         parent->Subfolders().begin());
    }
};

// Accounts and common folders have an order of their own.
std::optional<std::size_t> FindTopEntry(const std::vector<MailStore::TopEntry>& order,
                                        const TMailFolder& folder) {
    for (std::size_t i = 0; i < order.size(); ++i) {
        const auto* account = std::get_if<Ref<TUser>>(&order[i]);
        const bool isIt = account ? folder.IsRoot() && account->get() == &folder.Account()
                                  : std::get<TMailFolder*>(order[i]) == &folder;
        if (isIt) return i;
    }
    return std::nullopt;
}

}

bool FolderWork::CanMove(const TMailFolder& folder, Direction direction) const {
    const bool sideways = direction == Direction::Up || direction == Direction::Down;
    if (sideways) {
        const auto order = services_.store.GetOrder();
        if (const auto top = FindTopEntry(order, folder))
            return direction == Direction::Up ? *top > 0 : *top + 1 < order.size();
    }
    const Place place(folder);
    if (!place.parent) return false;
    switch (direction) {
        case Direction::Up:
            return place.index > 0;
        case Direction::Down:
            return place.index + 1 < place.count;
        case Direction::In:
            return place.index > 0 && FolderTree::CanBeDeleted(folder);
        case Direction::Out:
            return place.parent->Parent() != nullptr;
    }
    return false;
}

bool FolderWork::Move(TMailFolder& folder, Direction direction) {
    if (!CanMove(folder, direction)) return false;
    const bool sideways = direction == Direction::Up || direction == Direction::Down;
    if (sideways) {
        auto order = services_.store.GetOrder();
        if (const auto top = FindTopEntry(order, folder)) {
            std::swap(order[*top], order[direction == Direction::Up ? *top - 1 : *top + 1]);
            return Check(services_.store.SetOrder(order));
        }
    }
    const Place place(folder);
    const auto move = [&](TMailFolder& parent, std::size_t index) {
        const auto moved = folder.Tree().Move(folder, parent, index);
        return Check(moved ? Status() : Status(moved.error()));
    };
    switch (direction) {
        case Direction::Up:
            return move(*place.parent, place.index - 1);
        case Direction::Down:
            return move(*place.parent, place.index + 1);
        case Direction::In:
            return move(*place.parent->Subfolders()[place.index - 1], FolderTree::kAtEnd);
        case Direction::Out:
            return move(*place.parent->Parent(), Place(*place.parent).index + 1);
    }
    return false;
}

}
