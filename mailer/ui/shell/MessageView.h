#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "ui/shell/MessageId.h"
#include "ui/shell/Notifier.h"

class QWidget;

namespace mailer {

class Selection;
class TMsgContent;
class TPropertyCollection;

// The kinds of windows that show messages. Each remembers a layout of the viewer, except dialogs.
enum class ViewerPlace { MainForm, FolderView, Finder, Inplace, Dialog };

// A message viewer as the list beside it sees it. It follows the focused message of its window's Selection.
// Main thread only.
class MessageView {
public:
    enum class Scroll { PageDown, PageUp, LineDown, LineUp, Left, Right };

    virtual ~MessageView() = default;

    virtual QWidget& Widget() = 0;
    // Returns the message whose content is on display; none while it is loading or the viewer is hidden.
    virtual MessageId ShownMessage() const = 0;
    virtual std::string SelectedText() const = 0;
    // Returns false if the text is already at that end.
    virtual bool ScrollText(Scroll scroll) = 0;
    // Shows the next or previous part tab. After the last one comes the first, which returns false.
    virtual bool NextPart(bool /*forward*/) { return false; }
    // For a dialog without a message list: nothing in the viewer acts on the stored message any more.
    virtual void ShowOnly() {}

    // The content of a message has been put on display. The list starts its mark-as-read timer then.
    Notifier<MessageId> shown;
};

// Provided by the viewer. List it before the message list in app/Features.cpp.
class MessageViewers {
public:
    virtual MessageView& MainView() = 0;

    // How the user sees a message.
    struct Look {
        bool showsHeaderBlock = false;
        std::optional<bool> isHtml = {}; // Whether its text is on display as HTML; nothing for another part.
    };
    // Returns the look in the active window if that shows the message, otherwise in any other one.
    virtual std::optional<Look> FindLook(MessageId message) const = 0;
    // Returns what all viewers show, last those in which text is selected. It is valid until the next event.
    virtual std::vector<const TMsgContent*> ShownContents() const = 0;

    // Creates a viewer for another window, with that window's selection and its instances of "MsgCtl" and
    // "ViewFrame", which outlive the viewer. The caller puts the widget into a layout; the viewer deletes it.
    virtual std::unique_ptr<MessageView> CreateView(ViewerPlace place, Selection& selection,
                                                    TPropertyCollection& listCommands,
                                                    TPropertyCollection& viewerCommands) = 0;

protected:
    ~MessageViewers() = default;
};

}
