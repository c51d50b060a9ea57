#include "viewer/MessagePreview.h"

#include <QKeyEvent>
#include <algorithm>

#include "store/folders/MailStore.h"
#include "ui/shell/RunInBackground.h"
#include "ui/shell/Selection.h"
#include "viewer/FindBar.h"
#include "viewer/HeaderPane.h"

namespace mailer::viewer {
namespace {

// Longer than the interval at which a held key repeats.
constexpr std::chrono::milliseconds kRest(70);

bool IsLastViewedIn(const TMailFolder& folder, MessageId message) {
    return folder.Get(FolderProperty::FocusedNumber) == message.number + 1;
}

}

MessagePreview::MessagePreview(ViewerEnvironment& environment, Place place, Selection& selection,
                               TPropertyCollection& listCommands, TPropertyCollection& commands)
    : services_(environment.services),
      selection_(selection),
      frame_(new TMsgViewFrame(environment, place, listCommands, commands)) {
    frame_->installEventFilter(this);
    frame_->selectedMessage = [this] { return wanted_; };
    frame_->listedFolder = [this] { return selection_.Folder(); };
    restTimer_.setSingleShot(true);
    connect(&restTimer_, &QTimer::timeout, this, &MessagePreview::Load);
    watchers_ = {
        selection.messagesChanged.Watch([this] { FollowSelection(); }),
        frame_->messageShown.Watch([this] { MessageShown(); }),
        services_.store.Changes().Watch([this](const FolderChange& change) { FolderChanged(change); })};
    FollowSelection();
}

MessagePreview::~MessagePreview() { delete frame_; }

MessageId MessagePreview::ShownMessage() const {
    return frame_ && frame_->isVisible() && frame_->ShownMessage() == wanted_ ? wanted_ : MessageId();
}

std::string MessagePreview::SelectedText() const {
    return ShownMessage() ? frame_->GetQuotableSelection() : "";
}

bool MessagePreview::ScrollText(Scroll scroll) {
    return ShownMessage() && frame_->ActiveViewer() && frame_->ActiveViewer()->Scroll(scroll);
}

void MessagePreview::FollowSelection() {
    const MessageId focused = selection_.FocusedMessage();
    if (!frame_ || focused == wanted_) return;
    if (focused.folder != wanted_.folder) KeepPosition();
    wanted_ = focused;
    const bool isMoving = sinceMove_.isValid() && sinceMove_.elapsed() < kRest.count();
    if (!focused || !isMoving) {
        Load();
    } else {
        frame_->CancelLoad();
        restTimer_.start(kRest);
    }
    if (focused) sinceMove_.start();
}

void MessagePreview::Load() {
    restTimer_.stop();
    if (frame_) frame_->LoadMessage(frame_->isVisible() ? wanted_ : MessageId());
}

void MessagePreview::MessageShown() {
    // A search folder remembers a message of its own.
    const TMailFolder* selected = selection_.Folder();
    const std::uint32_t keeper = selected && selected->IsVirtual() ? selected->Number() : wanted_.folder;
    const bool isEntered = std::exchange(keeper_, keeper) != keeper;
    TMailFolder* folder = isEntered ? services_.store.FindFolderByNumber(keeper) : nullptr;
    if (const int position = folder ? folder->Get(FolderProperty::ReadingPosition) : -1; position > 0) {
        if (IsLastViewedIn(*folder, wanted_) && frame_->ActiveViewer())
            frame_->ActiveViewer()->SetTextPosition(position);
        folder->Set(FolderProperty::ReadingPosition, -1); // From now on it would be out of date.
    }
    if (ShownMessage()) shown.Notify(wanted_);
}

void MessagePreview::KeepPosition() {
    TMailFolder* folder = services_.store.FindFolderByNumber(std::exchange(keeper_, 0));
    if (!frame_ || !folder || frame_->ShownMessage() != wanted_ || !IsLastViewedIn(*folder, wanted_)) return;
    folder->Set(FolderProperty::ReadingPosition,
                frame_->ActiveViewer() ? frame_->ActiveViewer()->GetTextPosition() : -1);
}

// The header follows the message's tags. A message that was partly on its server is loaded again when more of
// it has arrived.
void MessagePreview::FolderChanged(const FolderChange& change) {
    if (!frame_ || !wanted_ || change.folder != wanted_.folder) return;
    if (!change.messages.everything && !std::ranges::count(change.messages.changed, wanted_.number)) return;
    if (frame_->FailedMessage() == wanted_) return LoadIfFetched();
    if (!ShownMessage()) return;
    const Ref<TMsgContent> content = frame_->Content();
    const auto read = [folder = content->folder, number = wanted_.number] {
        return folder->OpenBase()->GetMessage(number).ValueOr(nullptr);
    };
    RunInBackground(services_.executor, this, read, [this, content](const Result<Ref<TMailMessage>>& found) {
        const Ref<TMailMessage> now = found ? *found : nullptr;
        if (!now || !ShownMessage() || frame_->Content() != content) return;
        if (!content->record.Complete() &&
            (now->record.flags ^ content->record.flags) & MessageFlag::Incomplete)
            return Load();
        if (content->tags == now->Get(MessageField::Tags)) return;
        content->tags = now->Get(MessageField::Tags);
        frame_->Header().ShowMessage();
    });
}

// The text of a message that could not be fetched may have arrived since then.
void MessagePreview::LoadIfFetched() {
    const Ref<FolderHandle> folder = services_.store.FindHandle(wanted_.folder);
    if (!folder) return;
    const auto isFetched = [folder, number = wanted_.number] {
        const auto record = folder->OpenBase()->GetRecord(number);
        return record && !record->Is(MessageFlag::NoBody | MessageFlag::HeaderOnly);
    };
    RunInBackground(
        services_.executor, this, isFetched, [this, message = wanted_](const Result<bool>& fetched) {
            if (fetched && *fetched && frame_ && message == wanted_ && frame_->FailedMessage() == message)
                Load();
        });
}

bool MessagePreview::eventFilter(QObject*, QEvent* event) {
    // Esc in the text closes an open find bar, before it can mean anything to the window.
    const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::ShortcutOverride;
    if (isKey && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape && frame_->Finder().isVisible()) {
        event->accept();
        if (event->type() == QEvent::KeyPress) frame_->Finder().SetWanted(false);
        return true;
    }
    if (event->type() == QEvent::Show && !event->spontaneous() && frame_->ShownMessage() != wanted_)
        restTimer_.start(0);
    return false;
}

}
