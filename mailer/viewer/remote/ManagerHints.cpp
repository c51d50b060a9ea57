/*
 * Fills hint pages for the rows of both lists and carries out the links on those pages. A page
 * holds a row's number, made by IdOf() when the page is expanded; a clicked link brings it back
 * and RowOf() finds the row again, which works only while the rows stay as they were. A link makes
 * that row current and then uses the same methods as the dialog's buttons.
 */
#include <QComboBox>
#include <QTreeWidget>

#include "html/hints/HtmlHints.h"
#include "templates/AccountTemplate.h"
#include "ui/base/Lng.h"
#include "viewer/remote/ManagerDialog.h"
#include "viewer/remote/RuleDialog.h"
#include "viewer/remote/TextNames.h"

// The hint pages of the manager's two lists. A row's id is its position among all rows, counted from 1.
namespace mailer::viewer {
namespace {

using Values = std::initializer_list<std::pair<const char*, QString>>;

// Groups count too: with a group of two pictures followed by another group, the first group is 1,
// its pictures are 2 and 3, and the next group is 4. A null row gives 0, which RowOf() rejects.
int IdOf(QTreeWidget& list, const QTreeWidgetItem* row) {
    int id = 1;
    for (QTreeWidgetItemIterator each(&list); row && *each; ++each, ++id)
        if (*each == row) return id;
    return 0;
}

QTreeWidgetItem* RowOf(QTreeWidget& list, std::string_view idText) {
    const int id = ParseInteger<int>(idText).value_or(0);
    if (id < 1) return nullptr;
    QTreeWidgetItemIterator row(&list);
    // Moving past the last row ends at null, so a number that is too large gives no row.
    return *(row += id - 1);
}

std::optional<html::HintContent> Expand(html::HintPages& pages, std::string_view name, Values values) {
    templates::TAccountTemplate processor(pages.Help());
    for (const auto& [macro, value] : values) processor.state.overrides[macro] = value.toStdString();
    return pages.Expand(name, processor);
}

}

void Tfm_DwnldUrlMngr::AttachHints(html::HtmlHints& hints) {
    const auto attach = [&](QTreeWidget* list, auto getPage, auto execute) {
        // Attached to the viewport because itemAt() expects its coordinates.
        hints.Attach(*list->viewport(),
                     {[list](QPoint point) { return reinterpret_cast<std::uintptr_t>(list->itemAt(point)); },
                      [=, this, &hints](QPoint point, const html::THelpControler::Receiver& receive) {
                          const QTreeWidgetItem* row = list->itemAt(point);
                          receive(row ? (this->*getPage)(hints.Pages(), *row) : std::nullopt);
                      },
                      std::bind_front(execute, this)});
    };
    attach(pending_, &Tfm_DwnldUrlMngr::PendingHint, &Tfm_DwnldUrlMngr::RunPendingLink);
    attach(rules_, &Tfm_DwnldUrlMngr::RuleHint, &Tfm_DwnldUrlMngr::RunRuleLink);
    // The ids in a visible page would no longer be those of the rows.
    connect(pending_->model(), &QAbstractItemModel::modelAboutToBeReset, &hints,
            [&hints] { hints.HideHint(); });
}

// Serves both kinds of row. A group has no address and no stored context, and value() gives empty
// text for positions missing from its list. The extension is the text after the last dot, "jpg"
// for "a.min.jpg"; a name without a dot is tested for, because section() would return it whole.
std::optional<html::HintContent> Tfm_DwnldUrlMngr::PendingHint(html::HintPages& pages,
                                                               const QTreeWidgetItem& row) {
    const QString url = row.text(kUrlColumn);
    const QStringList context = row.data(0, Qt::UserRole).toStringList();
    return Expand(pages, row.parent() ? "UnknownUrl.html" : "UnknownUrlNode.html",
                  {{"UnknownImgUrl", url},
                   {"UnknownImgFolder", context.value(0)},
                   {"UnknownImgSender", context.value(1)},
                   {"UnknownImgSubject", context.value(2)},
                   {"UnknownImgSortType", QString::number(grouping_->currentIndex())},
                   {"UnknownImgName", row.text(0)},
                   {"UnknownImgSite", QString::fromStdString(SiteOf(url.toStdString()))},
                   {"UnknownImgExt",
                    row.parent() && row.text(0).contains(u'.') ? row.text(0).section(u'.', -1) : QString()},
                   {"UnknownImgId", QString::number(IdOf(*pending_, &row))}});
}

std::optional<html::HintContent> Tfm_DwnldUrlMngr::RuleHint(html::HintPages& pages,
                                                            const QTreeWidgetItem& row) {
    const int id = IdOf(*rules_, &row);
    // The list is flat and ShowRules() makes one row per rule in the same order, so id 1 is index
    // 0.
    const TImgDlRule& rule = Rules()[id - 1];
    return Expand(
        pages, "UrlDownloadRule.html",
        {{"DownloadRuleEnable", Lng(rule.enabled ? NamedText::DlHintEnabled : NamedText::DlHintDisabled)},
         {"DownloadRuleAlow", Lng(rule.allow ? Text::Allow : Text::Forbid)},
         {"DownloadRuleSource", CaptionOf(rule.source)},
         {"DownloadRuleCondition", CaptionOf(rule.condition)},
         {"DownloadRuleString", QString::fromStdString(rule.pattern)},
         {"DownloadRuleId", QString::number(id)},
         {"DownloadRuleEnableN", QString::number(rule.enabled)},
         {"DownloadRuleAlowN", QString::number(rule.allow)}});
}

bool Tfm_DwnldUrlMngr::RunPendingLink(const html::HintLink& link) {
    if (!link.Is("UnknownUrl")) return false;
    QTreeWidgetItem* row = RowOf(*pending_, link.argument);
    if (!row) return true;
    // Replaces an extended selection, so that SelectedUrls() returns this row's picture, or its
    // group's pictures, and none selected before.
    pending_->setCurrentItem(row, 0, QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
    if (link.Does("download")) downloads_.AllowAndDownload(SelectedUrls());
    if (link.Does("delete")) downloads_.ForgetWaiting(SelectedUrls());
    if (link.Does("createrule")) CreateRuleFromNode();
    if (link.Does("deleteall")) downloads_.ClearBlocked();
    if (link.Does("downloadall")) downloads_.AllowAll();
    return true;
}

bool Tfm_DwnldUrlMngr::RunRuleLink(const html::HintLink& link) {
    if (!link.Is("DownloadRule")) return false;
    QTreeWidgetItem* row = RowOf(*rules_, link.argument);
    if (!row) return true;
    rules_->setCurrentItem(row);
    const int index = CurrentRule();
    // The itemChanged handler writes the new state to the rule. This is the last use of `row`, as
    // the calls below can refill the list and delete its rows.
    if (link.Does("enable") || link.Does("disable"))
        row->setCheckState(0, link.Does("enable") ? Qt::Checked : Qt::Unchecked);
    if (link.Does("new")) EditRule({}, std::nullopt);
    if (link.Does("edit")) EditRule(Rules()[index], index);
    if (link.Does("delete")) DeleteRule();
    // A link bypasses the enabled state of the commands, so the bounds for MoveRule() are checked
    // here.
    if (link.Does("moveup") && index > 0) MoveRule(-1);
    if (link.Does("movedown") && index + 1 < std::ssize(Rules())) MoveRule(1);
    return true;
}

}
