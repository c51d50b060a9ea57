#pragma once

#include <QSplitter>

#include "store/accounts/Account.h"
#include "store/config/ColorGroups.h"
#include "tools/SearchParams.h"

class QComboBox;
class QStackedWidget;

namespace mailer {
class FolderView;
class HistoryCombo;
class SettingsPage;
class TMailFolder;
struct Services;
}

namespace mailer::filters {
class TConditionFrame;
}

namespace mailer::tools {

class ConditionRows;

// The finder's page "Options", on which the user states the text and the folders of a search. It also
// creates and reads the page "Advanced".
class SearchForm final : public QSplitter {
public:
    enum class Mode { Simple, Advanced, WebLike };
    enum class Branch { WholeTree, Account, Folder }; // the last two are those of the focused row
    enum class Checking { Invert = 0, Uncheck = 1, Check = 2 };

    SearchForm(Services& services, Ref<TUser> account);

    // The caller puts it into the window.
    QWidget& AttributesPage() const;

    Mode GetMode() const;
    void SetMode(Mode mode);
    void FocusText();
    void SetSearchText(const std::string& searchText);

    TFindMsgParams GetParams() const;
    // Returns the captions of the ticked boxes on the page "Advanced" that can exclude messages.
    std::string GetNarrowingBoxes() const;
    std::vector<TMailFolder*> GetFolders() const;
    void Restore(const TSearchHistoryItem& item);
    void AddTextsToHistory();

    // Checks only this folder; for an account's root folder all of its folders, and for null everything.
    void CheckOnly(const TMailFolder* folder);
    void Check(Branch branch, Checking how);

private:
    QWidget* BuildWebPanel();
    QWidget* BuildFolderPanel();
    void BuildAttributes();
    void ListColours();
    bool eventFilter(QObject* object, QEvent* event) override;
    void SetScope(unsigned mask);
    void ChangeLookIn(int choice);
    void CheckNumbers(const std::vector<std::uint32_t>& folders);

    Services& services_;
    const Ref<TUser> account_;
    QStackedWidget* modes_;
    ConditionRows* rows_;
    filters::TConditionFrame* condition_;
    HistoryCombo* query_;
    SettingsPage *scope_, *attributes_;
    QWidget* attributesPage_;
    FolderView* tree_;
    QComboBox* lookIn_;
    std::vector<TColorGroup> colourGroups_; // which can be chosen
    int shownLookIn_ = 0;
    std::vector<std::uint32_t> savedSelection_;
};

}
