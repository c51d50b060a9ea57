#pragma once

#include <QDialog>
#include <memory>
#include <vector>

#include "ui/shell/Preferences.h"

class QLabel;
class QScrollArea;
class QStackedWidget;
class QTreeWidget;
class QTreeWidgetItem;

namespace mailer {
struct Services;
}

namespace mailer::preferences {

struct SectionSource {
    PreferencePage page;
    Preferences::SectionMaker make;
};

// The preferences dialog: a tree of pages, each of which is built when it is first shown.
class TGlobalPrefDlg final : public QDialog {
public:
    TGlobalPrefDlg(Services& services, std::vector<SectionSource> sources, QWidget* owner);
    ~TGlobalPrefDlg() override;

    // Returns false if the page is not listed.
    bool ShowPage(PreferencePage page);
    // A position counts all pages in tree order, listed or not. One that is not listed shows the first page.
    void ShowPosition(int position);
    int Position() const;

    void accept() override;
    void done(int result) override;

private:
    struct Page {
        int position;
        QTreeWidgetItem* node;
        QScrollArea* area = nullptr; // null until the page is first shown
        std::vector<std::unique_ptr<PreferenceSection>> sections = {};
    };

    void ListPages();
    void Build(Page& page);
    void Activate(Page& page);
    void Step(int distance);

    Services& services_;
    const std::vector<SectionSource> sources_;
    std::vector<Page> pages_;
    std::size_t current_ = 0;
    QTreeWidget* const tree_;
    QLabel* const title_;
    QStackedWidget* const book_;
    QSize ownSize_; // Another size was chosen by the user, and is saved.
};

// Sets the values in which `edited` differs from `before`. Nothing is saved or redrawn if there are none.
void ApplyChanges(Settings& settings, const TDataContainer& before, const TDataContainer& edited);

}
