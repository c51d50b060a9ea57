#pragma once

#include <QMainWindow>
#include <memory>

#include "organizer/pads/Pads.h"
#include "organizer/ui/OrganizerContext.h"
#include "ui/controls/CommandTable.h"

class QTabWidget;

namespace mailer::organizer {

class PadCommands;
class PadPage;
class TaskPage;

// The notepad window. It deletes itself when it closes. There is at most one, so that each file has one text.
class TSmartJox final : public QMainWindow {
public:
    enum class Page { Notepad, Scheduler };

    explicit TSmartJox(OrganizerContext& context);
    ~TSmartJox() override;

    PadPage& Pads() const { return *pads_; }
    // Shows the window at this page and brings it to the front, also over a modal dialog.
    void Present(Page page);
    // Changes and stores the window's options.
    Status ApplySmartPadOptions(bool showsInTaskbar, bool staysOnTop);
    // Saves everything. Returns false if that has failed and the user wants to keep the text.
    bool PrepareToClose(bool mayAsk);
    // Closes the window, unless the user wants to keep the text or is still being asked. Call this instead of
    // close(): Qt closes a window without asking if it gets a second request during the first.
    bool SaveAndClose();

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    static const Command<TSmartJox> kCommands[];

    void ShowOptions();
    void PageChanged();
    void Close(TProperty&) { SaveAndClose(); }
    void SetOption(TProperty&);
    void OpenPreferences(TProperty& command);
    bool HasPreferences(NameId) const;

    OrganizerContext& context_;
    PadSettings settings_;
    const std::unique_ptr<TPropertyCollection> commands_;
    QTabWidget* const book_;
    PadPage* const pads_;
    TaskPage* const tasks_;
    std::unique_ptr<PadCommands> text_;
    CommandRunner<TSmartJox> runner_;
    bool isSaved_ = false; // The window is about to close.
};

}
