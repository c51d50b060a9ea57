#include "ui/base/Glyphs.h"

#include <QApplication>
#include <QBuffer>
#include <QDir>
#include <QIconEngine>
#include <QImageReader>
#include <QPainter>
#include <QPixmapCache>
#include <QRegularExpression>
#include <QStandardPaths>
#include <functional>

#include "core/Log.h"
#include "core/NameTable.h"
#include "ui/base/Colors.h"
#include "ui/base/Skin.h"

namespace mailer {
namespace {

constexpr auto kOlderNames = MakeNameTable<const char*>({
    {"AccountNewMsgs", "mail-unread-new"},
    {"acUnspec", "user-identity"},
    {"AddrBook", "view-pim-contacts"},
    {"AddrBookFavorites", "bookmarks"},
    {"AddrBookGroup", "system-users"},
    {"bAttach", "mail-attachment"},
    {"bCfmRead", "mail-read"},
    {"bCfmReceipt", "mail-receive"},
    {"bDown", "go-down"},
    {"bkgMessage", "mail-message"},
    {"bKeyManager", "gpg"},
    {"bLeft", "go-previous"},
    {"BlueRuleClosed", "view-filter"},
    {"BlueRuleOpened", "view-filter"},
    {"bNewCustFolder", "folder-new"},
    {"bprefs", "configure"},
    {"bRight", "go-next"},
    {"bUp", "go-up"},
    {"cbChecked", "checkbox"},
    {"CertSmallNormal", "application-certificate"},
    {"CertWithPrivateKey", "application-pkcs7-mime"}, // a key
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
    {"mlvHdrPriority", "mail-mark-important"},
    {"mlvHighEnvelope", "mail-unread-new"},
    {"mlvHighOpen", "mail-mark-important"},
    {"mlvHighPriority", "mail-mark-important"},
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
    {"NotInABook", "mail-message"},
    {"OTFE", "lock"},
    {"ovrCantVerify", "data-warning"},
    {"ovrEncrypted", "object-locked"},
    {"ovrExpired", "chronometer"},
    {"ovrInvalid", "data-error"},
    {"ovrKey", "gpg"},
    {"ovrUnknown", "question"},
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

// Glyphs that the theme lacks: one of its drawings with an arrow in a lower corner.
struct DirectedGlyph {
    const char* drawing;
    bool isForward;
};
constexpr auto kDirectedGlyphs = MakeNameTable<DirectedGlyph>({
    {"flagged_next", {"flag_red", true}},
    {"flagged_previous", {"flag_red", false}},
    {"unread_next", {"mail_unread", true}},
    {"unread_previous", {"mail_unread", false}},
});

// Glyphs of a person with the sign of a gender in a lower corner.
enum class GenderSign { Male, Female };
constexpr auto kGenderGlyphs =
    MakeNameTable<GenderSign>({{"acFemale", GenderSign::Female}, {"acMale", GenderSign::Male}});

constexpr int kSmallDesign = 16; // Larger glyphs use the theme's design for 22 pixels.
constexpr double kDisabledOpacity = 0.4;
constexpr QRgb kWarm = 0xffe8710a;

TXMLGlyphParser& Skin() {
    static TXMLGlyphParser skin;
    return skin;
}

const QString& BreezeFolder() {
    static const QString kFolder = [] {
        const QString found =
            QStandardPaths::locate(QStandardPaths::GenericDataLocation, "icons/breeze/index.theme");
        return found.isEmpty() ? QStringLiteral("/usr/share/icons/breeze") : QFileInfo(found).path();
    }();
    return kFolder;
}

// Returns the SVG file of a glyph, or an empty text. The theme's designs for 32 pixels and more are coloured
// pictures instead of line drawings, so they are the last choice at any size.
QString FindDesign(const QString& name, bool small) {
    static QHash<std::pair<QString, bool>, QString> known;
    if (const auto found = known.constFind({name, small}); found != known.cend()) return *found;
    const auto search = [&]() -> QString {
        if (name.contains(u'/')) return {};
        for (const char* size : {small ? "16" : "22", small ? "22" : "16", "symbolic", "32", "48"})
            for (const char* kind : {"actions", "places", "status", "devices", "emblems", "mimetypes", "apps",
                                     "preferences", "categories"}) {
                const QString file = BreezeFolder() + u'/' + kind + u'/' + size + u'/' + name + ".svg";
                if (QFile::exists(file)) return file;
            }
        return {};
    };
    return known[{name, small}] = search();
}

// The theme's drawings take their colour from a style class in each file.
QImage RenderDesign(const QString& path, QSize pixels, const QColor& color) {
    static const QRegularExpression kTextColor(R"((\.ColorScheme-Text\s*\{[^}]*?color:)\s*#[0-9a-fA-F]+)");
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return {};
    QBuffer svg;
    svg.setData(QString::fromUtf8(file.readAll()).replace(kTextColor, "\\1" + color.name()).toUtf8());
    QImageReader reader(&svg, "svg");
    reader.setScaledSize(pixels);
    return reader.read();
}

QColor ColorOf(GlyphTone tone, QIcon::Mode mode) {
    const QPalette palette = QApplication::palette();
    if (mode == QIcon::Selected) return palette.color(QPalette::Active, QPalette::HighlightedText);
    if (tone == GlyphTone::Grey) return GetThemeColour(ThemeColour::MutedText, palette);
    if (tone == GlyphTone::Accent) return GetThemeColour(ThemeColour::Accent, palette);
    return tone == GlyphTone::Warm ? QColor(kWarm) : palette.color(QPalette::Active, QPalette::WindowText);
}

// An icon of any size that a function paints on demand.
class PaintedIcon final : public QIconEngine {
public:
    // Paints into a transparent square that starts at the origin.
    using Paint = std::function<void(QPainter&, const QRect& square, QIcon::Mode)>;
    explicit PaintedIcon(Paint paint) : paint_(std::move(paint)) {}

    QIconEngine* clone() const override { return new PaintedIcon(paint_); }
    QSize actualSize(const QSize& size, QIcon::Mode, QIcon::State) override {
        return QSize(1, 1) * std::min(size.width(), size.height());
    }
    void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State) override {
        painter->drawPixmap(rect, Render(rect.size(), painter->device()->devicePixelRatio(), mode));
    }
    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State) override {
        return Render(size, 1, mode);
    }
    QPixmap scaledPixmap(const QSize& size, QIcon::Mode mode, QIcon::State, qreal scale) override {
        // Older versions of Qt pass the size in device pixels.
        return Render(QT_VERSION < QT_VERSION_CHECK(6, 8, 0) ? size / scale : size, scale, mode);
    }

private:
    QPixmap Render(QSize size, qreal scale, QIcon::Mode mode) {
        const QRect square(QPoint(), actualSize(size, mode, QIcon::Off));
        if (square.isEmpty()) return {};
        QPixmap picture(square.size() * scale);
        picture.setDevicePixelRatio(scale);
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
        paint_(painter, square, mode);
        return picture;
    }

    const Paint paint_;
};

// Draws the sign itself, because not every font has it.
QIcon GlyphOfSign(GenderSign sign, GlyphTone tone) {
    return QIcon(new PaintedIcon([=](QPainter& painter, const QRect& square, QIcon::Mode mode) {
        if (mode == QIcon::Disabled) painter.setOpacity(kDisabledOpacity);
        painter.scale(square.width(), square.height());
        painter.setPen(QPen(ColorOf(tone, mode), 0.13, Qt::SolidLine, Qt::RoundCap, Qt::MiterJoin));
        constexpr double kRadius = 0.26;
        if (sign == GenderSign::Male) {
            painter.drawEllipse(QPointF(0.36, 0.64), kRadius, kRadius);
            painter.drawLine(QPointF(0.55, 0.45), QPointF(0.9, 0.1));
            painter.drawPolyline(QPolygonF{{0.6, 0.1}, {0.9, 0.1}, {0.9, 0.4}});
        } else {
            painter.drawEllipse(QPointF(0.5, 0.34), kRadius, kRadius);
            painter.drawLine(QPointF(0.5, 0.6), QPointF(0.5, 0.93));
            painter.drawLine(QPointF(0.32, 0.77), QPointF(0.68, 0.77));
        }
    }));
}

QPixmap ThemePicture(const QString& name, bool small, QSize pixels, const QColor& color, bool tinted) {
    const QString key =
        QStringLiteral("glyph %1 %2 %3 %4 ").arg(small).arg(pixels.width()).arg(color.rgb()).arg(tinted) +
        name;
    QPixmap picture;
    if (QPixmapCache::find(key, &picture)) return picture;
    picture = QPixmap::fromImage(RenderDesign(FindDesign(name, small), pixels, color));
    if (tinted && !picture.isNull()) {
        QPainter painter(&picture);
        painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
        painter.fillRect(picture.rect(), color);
    }
    QPixmapCache::insert(key, picture);
    return picture;
}

class ColorFollower : public QObject {
public:
    using QObject::QObject;

