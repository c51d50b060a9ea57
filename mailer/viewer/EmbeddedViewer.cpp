#include "viewer/EmbeddedViewer.h"

#include <QApplication>
#include <cstdlib>

#include "message/content/TextPieces.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/MessageWindows.h"

namespace mailer::viewer {
namespace {

using Response = MessageEditors::Response;

constexpr struct {
    NameId command;
    Response response;
    bool quotesSelection = false;
} kResponses[] = {
    {"MsgReply"_id, Response::Reply},
    {"MsgReplySelection"_id, Response::Reply, true},
    {"MsgReplyNoQuotes"_id, Response::ReplyWithoutQuotes},
    {"MsgReplyOriginator"_id, Response::ReplyToSender},
    {"MsgReplyAll"_id, Response::ReplyToAll},
    {"MsgReplyAllSelected"_id, Response::ReplyToAll, true},
    {"MsgForward"_id, Response::Forward},
    {"MsgAltForward"_id, Response::ForwardAlternative},
    {"ForwardMIME"_id, Response::ForwardAsAttachment},
    {"MsgRedirect"_id, Response::Redirect},
    {"EditAsNew"_id, Response::EditAsNew},
};

class NoViewer final : public TMsgPartViewer {
    QWidget& GetView() override { std::abort(); } // TMsgInViewer has a view of its own.
    void LoadPart(PreparedPart) override {}
    void ClearView() override {}
};

}

const Command<TMsgInViewer> TMsgInViewer::kCommands[] = {
    {"DelMoveNextMsg"_id, &TMsgInViewer::PassOutwards},
    {"MarkSpam"_id, &TMsgInViewer::PassOutwards},
    {"MessageAction"_id, &TMsgInViewer::RunMessageCommand},
    {"MessageAltDelete"_id, &TMsgInViewer::DeleteOuter},
    {"MessageDelete"_id, &TMsgInViewer::DeleteOuter},
    {"MessageMove"_id, &TMsgInViewer::PassOutwards},
    {"MLVMoveToViewed"_id, &TMsgInViewer::PassOutwards},
    {"SmartSpace"_id, &TMsgInViewer::PassOutwards},
};

TMsgInViewer::TMsgInViewer(TMsgViewFrame& outer)
    : outer_(outer),
      listCommands_(outer.Commands().Manager().CreateInstance("MsgCtl"_id)),
      commands_(outer.Commands().Manager().CreateInstance("ViewFrame"_id)),
      frame_(outer.Environment(), Place::Inplace, *listCommands_, *commands_, &outer),
      runner_(*this, *listCommands_, kCommands) {
    listCommands_->SetVisible({"MessageUndelete"_id}, false);
}

void TMsgInViewer::LoadPart(PreparedPart prepared) {
    part_ = prepared.part;
    const Ref<TAttach> shown = outer_.ActivePart();
    standsForOuter_ = shown->isInline && shown == FindWrappedMessage(*outer_.Content());
    // While the user reads another message than the outer one, their keys must not reach that.
    listCommands_->SetVisible(
        {"MessageMove"_id, "MessageDelete"_id, "MessageAltDelete"_id, "DelMoveNextMsg"_id, "MarkSpam"_id},
        standsForOuter_);
    frame_.ClearView();
    frame_.LoadMessage(std::move(prepared.message), outer_.Folder());
}

void TMsgInViewer::ClearView() {
    part_ = nullptr;
    frame_.ClearView();
}

TMsgPartViewer& TMsgInViewer::Inner() const {
    static NoViewer none;
    return frame_.ActiveViewer() ? *frame_.ActiveViewer() : none;
}

void TMsgInViewer::RunMessageCommand(TProperty& command) {
    const auto id = static_cast<NameId>(command.GetInt());
    if (!part_) return;
    if (standsForOuter_) return PassOutwards(command);
    if (id == "MsgSaveAs"_id) return outer_.RunAttachAction(AttachAction::Save, {part_});
    const Interfaces& interfaces = outer_.Environment().services.interfaces;
    if (auto* printer = interfaces.Find<FramePrinter>(); printer && id == "MsgPrint"_id)
        return printer->PrintShown(frame_, DocumentPrinter::Mode::Print);
    const auto run = [id, &interfaces, selected = GetSelectedText()](MessageId stored) {
        for (const auto& [name, response, quotesSelection] : kResponses)
            if (auto* editors = interfaces.Find<MessageEditors>(); editors && name == id)
                editors->Respond(response, {stored}, quotesSelection ? selected : "");
    };
    frame_.WithStoredMessage(run);
}

// As in any other message, Del in the attachments or in the find bar is not meant for the message.
void TMsgInViewer::DeleteOuter(TProperty& command) {
    for (const char* name : {"pnHeader", "pnView"})
        if (const auto* part = frame_.findChild<QWidget*>(QLatin1String(name));
            part && part->isAncestorOf(QApplication::focusWidget()))
            return PassOutwards(command);
}

void TMsgInViewer::PassOutwards(TProperty& command) {
    TProperty* outer = outer_.ListCommands().FindProperty(command.Id());
    // An attached message hides what would reach the message that it is attached to.
    if (outer && outer->IsEnabled() && outer->IsVisible()) outer->Fire(command.GetInt());
}

}
