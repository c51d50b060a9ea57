#include "filters/ui/conditions/Pickers.h"

#include <QStringList>

#include "addrbook/AddressBooks.h"
#include "addrbook/ui/BookSelectors.h"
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
    QStringList unresolved;
    for (const QString& piece : paths.split(u';')) {
        const QString path = piece.trimmed();
        if (path.isEmpty()) continue;
        if (TMailFolder* folder = services.store.FindFolder(path.toStdString()))
            found.push_back(folder);
        else
            unresolved += path;
    }
    const auto choice = SelectFolders(owner, services.store,
                                      {.initial = found.empty() ? nullptr : found.front(), .checked = found});
    if (!choice) return std::nullopt;
    QStringList chosen;
    for (const TMailFolder* folder : choice->checked) chosen += QString::fromStdString(folder->GetPath());
    return (chosen + unresolved).join(u';');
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
