/*
 * Keeps at most one quick reply per message frame in step with the message on display. A change of
 * the shown message or of a folder's settings and the end of a frame all lead to Update, which
 * creates, shows, hides or resets the reply. A text that has to give way moves to unsent_, and
 * Update hands it to a reply again once a frame shows its message. Texts are lost with the object
 * unless TakeAll is called before.
 */
#include "editor/quickreply/QuickReplyPanes.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <utility>

#include "store/actions/MailActions.h"
#include "store/folders/MailStore.h"
#include "ui/shell/Services.h"
#include "viewer/ViewFrame.h"

namespace mailer::editor {

namespace {

constexpr std::int32_t kShow = 1;

bool IsOffered(const TMailFolder* folder) {
    return folder && folder->Get(FolderProperty::QuickReply) == kShow;
}

bool IsOffered(const viewer::TMsgViewFrame& frame) {
    const bool hasPlace =
        frame.GetPlace() == viewer::Place::MainForm || frame.GetPlace() == viewer::Place::FolderView;
    if (!hasPlace || frame.IsShowOnly() || !frame.ShownMessage() || !frame.listedFolder) return false;
    return IsOffered(frame.listedFolder());
}

}

QuickReplyPanes::QuickReplyPanes(Services& services, viewer::ViewerEnvironment& viewers)
    : services_(services) {
    for (viewer::TMsgViewFrame* frame : viewers.frames) Serve(*frame);
    watchers_ = {viewers.frameCreated.Watch([this](viewer::TMsgViewFrame& frame) { Serve(frame); }),
                 services.store.Changes().Watch([this](const FolderChange& change) {
                     if (change.settings)
                         for (Pane& pane : panes_) Update(pane);
                 })};
    UpdateAllSoon(); // A frame may already show the message of the previous run.
}

QuickReplyPanes::~QuickReplyPanes() {
    for (const Pane& pane : panes_) delete pane.reply.data();
}

void QuickReplyPanes::Serve(viewer::TMsgViewFrame& frame) {
    if (frame.GetPlace() == viewer::Place::Inplace) return;
    // The watcher below keeps the address of this element, so panes_ must be a container that
    // never moves its elements when others come or go.
    Pane& pane = panes_.emplace_back(&frame);
    // This also tells when nothing is on display any more.
    pane.shownWatcher = frame.partChanged.Watch([this, &pane] { Update(pane); });
    connect(&frame, &QObject::destroyed, this, &QuickReplyPanes::Remove);
}

// The frame's controls still exist when it reports its end.
void QuickReplyPanes::Remove(const QObject* frame) {
    const auto pane = std::ranges::find_if(panes_, [&](const Pane& each) { return each.frame == frame; });
    if (pane == panes_.end()) return;
    // The text must be taken before the pane is erased, because the pointer to the reply goes with
    // it.
    KeepUnsent(*pane);
    panes_.erase(pane);
    UpdateAllSoon();
}

// The message of a closed window may be on display in another one.
void QuickReplyPanes::UpdateAllSoon() {
    const auto update = [this] {
        for (Pane& pane : panes_) Update(pane);
    };
    // The call is queued, so it runs only after control is back in the event loop. Qt drops it if
    // this object is destroyed first.
    QMetaObject::invokeMethod(this, update, Qt::QueuedConnection);
}

void QuickReplyPanes::KeepUnsent(const Pane& pane) {
    if (pane.reply && pane.reply->HasUnsent()) unsent_.push_back(pane.reply->TakeUnsent());
}

MessageId QuickReplyPanes::Find(MessageId message) const {
    const auto place = services_.actions.Tracker()->Follow({message.folder, message.number});
    return place ? MessageId{place->folder, place->number} : MessageId();
}

void QuickReplyPanes::Update(Pane& pane) {
    viewer::TMsgViewFrame& frame = *pane.frame;
    const MessageId shown = frame.ShownMessage();
    // Something else may have taken the message away. The user writes on until another one is shown.
    if (!shown && pane.reply && pane.reply->IsActive()) return;
    const bool isOffered = IsOffered(frame);
    if (pane.reply && pane.reply->IsActive() && (!isOffered || pane.reply->Message() != shown)) {
        // KeepUnsent leaves a reply without a text as it is, so it may still be active afterwards.
        // Only an inactive reply gets past the test below and can receive the text of the new
        // message.
        KeepUnsent(pane);
        if (pane.reply->IsActive()) pane.reply->SetActive(false);
    }
    if (pane.reply) pane.reply->setVisible(isOffered);
    if (!isOffered) return;
    if (!pane.reply) {
        pane.reply = new TFrQreply(services_, [&frame] {
            return TFrQreply::Original{frame.ShownMessage(), frame.Content(),
                                       QString::fromStdString(frame.GetQuotableSelection())};
        });
        frame.AddBelow(*pane.reply);
    }
    if (pane.reply->IsActive()) return;
    // Find returns an empty id for a message that is gone, which cannot equal the shown one here.
    // Of several texts for one message the first is resumed, and the others wait for a later
    // update.
    const auto unsent = std::ranges::find_if(
        unsent_, [&](const TFrQreply::Unsent& each) { return Find(each.message) == shown; });
    if (unsent != unsent_.end()) {
        pane.reply->Resume(*unsent);
        unsent_.erase(unsent);
    }
}

bool QuickReplyPanes::HasUnsent() const {
    return !unsent_.empty() || std::ranges::any_of(panes_, [](const Pane& pane) {
        return pane.reply && pane.reply->HasUnsent();
    });
}

void QuickReplyPanes::Keep(TFrQreply::Unsent unsent) {
    unsent_.push_back(std::move(unsent));
    UpdateAllSoon();
}

std::vector<TFrQreply::Unsent> QuickReplyPanes::TakeLost() {
    const auto isLost = [this](const TFrQreply::Unsent& each) {
        const MessageId place = Find(each.message);
        return !place || !IsOffered(services_.store.FindFolderByNumber(place.folder));
    };
    // Texts to keep move to the front and both parts stay in order. Of A (kept), B (lost) and C
    // (kept), B is returned and A, C remain.
    const auto lost = std::ranges::stable_partition(unsent_, std::not_fn(isLost));
    std::vector<TFrQreply::Unsent> taken(std::move_iterator(lost.begin()), std::move_iterator(lost.end()));
    unsent_.erase(lost.begin(), lost.end());
    return taken;
}

std::vector<TFrQreply::Unsent> QuickReplyPanes::TakeAll() {
    // Texts still in a reply are added behind those already stored, so the result holds both.
    for (const Pane& pane : panes_) KeepUnsent(pane);
    return std::exchange(unsent_, {});
}

}
