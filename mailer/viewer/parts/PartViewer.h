#pragma once

#include <QPoint>
#include <QString>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "message/content/MsgContent.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/Notifier.h"
#include "viewer/pictures/MailPicture.h"

class QWidget;

// The contract between the viewer frame and the controls that show one part of a message. It has no code of
// its own to link, so a library that is loaded at run time can implement it. Main thread only.
namespace mailer::viewer {

// A part as it was read and converted on a worker thread.
struct PreparedPart {
    Ref<TAttach> part;
    std::uint64_t size = 0; // for the size box
    // Always UTF-8, whatever a document declares: plain text for the text control, otherwise HTML. It comes
    // from outside and is not cleaned.
    std::string text;
    bool hasHeaderBlock = false; // The message's header precedes the text.
    bool isOwnPage = false;      // The HTML was made from plain text, in the colours of the profile.
    bool isForBrowser = false;   // Until the browser engine runs, the own renderer shows such a part.
    std::uint32_t profile = 0;   // the storage id of the viewer profile; 0 for the generic one
    MailPicture picture;
    Ref<TMsgContent> message;     // an attached message
    std::optional<Error> problem; // why the part cannot be shown
};

struct FindQuery {
    QString text;
    bool showAll = false, wholeWords = false, matchCase = false, isRegex = false;
};

enum class FindStep { First, Last, Next, Previous };

// The frame as a part viewer sees it.
class PartViewerHost {
public:
    // Returns the picture that an address in the document means, or nothing if it is missing, blocked or on
    // its way. This is the only way in which a document may reach anything outside itself. `base` is the
    // document's BASE address, if it has one.
    virtual std::optional<std::string> RequestPicture(std::string_view address, const std::string& base) = 0;
    // Opens a link that the user activated, after the usual checks.
    virtual void FollowLink(const std::string& link) = 0;
    virtual void ShowPopup(QPoint globalPoint) = 0;
    virtual void SelectionChanged() = 0;
    virtual void StartSearch(const QString& textAtCaret) = 0;
    // The browser engine has crashed on this part. The frame shows it with the own renderer instead.
    virtual void BrowserFailed() = 0;

protected:
    ~PartViewerHost() = default;
};

// One control that shows one part at a time. The frame creates it when it is first needed and reuses it.
class TMsgPartViewer {
public:
    // Deletes the control.
    virtual ~TMsgPartViewer() = default;

    // The frame puts the control into its layout, and shows and hides it.
    virtual QWidget& GetView() = 0;
    virtual void LoadPart(PreparedPart prepared) = 0;
    virtual void ClearView() = 0;
    // RequestPicture may now return pictures that it did not have before. Collect such calls for about 200 ms
    // before laying the document out again.
    virtual void PicturesArrived() {}

    virtual std::string GetText() const { return {}; }
    virtual bool HasSelection() const { return false; }
    virtual std::string GetSelectedText() const { return {}; }
    virtual std::string GetSelectedHtml() const { return {}; }
    virtual std::string GetLinkUnderPointer() { return {}; }
    virtual void SelectAll() {}
    virtual void CopyToClipboard() {}

    // Returns false if the view is already at that end.
    virtual bool Scroll(MessageView::Scroll) { return false; }
    // The position of the top of the view, in any unit; -1 if it is not kept.
    virtual int GetTextPosition() const { return -1; }
    virtual void SetTextPosition(int) {}
    virtual bool CanZoom() const { return false; }
    virtual void Zoom(bool /*larger*/) {}
    // Returns the text position at which the browser can take over, or nothing if the user would lose
    // something, such as a selection.
    virtual std::optional<int> GetHandoverPosition() const { return {}; }

    virtual bool CanFind() const { return false; }
    // Shows the first match. `done` learns whether there is one, at once or later, but never after the viewer
    // is deleted.
    virtual void Find(const FindQuery&, std::function<void(bool found)> done) { done(false); }
    // Returns false if no search has matches.
    virtual bool FindAgain(FindStep) { return false; }
    virtual void EndFind() {}
};

// Offer this through Services::interfaces to have HTML parts shown by a browser engine, unless the user has
// chosen the own renderer. The viewer gets the same PreparedPart as the own renderer, without smileys.
class BrowserViewers {
public:
    // Returns null if the engine cannot run here or does not run yet. The own renderer then takes over
    // without an error.
    virtual std::unique_ptr<TMsgPartViewer> CreateViewer(PartViewerHost& host) = 0;

    Notifier<> started; // The engine runs now, after null was returned.

protected:
    ~BrowserViewers() = default;
};

}
