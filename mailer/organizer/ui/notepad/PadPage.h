#pragma once

#include <QTimer>
#include <QWidget>

#include "organizer/pads/Pads.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Notifier.h"
#include "ui/shell/Services.h"

class QLabel;
class QTabBar;

namespace mailer::editctl {
class TPlainEdW;
class TSearchFrame;
}

namespace mailer::organizer {

// The notepad's page "Notepad": one editor, and a tab for each pad.
class PadPage final : public QWidget {
public:
    // `commands` is the window's instance of "SmartPad". It and `settings` must outlive the page.
    PadPage(Services& services, PadSettings& settings, TPropertyCollection& commands);
    ~PadPage() override;

    editctl::TPlainEdW& Editor() const { return *editor_; }
    editctl::TSearchFrame& SearchBar() const { return *search_; }
    const TJoxPad& Current() const { return settings_.pads[settings_.active]; }
    // Writes the current pad if it has changed, and the settings. Without `mayAsk`, a pad whose file another
    // program has changed is saved under a new name.
    bool Save(bool mayAsk = true);
    // Returns false if the pad was not saved and the user does not want to abandon it.
    bool SaveOrAbandon();
    // Shows the pad of this file, which need not exist.
    void OpenPad(const std::filesystem::path& file, std::string charset);
    void OfferLeftOverCopies();
    // Returns whether a question about the texts is open. The page must outlive it.
    bool IsAsking() const { return isAsking_; }

    // Another pad is shown, or the current one was saved.
    Notifier<> changed;

protected:
    bool event(QEvent* event) override;
    void showEvent(QShowEvent*) override { runner_.UpdateEnabled(); }
    void hideEvent(QHideEvent*) override { runner_.UpdateEnabled(); }

private:
    static const Command<PadPage> kCommands[];

    TJoxPad& Pad() { return settings_.pads[settings_.active]; }
    std::size_t IndexOf(const std::filesystem::path& file) const;
    Status Write(bool mayAsk);
    void AutoSave();
    void Load(std::size_t index);
    void SwitchTo(std::size_t index);
    void ShowTabs();

    bool IsEnabled(NameId command) const;
    void NewPad(TProperty&);
    void SaveAs(TProperty&);
    void ClosePad(TProperty&);
    void StepPad(TProperty& command);
    void ChooseCharset(TProperty& choice);

    Services& services_;
    PadSettings& settings_;
    TPropertyCollection& commands_;
    editctl::TPlainEdW* const editor_;
    editctl::TSearchFrame* const search_;
    QLabel* const problem_;
    QTabBar* const tabs_;
    QTimer saveTimer_;
    bool isAsking_ = false;
    CommandRunner<PadPage> runner_;
};

}
