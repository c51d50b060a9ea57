#pragma once

#include <QElapsedTimer>
#include <QTimer>
#include <QWidget>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "ui/definitions/Identifiers.h"
#include "viewer/PlaceSettings.h"
#include "viewer/Security.h"
#include "viewer/ViewerEnvironment.h"
#include "viewer/parts/PartViewerTable.h"

class QMenu;
class QSplitter;
class QStackedLayout;
class QTabBar;

namespace mailer {
class EmptyPane;
class TMailFolder;
class TPropertyCollection;
}

namespace mailer::viewer {

class AttachmentPane;
class FindBar;
class HeaderPane;
class ViewerCommands;

// Shows one message: its header, a tab for each part that a viewer accepts, and its attachments. Messages and
// parts are read on worker threads; a load that was overtaken is dropped. Main thread only.
class TMsgViewFrame final : public QWidget, private PartViewerHost {
    Q_OBJECT

public:
    // The collections are instances of "MsgCtl" and "ViewFrame", and must outlive the frame. `outer` is the
    // frame whose attached message this one shows.
    TMsgViewFrame(ViewerEnvironment& environment, Place place, TPropertyCollection& listCommands,
                  TPropertyCollection& commands, TMsgViewFrame* outer = nullptr);
    ~TMsgViewFrame() override;

    ViewerEnvironment& Environment() const { return environment_; }
    TPropertyCollection& ListCommands() const { return listCommands_; }
    TPropertyCollection& Commands() const { return commands_; }
    // Returns a popup menu of the frame, with its commands up to date.
    QMenu& Popup(NameId layout);

    // The message

    // The previous message stays on display until the new one is ready, or for a moment if that takes long.
    void LoadMessage(MessageId message);
    // `folder` is the number of the folder whose account and settings apply, or 0.
    void LoadMessage(Ref<TMsgContent> content, std::uint32_t folder);
    void CancelLoad();
    void ClearView();
    // Lists the tabs and attachments again, and shows the same part if it still has a tab.
    void RebuildParts() { Rebuild(ActivePart()); }

    // Null while nothing is shown.
    const Ref<TMsgContent>& Content() const { return content_; }
    // Returns none unless the content is a stored message.
    MessageId ShownMessage() const;
    // Returns the message that could not be loaded, if that is shown in its place.
    MessageId FailedMessage() const { return failed_; }
    std::uint32_t Folder() const { return folder_; }
    // Returns what a new message belongs to that the user begins from here. For an attached message, that is
    // the one that it is attached to. Without a stored message, it is the folder alone.
    MessageId Origin() const { return {folder_, outer_ ? outer_->Origin().number : ShownMessage().number}; }
    TUser* Account() const;

    // Returns the message that the user means, which is not shown while the frame is hidden or loading. If it
    // is unset, that is the shown one.
    std::function<MessageId()> selectedMessage;
    // Returns the folder whose messages the window lists. May be unset.
    std::function<const TMailFolder*()> listedFolder;
    // Calls `use` with the content of that message, after loading it if necessary.
    void WithContent(std::function<void(const TMsgContent&)> use);
    // Calls `use` with the id of the shown message. An attached one is stored in a temporary folder first.
    void WithStoredMessage(std::function<void(MessageId)> use);

    // Parts

    // Both are null if no part is shown.
    Ref<TAttach> ActivePart() const { return current_ < tabs_.size() ? tabs_[current_].part : nullptr; }
    TMsgPartViewer* ActiveViewer() const { return active_; }
    // Whether the control for plain text shows the part, and whether the user can choose another one for it.
    // Without a part, these are about the next one.
    struct PlainView {
        bool isUsed, isOptional;
    };
    PlainView GetPlainView() const;
    // Returns false if the part has no tab.
    bool SelectPart(const TAttach& part);
    // Moves to the next or previous tab, first within an attached message. After the last tab comes the
    // first, which returns false.
    bool NextPart(bool forward);
    // Returns the selected text, or else all of it, for replies and printing.
    std::optional<TMsgTextSelection> GetSelection(bool wholeText = false) const;
    // Returns the selected text, or nothing if a reply to the shown message would not protect it.
    std::string GetQuotableSelection();

    // Null restores the character set that the message names. With `stores`, a choice for the whole message
    // is also written to its folder.
    void ApplyCharset(const Charset* charset, bool stores);
    std::uint32_t CurrentProfile() const { return shownProfile_; }
    void ChooseProfile(std::uint32_t profile);

    // Panes

    const PlaceSettings& Layout() const { return layout_; }
    // Applies the settings and stores them for the frame's place.
    void SetLayout(const PlaceSettings& layout);
    Place GetPlace() const { return place_; }
    // Puts a pane of another feature below the message. The frame owns it, and remembers its height.
    void AddBelow(QWidget& pane);
    HeaderPane& Header() const { return *header_; }
    FindBar& Finder() const { return *findBar_; }

