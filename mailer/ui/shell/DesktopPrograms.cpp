#include "ui/shell/DesktopPrograms.h"

#include <QDesktopServices>
#include <QDir>
#include <QFile>
#include <QMimeDatabase>
#include <QStandardPaths>
#include <algorithm>

#include "core/platform/ProgramEnvironment.h"

namespace mailer {
namespace {

bool IsInstalled(const QString& program) {
    return !program.isEmpty() &&
           !QStandardPaths::locate(QStandardPaths::ApplicationsLocation, program).isEmpty();
}

// Calls `found` with the key and the values of each line "key=value;value;" until it returns true.
template <class Found>
bool AnyLine(const QString& path, Found found) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return false;
    for (bool isRemoved = false; !file.atEnd();) {
        const QString line = QString::fromUtf8(file.readLine()).trimmed();
        if (line.startsWith(u'[')) isRemoved = line == u"[Removed Associations]";
        const qsizetype sign = isRemoved ? -1 : line.indexOf(u'=');
        if (sign > 0 && found(line.left(sign), line.mid(sign + 1).split(u';', Qt::SkipEmptyParts)))
            return true;
    }
    return false;
}

// Returns the names under which programs may offer to open the URL.
QStringList TypesOf(const QUrl& url) {
    if (!url.isLocalFile()) return {QStringLiteral("x-scheme-handler/") + url.scheme()};
    const QMimeType type = QMimeDatabase().mimeTypeForFile(url.toLocalFile());
    QStringList names = QStringList{type.name()} + type.aliases() + type.allAncestors();
    names.removeAll(QStringLiteral("application/octet-stream"));
    return names;
}

bool IsOffered(const QStringList& types) {
    const auto namesProgram = [&](const QString& key, const QStringList& programs) {
        return types.contains(key) && std::ranges::any_of(programs, IsInstalled);
    };
    for (const QString& folder : QStandardPaths::standardLocations(QStandardPaths::GenericConfigLocation))
        if (AnyLine(folder + QStringLiteral("/mimeapps.list"), namesProgram)) return true;
    for (const QString& folder : QStandardPaths::standardLocations(QStandardPaths::ApplicationsLocation)) {
        for (const char* list : {"/mimeapps.list", "/defaults.list", "/mimeinfo.cache"})
            if (AnyLine(folder + QLatin1String(list), namesProgram)) return true;
        if (QFile::exists(folder + QStringLiteral("/mimeinfo.cache"))) continue;
        for (const QString& entry : QDir(folder).entryList({QStringLiteral("*.desktop")}, QDir::Files))
            if (AnyLine(folder + u'/' + entry, [&](const QString& key, const QStringList& offered) {
                    return key == u"MimeType" && std::ranges::any_of(offered, [&](const QString& type) {
                               return types.contains(type);
                           });
                }))
                return true;
    }
    return false;
}

}

bool HasProgramFor(const QUrl& url) {
    if (qgetenv("XDG_CURRENT_DESKTOP").contains("KDE")) return true;
    if (IsOffered(TypesOf(url))) return true;
    // A browser need not be registered.
    return url.scheme().startsWith(u"http") &&
           (!qgetenv("BROWSER").isEmpty() ||
            std::ranges::any_of(std::initializer_list<const char*>{"x-www-browser", "www-browser"},
                                [](const char* name) {
                                    return !QStandardPaths::findExecutable(QLatin1String(name)).isEmpty();
                                }));
}

bool OpenWithDesktop(const QUrl& url) {
    const platform::InProgramEnvironment forProgram;
    return QDesktopServices::openUrl(url);
}

}
