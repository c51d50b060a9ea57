#pragma once

#include <QMainWindow>
#include <memory>
#include <string>

#include "message/content/MsgContent.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/MessageId.h"
#include "viewer/text/MessageSource.h"

namespace mailer {
struct Services;
namespace editctl {
class TPlainEdW;
}
}

namespace mailer::viewer {

// Returns the colour in which a part of the source is printed unless the user has chosen another.
QColor BuiltInSourceColor(SourceColor color);
// Returns the colour that the window shows in its place, for a control with the theme's palette.
QColor ShownSourceColor(SourceColor color, const QWidget& control);

// Shows a message as it is stored. It deletes itself when it is closed.
class TMsgSrcView final : public QMainWindow {
    Q_OBJECT

public:
    // The text is read on a worker thread. Call show() afterwards. `outer` is the stored message that an
    // attached one belongs to.
    TMsgSrcView(Services& services, const TMsgContent& content, MessageId outer = {});
    ~TMsgSrcView() override;

    TPropertyCollection& Commands() const { return *commands_; }

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    static const Command<TMsgSrcView> kCommands[];

    void RestorePlace();
    QString Link() const;
    bool HasLink(NameId command) const { return HasSelection(command) || !Link().isEmpty(); }
    bool HasSelection(NameId) const;

    bool MayEditPreferences(NameId) const;
    void EditPreferences(TProperty&);
    void Save(TProperty&);
    void Print(TProperty&);
    void Close(TProperty&) { close(); }
    void Copy(TProperty&);
    void SelectAll(TProperty&);
    void Find(TProperty&);
    void FindNext(TProperty&);
    void OpenLink(TProperty&);
    void CopyLink(TProperty&);

    Services& services_;
    const TRFCMessage message_;
    const MessageId origin_; // the message, or the one that it is attached to
    std::string rawText_;
    editctl::TPlainEdW* const editor_;
    const std::unique_ptr<TPropertyCollection> commands_;
    CommandRunner<TMsgSrcView> runner_;
};

}