    const std::vector<Ref<TAttach>>& Attachments() const;
    // The text's own versions and pictures are attachments too, but not worth a pane or a button.
    bool HasFiles() const;
    std::vector<Ref<TAttach>> SelectedAttachments() const;
    AttachmentRequest RequestFor(std::vector<Ref<TAttach>> parts);
    void RunAttachAction(AttachAction action, std::vector<Ref<TAttach>> parts);
    // Leaves out the message that a mailing list has wrapped, because that is the text. Returns nothing for a
    // message file, whose temporary copy is lost with its window.
    std::vector<Ref<TAttach>> DeletableOf(std::vector<Ref<TAttach>> parts) const;
    // For a dialog that only shows a message: hides what a message list would carry out, and keeps the user
    // from deleting attachments.
    void ShowOnly();
    bool IsShowOnly() const { return isShowOnly_; }

    const PictureContext& Context() const { return context_; }
    std::vector<std::string> BlockedPictures() const;

    // Security. A message with encrypted parts never fetches anything from the network.

    // Returns those of the shown part, followed by those of the message.
    std::vector<Ref<TMailSecurityObject>> SecurityObjects() const;
    // Returns the integrity of the part or folder that the message came from.
    Integrity InheritedIntegrity() const { return options_.integrity; }
    enum class DecryptTo {
        View, // new parts of the shown message; data that is neither MIME nor text is saved instead
        File, // a file that the user chooses
    };
    // Runs TMailSecurityObject::Decrypt on a worker thread. Null stands for the first undecrypted object.
    void Decrypt(DecryptTo target, Ref<TMailSecurityObject> object = {});
    void AcceptDecryptedData(DecryptedData data, DecryptTo target);

    // The content of a message, or of another part, has been put on display.
    Notifier<> messageShown, partChanged;

protected:
    bool focusNextPrevChild(bool next) override;

private:
    struct Loaded;

    std::optional<std::string> RequestPicture(std::string_view address, const std::string& base) override;
    void FollowLink(const std::string& link) override;
    void ShowPopup(QPoint globalPoint) override;
    void SelectionChanged() override;
    void StartSearch(const QString& textAtCaret) override;
    void BrowserFailed() override;

    void BuildControls();
    // Shows the part on display as the browser engine does, unless the user would lose the place in it.
    void BrowserStarted();
    void FollowSettings();
    const ViewOptions& UpdateOptions(std::uint32_t folder);
    void StartLoad(std::function<Result<Ref<TMsgContent>>()> load, std::uint32_t folder);
    void TakeMessage(Loaded loaded, std::uint32_t folder);
    // Stores what the content shows about the message's files and signatures, for its marks in the list.
    void CorrectMarks();
    // Tells the user that the message is on its way, and how much of it has arrived.
    void ShowRetrieving();
    void ShowBanner(const QString& text);
    void Rebuild(const Ref<TAttach>& wanted);
    void ShowTabs(std::vector<PartTab> tabs, std::size_t current);
    void LoadTab(std::size_t index, int textPosition = 0);
    void ShowPart(PreparedPart prepared);
    TMsgPartViewer& ViewerFor(PartControl control);
    void SetActive(TMsgPartViewer* viewer);
    void ArrangeAttachments();
    bool IsDecrypted() const;

    ViewerEnvironment& environment_;
    Services& services_;
    const Place place_;
    TPropertyCollection &listCommands_, &commands_;
    TMsgViewFrame* const outer_;
    PlaceSettings layout_;
    ViewOptions options_;
    bool isShowOnly_ = false;

    Ref<TMsgContent> content_;
    std::uint32_t folder_ = 0;
    MessageId loading_; // Empty for a message that is not in a folder.
    MessageId failed_;
    PictureContext context_;
    bool hasBrowserFailed_ = false, isDecrypting_ = false; // on this message
    std::vector<PartTab> tabs_;
    std::size_t current_ = 0;
    std::uint32_t shownProfile_ = 0;
    // Each counts the loads that were started, so that an overtaken one knows itself.
    const std::shared_ptr<std::atomic<int>> messageLoads_ = std::make_shared<std::atomic<int>>();
    int partLoads_ = 0;

    QStackedLayout *pages_, *views_;
    EmptyPane* banner_;
    HeaderPane* header_;
    FindBar* findBar_;
    QSplitter *splitter_, *rows_;
    QWidget* viewPane_;
    QTabBar* tabBar_;
    AttachmentPane* attachments_;
    std::map<PartControl, std::unique_ptr<TMsgPartViewer>> viewers_;
    TMsgPartViewer* active_ = nullptr;

    std::unique_ptr<ViewerCommands> runner_;
    QTimer slowLoadTimer_, emptyTimer_;
    // Since more of a message has last arrived from its server, and how much there was then.
    QElapsedTimer silence_;
    std::uint64_t arrived_ = 0;
    EventWatcher settingsWatcher_, picturesWatcher_, browserWatcher_;
};

}
