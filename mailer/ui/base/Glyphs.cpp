#include "ui/base/Glyphs.h"

#include <QApplication>
#include <QDir>
#include <QEvent>
#include <QPalette>
#include <QRegularExpression>
#include <QStandardPaths>

#include "core/NameTable.h"

namespace mailer {
namespace {

constexpr auto kOlderNames = MakeNameTable<const char*>({
    {"acFemale", "user-identity"},
    {"acMale", "user-identity"},
    {"AccountNewMsgs", "mail-unread-new"},
    {"acUnspec", "user-identity"},
    {"AddrBook", "view-pim-contacts"},
    {"AddrBookFavorites", "bookmarks"},
    {"AddrBookGroup", "system-users"},
    {"bAttach", "mail-attachment"},
    {"bCfmRead", "mail-read"},
    {"bCfmReceipt", "mail-receive"},
    {"bDown", "go-down"},
    {"bKeyManager", "gpg"},
    {"bLeft", "go-previous"},
    {"BlueRuleClosed", "view-filter"},
    {"BlueRuleOpened", "view-filter"},
    {"bNewCustFolder", "folder-new"},
    {"bprefs", "configure"},
    {"bRight", "go-next"},
    {"bUp", "go-up"},
    {"cbChecked", "checkbox"},
    {"CertSmallNormal", "application-pkcs7-mime"},
    {"CertWithPrivateKey", "application-pkcs7-signature"},
    {"Close", "window-close"},
    {"DropDown", "arrow-down"},
    {"FolderClosed", "folder"},
    {"FolderOpened", "folder-open"},
    {"Forward", "mail-forward"},
    {"GreyRuleClosed", "view-filter"},
    {"GreyRuleOpened", "view-filter"},
    {"HighPriority", "emblem-important"},
    {"iAddHrLine", "insert-horizontal-rule"},
    {"logDown", "go-down"},
    {"logError", "dialog-error"},
    {"logInfo", "dialog-information"},
    {"logUp", "go-up"},
    {"LowPriority", "go-down"},
    {"Memo", "view-pim-notes"},
    {"mlvAttach", "mail-attachment"},
    {"mlvDelayed", "appointment-new"},
    {"mlvDraft", "document-edit"},
    {"mlvFlag", "flag-red"},
    {"mlvForward", "mail-forwarded"},
    {"mlvHdrAttach", "mail-attachment"},
    {"mlvHdrDraft", "document-edit"},
    {"mlvHdrFlag", "flag"},
    {"mlvHdrMessage", "mail-message"},
    {"mlvHdrPark", "window-pin"},
    {"mlvHdrPriority", "emblem-important"},
    {"mlvHighEnvelope", "mail-unread-new"},
    {"mlvHighOpen", "mail-mark-important"},
    {"mlvHighPriority", "emblem-important"},
    {"mlvLowEnvelope", "mail-unread"},
    {"mlvLowOpen", "mail-read"},
    {"mlvLowPriority", "go-down"},
    {"mlvNormalEnvelope", "mail-unread"},
    {"mlvNormalIMAP", "mail-download-later"},
    {"mlvNormalOpen", "mail-read"},
    {"mlvPark", "window-pin"},
    {"mlvReply", "mail-replied"},
    {"mlvSigned", "mail-signed"},
    {"mlvSortAsc", "view-sort-ascending"},
    {"mlvSortDesc", "view-sort-descending"},
    {"msgArrowLoad", "mail-download-now"},
    {"NewTpl", "mail-message-new"},
    {"NoPark", "window-unpin"},
    {"OTFE", "lock"},
    {"ovrValid", "dialog-ok"},
    {"ParkLst", "window-pin"},
    {"Print", "document-print"},
    {"RasLogReceive", "mail-receive"},
    {"RasLogSend", "mail-send"},
    {"Reply", "mail-reply-sender"},
    {"SaveMsg", "document-save"},
    {"sbAutoWrap", "text-wrap"},
    {"sbModified", "document-edit"},
    {"SearchText", "edit-find"},
    {"tSrcFirst", "go-first"},
    {"tSrcLast", "go-last"},
    {"tSrcNext", "go-next"},
    {"tSrcPrev", "go-previous"},
});

class ColorFollower : public QObject {
public:
    using QObject::QObject;

    void Take() {
        const QPalette palette = QApplication::palette();
        const bool isDark =
            palette.color(QPalette::Window).lightness() < palette.color(QPalette::WindowText).lightness();
        const QString breeze = isDark ? QStringLiteral("breeze-dark") : QStringLiteral("breeze");
        QIcon::setFallbackThemeName(breeze);
        // A desktop without a theme of its own, or with the one that has a twin for each kind of colours.
        const QString theme = QIcon::themeName();
        if (theme.isEmpty() || theme == QStringLiteral("hicolor") ||
            theme.startsWith(QStringLiteral("breeze")))
            QIcon::setThemeName(breeze);
    }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (watched == qApp && event->type() == QEvent::ApplicationPaletteChange) Take();
        return false;
    }
};

}

QIcon Glyph(std::string_view name) {
    if (name.empty()) return {};
    if (const auto standard = kOlderNames.Find(name)) return QIcon::fromTheme(QString::fromLatin1(*standard));
    return QIcon::fromTheme(
        QString::fromLatin1(name.data(), static_cast<qsizetype>(name.size())).replace(u'_', u'-'));
}

QIcon Glyph(NameId image, const TIdentCache& names) {
    return image > TGuiTag::kNoImage && names.Knows(image) ? Glyph(names.NameOf(image)) : QIcon();
}

QStringList GlyphNames() {
    QStringList found;
    for (const QString& path : QIcon::themeSearchPaths())
        for (const char* folder : {"/breeze/actions/22", "/breeze/status/22", "/breeze/places/22"})
            for (const QString& file :
                 QDir(path + QString::fromLatin1(folder)).entryList({QStringLiteral("*.svg")}))
                found += file.chopped(4).replace(u'-', u'_');
    // What the definition language can't name can't be chosen.
    static const QRegularExpression kName(QStringLiteral("^[A-Za-z0-9_]+$"));
    found = found.filter(kName);
    found.removeDuplicates();
    found.sort();
    return found;
}

void FollowApplicationColors() {
    // Not every platform knows where the system keeps its icon themes.
    QStringList paths = QIcon::themeSearchPaths();
    paths += QStandardPaths::locateAll(QStandardPaths::GenericDataLocation, QStringLiteral("icons"),
                                       QStandardPaths::LocateDirectory);
    paths.removeDuplicates();
    QIcon::setThemeSearchPaths(paths);
    auto* follower = new ColorFollower(qApp);
    follower->Take();
    qApp->installEventFilter(follower);
}

}
