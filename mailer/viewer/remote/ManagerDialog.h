/*
 * Declares the dialog, whose methods share two trees and the download manager's rule list. Adding,
 * removing or moving a rule changes Rules() first and then refills the rows with ShowRules().
 * Buttons, menus and hint links meet in the same methods, which act on the current or selected
 * rows.
 */
#pragma once

#include <QDialog>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "viewer/remote/RemotePictures.h"

class QBoxLayout;
class QCheckBox;
class QComboBox;
class QSplitter;
class QTreeWidget;
class QTreeWidgetItem;

namespace mailer::html {
class HintPages;
class HtmlHints;
struct HintContent;
struct HintLink;
}

namespace mailer::viewer {

// The "Image Download Manager": the pictures that wait for permission, and the rules.
class Tfm_DwnldUrlMngr final : public QDialog {
public:
    Tfm_DwnldUrlMngr(RemotePictures& pictures, QWidget* owner);

    void done(int result) override;

private:
    // In the order of the combo box that chooses it, whose index is cast to this.
    enum class Grouping { Url, Subject, Folder, Sender };
    static constexpr int kUrlColumn = 1;

    QWidget* MakePendingPane();
    QWidget* MakeRulePane();
    // Adds a command as a button and to the list's popup menu.
    void AddCommand(QBoxLayout* buttons, QTreeWidget& list, const char* name, const QString& caption,
                    std::function<void()> run, std::function<bool()> isEnabled);
    void UpdateEnabled();

    void BuildUrlTree();
    std::vector<std::string> SelectedUrls() const;
    void CreateRuleFromNode();

    // The manager's own list, not a copy; a change needs StoreRules() to be saved.
    std::vector<TImgDlRule>& Rules() { return downloads_.Rules().rules; }
    int CurrentRule() const;
    void ShowRules(int current);
    // Without an index, the edited rule is appended.
    void EditRule(const TImgDlRule& proposal, std::optional<int> index);
    void DeleteRule();
    void MoveRule(int by);

    void AttachHints(html::HtmlHints& hints);
    std::optional<html::HintContent> PendingHint(html::HintPages& pages, const QTreeWidgetItem& row);
    std::optional<html::HintContent> RuleHint(html::HintPages& pages, const QTreeWidgetItem& row);
    // False means that the link is of another kind; a link to a row that is gone counts as
    // handled.
    bool RunPendingLink(const html::HintLink& link);
    bool RunRuleLink(const html::HintLink& link);

    RemotePictures& pictures_;
    TDLManager& downloads_;
    QTreeWidget *pending_, *rules_;
    QComboBox *grouping_, *mode_;
    QCheckBox* showsRules_;
    QSplitter* splitter_;
    std::vector<std::pair<QAction*, std::function<bool()>>> commands_;
    // The last member, hence destroyed first, before the child widgets that its callback uses.
    EventWatcher watcher_;
};

}