    static void ChooseTheme() {
        const QString theme = IsDark(QApplication::palette()) ? "breeze-dark" : "breeze";
        QIcon::setFallbackThemeName(theme);
        if (QIcon::themeName() != theme) QIcon::setThemeName(theme);
    }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (watched == qApp && event->type() == QEvent::ApplicationPaletteChange) ChooseTheme();
        return false;
    }
};

}

QIcon Glyph(std::string_view name, GlyphTone tone) {
    if (name.empty()) return {};
    const QString id = QString::fromUtf8(name.data(), std::ssize(name));
    if (const auto directed = kDirectedGlyphs.Find(name); directed && !Skin().HasGlyph(id)) {
        const GlyphOverlay arrow{Glyph(directed->isForward ? "go_next" : "go_previous", tone),
                                 directed->isForward ? Qt::BottomRightCorner : Qt::BottomLeftCorner};
        return GlyphWithOverlays(Glyph(directed->drawing, tone), {arrow});
    }
    if (const auto sign = kGenderGlyphs.Find(name); sign && !Skin().HasGlyph(id))
        return GlyphWithOverlays(Glyph("acUnspec", tone),
                                 {{GlyphOfSign(*sign, tone), Qt::BottomRightCorner}});
    const auto mapped = kOlderNames.Find(name);
    const QString themeName = mapped ? QString(*mapped) : QString(id).replace(u'_', u'-');
    if (!Skin().HasGlyph(id) && FindDesign(themeName, true).isEmpty()) return {};
    return QIcon(new PaintedIcon([=](QPainter& painter, const QRect& square, QIcon::Mode mode) {
        const QSize pixels = square.size() * painter.device()->devicePixelRatio();
        if (mode == QIcon::Disabled) painter.setOpacity(kDisabledOpacity);
        if (const QImage own = Skin().FindVariant(id, pixels); !own.isNull())
            return painter.drawImage(square,
                                     own.scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
        painter.drawPixmap(square, ThemePicture(themeName, square.width() <= kSmallDesign, pixels,
                                                ColorOf(tone, mode), tone != GlyphTone::Plain));
    }));
}

QIcon Glyph(NameId image, const TIdentCache& names) {
    return image > TGuiTag::kNoImage && names.Knows(image) ? Glyph(names.NameOf(image)) : QIcon();
}

QIcon GlyphWithColorBar(const QIcon& glyph, const QColor& color) {
    return QIcon(new PaintedIcon([=](QPainter& painter, const QRect& square, QIcon::Mode mode) {
        glyph.paint(&painter, square, Qt::AlignCenter, mode);
        if (mode == QIcon::Disabled) return;
        const QRectF bar = square.adjusted(0, square.height() * 3 / 4, 0, 0);
        painter.setPen(color.isValid() ? color : ColorOf(GlyphTone::Grey, mode));
        painter.setBrush(color.isValid() ? color : QApplication::palette().color(QPalette::Window));
        painter.drawRect(bar.adjusted(0.5, 0.5, -0.5, -0.5));
    }));
}

QIcon GlyphWithOverlays(const QIcon& glyph, std::vector<GlyphOverlay> overlays, double opacity) {
    if (overlays.empty() && opacity == 1) return glyph;
    return QIcon(new PaintedIcon([=](QPainter& painter, const QRect& square, QIcon::Mode mode) {
        painter.setOpacity(opacity);
        glyph.paint(&painter, square, Qt::AlignCenter, mode);
        painter.setOpacity(1);
        for (const auto& [overlay, corner] : overlays) {
            if (!corner) {
                overlay.paint(&painter, square, Qt::AlignCenter, mode);
                continue;
            }
            QRect place(QPoint(), square.size() * 9 / 16);
            if (corner == Qt::TopRightCorner || corner == Qt::BottomRightCorner)
                place.moveRight(square.right());
            if (corner == Qt::BottomLeftCorner || corner == Qt::BottomRightCorner)
                place.moveBottom(square.bottom());
            // Line drawings cannot be read on top of each other.
            painter.setCompositionMode(QPainter::CompositionMode_Clear);
            painter.setPen(Qt::NoPen);
            painter.setBrush(Qt::black);
            painter.drawEllipse(place);
            painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
            overlay.paint(&painter, place, Qt::AlignCenter, mode);
        }
    }));
}

QStringList GlyphNames() {
    QStringList found = Skin().GlyphIds();
    for (const char* folder : {"/actions/22", "/status/22", "/places/22"})
        for (const QString& file : QDir(BreezeFolder() + folder).entryList({"*.svg"}))
            found += file.chopped(4).replace(u'-', u'_');
    // Only names that the definition language can express are offered.
    static const QRegularExpression kName("^[A-Za-z0-9_]+$");
    found = found.filter(kName);
    found.removeDuplicates();
    found.sort();
    return found;
}

bool LoadSkin(const std::filesystem::path& file) {
    const QString folder = QString::fromStdString(file.parent_path().string());
    // A plug-in, which calls this, may name pictures anywhere.
    return Skin().Load(QString::fromStdString(file.string()), {folder, folder + "/BMPS", "/"});
}

void LoadUserSkin(const std::filesystem::path& dataFolder) {
    const QString data = QString::fromStdString(dataFolder.string()),
                  program = QApplication::applicationDirPath();
    const QStringList folders = {data, data + "/BMPS", program, program + "/BMPS", program + "/../BMPS"};
    for (const QString& folder : folders) {
        const QString file = folder + "/joxskin.xml";
        if (!QFile::exists(file)) continue;
        if (!Skin().Load(file, folders)) LogError("Skin", "cannot read " + file.toStdString());
        return;
    }
}

const TXMLGlyphParser& GetSkinParser() { return Skin(); }

void FollowApplicationColors() {
    // Not every platform plug-in knows where the system keeps its icon themes.
    QStringList paths = QIcon::themeSearchPaths() << QFileInfo(BreezeFolder()).path();
    paths.removeDuplicates();
    QIcon::setThemeSearchPaths(paths);
    ColorFollower::ChooseTheme();
    qApp->installEventFilter(new ColorFollower(qApp));
}

}
