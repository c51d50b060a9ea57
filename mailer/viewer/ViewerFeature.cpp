/*
 * Connects the viewer to the rest of the program. The constructor creates the shared environment,
 * puts the main preview into the window and offers its services to other features; the destructor
 * takes this back in an order that leaves nothing pointing at destroyed objects. Questions about
 * what is on screen are answered from the environment's list of frames.
 */
#include "viewer/ViewerFeature.h"

#include <QApplication>
#include <QFile>
#include <QPointer>

#include "core/FileNames.h"
#include "message/charsets/CharsetNames.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"
#include "viewer/MessagePreview.h"
#include "viewer/pictures/PictureWindow.h"
#include "viewer/source/SourceWindow.h"

namespace mailer::viewer {
namespace {

// A file of exactly 67,108,864 bytes still goes to the contact window; a larger one is left to the
// other ways of opening, because the opener reads the file into memory as a whole.
constexpr qint64 kMaxVCardFile = 64 * 1024 * 1024;

bool IsVCard(const TAttach& part) {
    return part.contentType.ends_with("/vcard") || part.contentType.ends_with("/x-vcard") ||
           MatchFileMasks(part.fileName, "*.vcf");
}

// Picture windows hold a reference to AttachmentActions through their content, so they must be
// gone before the environment is destroyed.
void CloseOwnWindows() {
    QList<QPointer<QWidget>> own;
    for (QWidget* window : QApplication::topLevelWidgets())
        if (qobject_cast<TfrmPicView4*>(window) || qobject_cast<TMsgSrcView*>(window)) own += window;
    for (QWidget* window : own) {
        if (window->isVisible()) window->close();
        delete window;
    }
}

}

ViewerFeature::ViewerFeature(Services& services)
    : services_(services), environment_(std::make_unique<ViewerEnvironment>(services)) {
    services.controller.Manager().AddDynamicProvider("GetCharsets"_id, this);
    MainWindow& window = services.window;
    mainView_ = std::make_unique<MessagePreview>(*environment_, Place::MainForm, services.selection,
                                                 window.ListCommands(), window.ViewerCommands());
    window.SetPane(MainWindow::Pane::Viewer, &mainView_->Widget());
    offers_ = {services.interfaces.Provide<MessageViewers>(*this), services.interfaces.Provide(*environment_),
               services.interfaces.Provide(environment_->pictures),
               services.interfaces.Provide(environment_->attachments)};

    environment_->attachments.AddOpener([&services](const AttachmentRequest& request,
                                                    const Ref<TAttach>& part,
                                                    const std::filesystem::path& copy) {
        // Looked up at each opening, since the contact feature may come later or not be there.
        // Returning false passes the file on to the next opener and then to the desktop.
        auto* contacts = services.interfaces.Find<ContactWindows>();
        QFile file(copy);
        if (!contacts || !IsVCard(*part) || file.size() > kMaxVCardFile || !file.open(QIODevice::ReadOnly))
            return false;
        contacts->ShowVCards(request.owner, copy.filename().string(), file.readAll().toStdString());
        return true;
    });
}

ViewerFeature::~ViewerFeature() {
    CloseOwnWindows();
    services_.window.SetPane(MainWindow::Pane::Viewer, nullptr);
    services_.controller.Manager().RemoveDynamicProvider("GetCharsets"_id);
}

void ViewerFeature::StopThreads() {
    mainView_->KeepPosition();
    // Asks for the download manager only if one was started, so that shutting down does not create
    // it.
    if (TDLManager* downloads = environment_->pictures.DownloadsIfStarted()) downloads->StopThreads();
}

MessageView& ViewerFeature::MainView() { return *mainView_; }

// The first visible frame showing the message is taken unless one in the active window also shows
// it. The result is empty if no frame does.
std::optional<MessageViewers::Look> ViewerFeature::FindLook(MessageId message) const {
    const TMsgViewFrame* found = nullptr;
    for (const TMsgViewFrame* frame : environment_->frames)
        if (frame->isVisible() && frame->ShownMessage() == message && (!found || frame->isActiveWindow()))
            found = frame;
    if (!found) return {};
    Look look{.showsHeaderBlock = found->Layout().showsHeaderBlock};
    if (const Ref<TAttach> part = found->ActivePart(); part && part->isBodyText) look.isHtml = part->IsHtml();
    return look;
}

// Frames with a selection come last: if the first of two has one, the order is second, first. The
// pointers are borrowed and last only while the contents do.
std::vector<const TMsgContent*> ViewerFeature::ShownContents() const {
    std::vector<const TMsgContent*> contents, selected;
    for (const TMsgViewFrame* frame : environment_->frames)
        if (frame->isVisible() && frame->Content())
            (frame->GetSelection() ? selected : contents).push_back(frame->Content().get());
    contents.insert(contents.end(), selected.begin(), selected.end());
    return contents;
}

std::unique_ptr<MessageView> ViewerFeature::CreateView(ViewerPlace place, Selection& selection,
                                                       TPropertyCollection& listCommands,
                                                       TPropertyCollection& viewerCommands) {
    return std::make_unique<MessagePreview>(*environment_, place, selection, listCommands, viewerCommands);
}

std::vector<DynamicItem> ViewerFeature::Items(NameId) {
    std::vector<DynamicItem> items;
    for (const CharsetMenuItem& item : BuildCharsetMenuList(services_.settings.Get<"XLT/Displayed">()))
        if (item.charset->IsAvailable()) items.push_back({item.charset->Key(), item.text});
    return items;
}

}
