#include "msglist/hints/HintsFeature.h"

#include "msglist/hints/HintCommands.h"
#include "msglist/hints/HintSelector.h"
#include "msglist/list/MessageListFrame.h"
#include "msglist/list/MessageLists.h"
#include "msglist/selector/FolderView.h"
#include "templates/AccountTemplate.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Preferences.h"
#include "ui/tree/TreeHeader.h"
#include "viewer/ViewFrame.h"

namespace mailer::msglist {
namespace {

using html::THelpControler;

constexpr int kColumnBits = 5;

struct ListCell {
    MessageId message;
    int column = 0;
};

ListCell CellAt(const TMessageListFrame& frame, QPoint point) {
    const TreeHit hit = frame.Tree().GetNodeAt(point);
    const ListEntry* entry = hit.node && hit.column >= 0 ? frame.Model().EntryAt(hit.node) : nullptr;
    return entry ? ListCell{IdOf(entry->Key()), frame.Tree().Columns().GetColumnKey(hit.column)} : ListCell();
}

// Returns 0 to the right of the last column.
int HeaderColumnAt(TXTreeView& tree, QPoint point) {
    for (int position = 0; const int column = tree.Columns().GetColumnKey(position); ++position)
        if (const QRect cell = tree.GetCellRect(kNoNode, position);
            point.x() >= cell.left() && point.x() <= cell.right())
            return column;
    return 0;
}

}

HintsFeature::HintsFeature(Services& services)
    : services_(services),
      pages_(std::make_shared<html::HintPages>(services.dataFolder, services.settings,
                                               services.interfaces.Get<templates::TemplateHelp>())),
      hints_(*pages_, services.settings),
      messages_(services, pages_) {
    auto& help = services.interfaces.Get<templates::TemplateHelp>();
    help.readHintPage = [pages = pages_](std::string_view name) {
        return pages->Files().ReadHintTemplateText(name);
    };
    help.getImageDownloads = [&services] {
        return services.mainQueue.Call([&services] { return DescribeDownloads(services); })
            .value_or(templates::TemplateHelp::ImageDownloads());
    };

    hints_.runCommand = [&services](const html::HintLink& link, QWidget* owner) {
        RunHintCommand(services, link, owner);
    };
    hints_.getLinkedPage = std::bind_front(&HintsFeature::GetLinkedPage, this);
    offers_ = {services.interfaces.Provide(hints_)};
    if (auto* preferences = services.interfaces.Find<Preferences>()) {
        hints_.openPreferences = [preferences](QWidget* owner) {
            preferences->ExecuteGlobalPrefs(PreferencePage::Hints, owner);
        };
        offers_.push_back(preferences->AddSection(PreferencePage::Hints,
                                                  [&services] { return MakeHintSetupSection(services); }));
    }
}

HintsFeature::~HintsFeature() = default;

void HintsFeature::Begin() {
    ServeFolderTree();
    auto& lists = services_.interfaces.Get<MessageLists>();
    ServeList(lists.MainFrame());
    watchers_.push_back(lists.frameCreated.Watch([this](TMessageListFrame& frame) { ServeList(frame); }));
    auto& viewers = services_.interfaces.Get<viewer::ViewerEnvironment>();
    for (viewer::TMsgViewFrame* frame : viewers.frames) ServeViewer(*frame);
    watchers_.push_back(
        viewers.frameCreated.Watch([this](viewer::TMsgViewFrame& frame) { ServeViewer(frame); }));
}

void HintsFeature::ServeFolderTree() {
    auto* tree = services_.window.Widget().findChild<FolderView*>("xtFolders");
    const auto folderAt = [tree](QPoint point) {
        const TreeHit hit = tree->GetNodeAt(point);
        return hit.part == TreePart::Text ? tree->FolderAt(hit.node) : nullptr;
    };
    const auto getId = [=](QPoint point) { return folderAt(point) ? folderAt(point)->Number() : 0; };
    const auto getContent = [=, this](QPoint point, const THelpControler::Receiver& receive) {
        const TMailFolder* folder = folderAt(point);
        receive(!folder            ? std::nullopt
                : folder->IsRoot() ? pages_->AccountHint(folder->Account())
                                   : pages_->FolderHint(*folder));
    };
    hints_.Attach(*tree->viewport(), {getId, getContent});
}

void HintsFeature::ServeList(TMessageListFrame& frame) {
    const auto getId = [&frame](QPoint point) {
        const ListCell cell = CellAt(frame, point);
        return MessageHints::HasHint(cell.column) ? KeyOf(cell.message) << kColumnBits | cell.column : 0;
    };
    const auto getContent = [this, &frame](QPoint point, THelpControler::Receiver receive) {
        const ListCell cell = CellAt(frame, point);
        messages_.GetColumnPage(frame.ReadMessage(cell.message), cell.column, std::move(receive));
    };
    const auto execute = [&frame](const html::HintLink& link) { return RunListCommand(frame, link); };
    TXTreeView& tree = frame.Tree();
    hints_.Attach(*tree.viewport(), {getId, getContent, execute});

    const auto getHeaderPage = [this, &tree](QPoint point, const THelpControler::Receiver& receive) {
        const int column = HeaderColumnAt(tree, point);
        templates::TAccountTemplate processor(pages_->Help());
        for (const char* name : {"Column", "InternalId"})
            processor.SetVariable(name, processor.state.overrides[name] = std::to_string(column));
        processor.SetVariable("ColumnName", tree.Columns().GetCaption(column).toStdString());
        receive(pages_->Expand("MsgListHint.html", processor));
    };
    for (QObject* child : tree.children())
        if (auto* header = dynamic_cast<TreeHeader*>(child))
            hints_.Attach(*header, {[&tree](QPoint point) { return HeaderColumnAt(tree, point); },
                                    getHeaderPage, execute});
}

void HintsFeature::ServeViewer(QWidget& frame) {
    const auto getContent = [this](QPoint, const THelpControler::Receiver& receive) {
        templates::TAccountTemplate processor(pages_->Help());
        receive(pages_->Expand("ImgDownloadMngr.html", processor));
    };
    hints_.Attach(*frame.findChild<QWidget*>("pnImgDwnload"), {[](QPoint) { return 1; }, getContent});
}

void HintsFeature::GetLinkedPage(const html::HintLink& link, THelpControler::Receiver receive) {
    if (link.Does("message"))
        return messages_.GetPage(FindLinkedMessage(services_.store, link.extra1), {link.argument},
                                 std::move(receive));
    const Ref<TUser> account =
        link.Does("account") ? FindLinkedAccount(services_.store, link.extra1) : nullptr;
    const TMailFolder* folder =
        link.Does("folder") ? FindLinkedFolder(services_.store, link.extra1) : nullptr;
    receive(account  ? pages_->AccountHint(*account, link.argument)
            : folder ? pages_->FolderHint(*folder, link.argument)
                     : std::nullopt);
}

}
