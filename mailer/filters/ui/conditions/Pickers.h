#pragma once

#include <QString>
#include <optional>

class QWidget;

namespace mailer {
struct Services;
class TUser;
}

// The dialogs behind the "..." buttons of conditions and actions. Each takes the text of the field and
// returns its new text, or nothing if the user cancels.
namespace mailer::filters {

// Folder paths joined by ";". Paths that name no folder are kept.
std::optional<QString> PickFolders(Services& services, QWidget* owner, const QString& paths);
// Group handles joined by "+".
std::optional<QString> PickGroups(Services& services, QWidget* owner, const QString& groups);
// Names of address books joined by ",".
std::optional<QString> PickBooks(Services& services, QWidget* owner, const QString& names);
std::optional<QString> PickTags(Services& services, QWidget* owner, const QString& tags);

}
