#include "editor/quickreply/QuickReplyPanes.h"

#include <QApplication>
#include <algorithm>

#include "store/actions/MailActions.h"
#include "store/folders/MailStore.h"
#include "ui/shell/Services.h"
#include "viewer/ViewFrame.h"

namespace mailer::editor {

namespace {

constexpr std::int32_t kShow = 1;

bool IsOffered(const viewer::TMsgViewFrame& frame) {
    const bool hasPlace =
        frame.GetPlace() == viewer::Place::MainForm || frame.GetPlace() == viewer::Place::FolderView;
    if (!hasPlace || frame.IsShowOnly() || !frame.ShownMessage() || !frame.listedFolder) return false;
    const TMailFolder* folder = frame.listedFolder();
    return folder && folder->Get(FolderProperty::QuickReply) == kShow;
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
}

QuickReplyPanes::~QuickReplyPanes() {
    for (const Pane& pane : panes_) delete pane.reply.data();
}

void QuickReplyPanes::Serve(viewer::TMsgViewFrame& frame) {
    if (frame.GetPlace() == viewer::Place::Inplace) return;
    Pane& pane = panes_.emplace_back(&frame);
    pane.shownWatcher = frame.messageShown.Watch([this, &pane] { Update(pane); });
    connect(&frame, &QObject::destroyed, this, &QuickReplyPanes::Remove);
}

// The frame's controls still exist when it reports its end.
void QuickReplyPanes::Remove(const QObject* frame) {
    const auto pane = std::ranges::find_if(panes_, [&](const Pane& each) { return each.frame == frame; });
    if (pane == panes_.end()) return;
    KeepUnsent(*pane);
    panes_.erase(pane);
}

void QuickReplyPanes::KeepUnsent(const Pane& pane) {
    if (pane.reply && pane.reply->HasUnsent()) unsent_.push_back(pane.reply->TakeUnsent());
}

bool QuickReplyPanes::IsFor(const TFrQreply::Unsent& unsent, MessageId message) const {
    const auto place = services_.actions.Tracker()->Follow({unsent.message.folder, unsent.message.number});
    return place && (!message || *place == MessageRef{message.folder, message.number});
}

void QuickReplyPanes::Update(Pane& pane) {
    viewer::TMsgViewFrame& frame = *pane.frame;
    const MessageId shown = frame.ShownMessage();
    const bool isOffered = IsOffered(frame);
    if (pane.reply && pane.reply->IsActive() && (!isOffered || pane.reply->Message() != shown)) {
        KeepUnsent(pane);
        pane.reply->SetActive(false);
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
    const auto unsent =
        std::ranges::find_if(unsent_, [&](const TFrQreply::Unsent& each) { return IsFor(each, shown); });
    if (unsent != unsent_.end()) {
        pane.reply->Resume(*unsent);
        unsent_.erase(unsent);
    } else if (pane.reply->isAncestorOf(QApplication::focusWidget())) {
        pane.reply->SetActive(true);
    }
}

bool QuickReplyPanes::HasUnsent() const {
    return std::ranges::any_of(panes_,
                               [](const Pane& pane) { return pane.reply && pane.reply->HasUnsent(); }) ||
           std::ranges::any_of(unsent_, [this](const TFrQreply::Unsent& each) { return IsFor(each, {}); });
}

}
