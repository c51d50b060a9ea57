#include "filters/ui/conditions/Pickers.h"

#include <QStringList>
#include <algorithm>

#include "addrbook/AddressBooks.h"
#include "addrbook/ui/BookSelectors.h"
#include "filters/conditions/ConditionKinds.h"
#include "msglist/selector/FolderSelector.h"
#include "store/folders/MailStore.h"
#include "ui/shell/Services.h"
#include "ui/shell/TagWindows.h"

namespace mailer::filters {

namespace {

std::vector<addrbook::BookPtr> OpenBooks(Services& services) {
    auto* books = services.interfaces.Find<addrbook::AddressBooks>();
    return books ? books->Books() : std::vector<addrbook::BookPtr>();
}

}

std::optional<QString> PickFolders(Services& services, QWidget* owner, const QString& paths) {
    std::vector<TMailFolder*> found;
    std::vector<std::string> unresolved;
    for (const std::string& path : SplitFolderList(paths.toStdString()))
        if (TMailFolder* folder = services.store.FindFolder(path))
            found.push_back(folder);
        else
            unresolved.push_back(path);
    const auto choice = SelectFolders(owner, services.store,
                                      {.initial = found.empty() ? nullptr : found.front(), .checked = found});
    if (!choice) return std::nullopt;
    std::vector<std::string> chosen;
    for (const TMailFolder* folder : choice->checked) chosen.push_back(folder->GetPath());
    std::ranges::move(unresolved, std::back_inserter(chosen));
    return QString::fromStdString(JoinFolderList(chosen));
}

std::optional<QString> PickGroups(Services& services, QWidget* owner, const QString& groups) {
    const auto chosen = addrbook::SelectGroups(owner, OpenBooks(services), groups.toStdString());
    return chosen ? std::optional(QString::fromStdString(*chosen)) : std::nullopt;
}

std::optional<QString> PickBooks(Services& services, QWidget* owner, const QString& names) {
    const std::vector<addrbook::BookPtr> books = OpenBooks(services);
    const auto nameOf = [](const addrbook::BookPtr& book) { return QString::fromStdString(book->Name()); };
    const QString list = u',' + names + u',';
    std::vector<addrbook::BookPtr> checked;
    for (const addrbook::BookPtr& book : books)
        if (list.contains(u',' + nameOf(book) + u',', Qt::CaseInsensitive)) checked.push_back(book);
    const auto chosen = addrbook::SelectBooks(owner, books, checked);
    if (!chosen) return std::nullopt;
    QStringList chosenNames;
    for (const addrbook::BookPtr& book : *chosen) chosenNames += nameOf(book);
    return chosenNames.join(u',');
}

std::optional<QString> PickTags(Services& services, QWidget* owner, const QString& tags) {
    auto* windows = services.interfaces.Find<TagWindows>();
    std::string text = tags.toStdString();
    if (!windows || !windows->EditTags(text, {}, owner)) return std::nullopt;
    return QString::fromStdString(text);
}

}
