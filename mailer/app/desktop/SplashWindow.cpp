#include "app/desktop/SplashWindow.h"

#include <QApplication>
#include <QDir>
#include <QPainter>
#include <QRandomGenerator>
#include <QScreen>
#include <QTimer>
#include <QXmlStreamReader>

#include "app/desktop/TextNames.h"
#include "core/Product.h"
#include "store/sounds/Sounds.h"
#include "ui/base/Lng.h"
#include "ui/base/ProgramIcon.h"

namespace mailer {
namespace {

constexpr std::chrono::seconds kShowTime{2};
constexpr QSize kGrid(1024, 768);
constexpr int kMaxDepth = 4;

struct Element {
    QString name;
    QXmlStreamAttributes attributes;
    std::vector<Element> children = {};

    QString Text(const char* attribute) const {
        return attributes.value(QLatin1String(attribute)).toString();
    }
    int Number(const char* attribute) const { return Text(attribute).toInt(); }
};

Element ReadElement(QXmlStreamReader& reader, int depth) {
    Element element{reader.name().toString(), reader.attributes()};
    while (reader.readNextStartElement())
        depth < kMaxDepth ? element.children.push_back(ReadElement(reader, depth + 1))
                          : reader.skipCurrentElement();
    return element;
}

QString ProductName() { return QString::fromStdString(std::string(kProductName)); }
QString Version() { return QString::fromStdString(std::string(kProductVersion)); }

QStringList FindFiles(const QStringList& folders, const QString& mask) {
    QStringList files;
    for (const QString& folder : folders) {
        const QFileInfo pattern(QDir(folder), mask);
        for (const QFileInfo& file : pattern.dir().entryInfoList({pattern.fileName()}, QDir::Files))
            files += file.filePath();
        if (!files.isEmpty()) break;
    }
    return files;
}

QImage ChooseBackground(const Element& background, const QStringList& folders, QSize size) {
    std::vector<std::pair<QString, const Element*>> candidates;
    for (const Element& choice : background.children)
        for (const QString& file : FindFiles(folders, choice.Text("file")))
            candidates.emplace_back(file, &choice);
    if (candidates.empty()) return {};
    const auto& [file, choice] = candidates[QRandomGenerator::global()->bounded(int(candidates.size()))];
    QImage image = QImage(file).convertToFormat(QImage::Format_ARGB32);
    if (!image.isNull() && choice->Text("mode") != "copy")
        image = image.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    if (!QStringList{"1", "true", "hsl"}.contains(choice->Text("colorize"))) return image;
    const QColor accent = QApplication::palette().highlight().color();
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x) {
            const QColor old = image.pixelColor(x, y);
            image.setPixelColor(
                x, y, QColor::fromHsl(accent.hslHue(), accent.hslSaturation(), old.lightness(), old.alpha()));
        }
    return image;
}

QString TextOf(const Element& label) {
    if (label.name == "text") return label.Text("str");
    if (label.name == "textref")
        return QString::fromStdString(FindNamedText(label.Text("id").toStdString()).value_or(""));
    if (label.name == "version") return Version();
    if (label.name == "versionex") return Lng(NamedText::SplashVersion, Version());
    if (label.name == "copyright") return Lng(NamedText::SplashCopyright, ProductName());
    if (label.name == "allright") return Lng(NamedText::SplashAllRights);
    return label.name == "product" ? ProductName() : QString();
}

void DrawLabel(QPainter& painter, const Element& label) {
    const QString style = label.Text("style").toUpper(), align = label.Text("align");
    QFont font = label.Text("font").isEmpty() ? QApplication::font() : QFont(label.Text("font"));
    font.setPixelSize(label.Number("size") != 0 ? std::abs(label.Number("size")) : 15);
    font.setBold(style.contains(u'B'));
    font.setItalic(style.contains(u'I'));
    font.setUnderline(style.contains(u'U'));
    font.setStrikeOut(style.contains(u'S'));
    painter.setFont(font);
    const QColor color(label.Text("color"));
    painter.setPen(color.isValid() ? color : QColor(Qt::black));
    const auto extent = [&](const char* name) {
        return label.Number(name) > 0 ? label.Number(name) : kGrid.width();
    };
    const Qt::Alignment side = align == "right"    ? Qt::AlignRight
                               : align == "center" ? Qt::AlignHCenter
                                                   : Qt::AlignLeft;
    painter.drawText(QRect(label.Number("x"), label.Number("y"), extent("w"), extent("h")),
                     side.toInt() | Qt::TextWordWrap, TextOf(label));
}

QRegion ShapeOf(const Element& root, const Element& layout) {
    QStringList ids;
    if (!layout.Text("region").isEmpty()) ids += layout.Text("region");
    for (const Element& child : layout.children)
        if (child.name == "region") ids += child.Text("id");
    QRegion shape;
    for (const QString& id : ids) {
        const auto region = std::ranges::find_if(root.children, [&](const Element& each) {
            return each.name == "region" && each.Text("id") == id;
        });
        if (region == root.children.end()) return {};
        QPolygon polygon;
        for (const Element& node : region->children) polygon += QPoint(node.Number("x"), node.Number("y"));
        shape ^= QRegion(polygon, Qt::WindingFill);
    }
    return shape;
}

QImage BuiltInPicture(qreal scale) {
    QImage image(QSize(340, 128) * scale, QImage::Format_RGB32);
    image.setDevicePixelRatio(scale);
    image.fill(QColor(0x14, 0x3d, 0x66));
    QPainter painter(&image);
    ProgramIcon().paint(&painter, 24, 24, 80, 80);
    painter.setPen(Qt::white);
    painter.drawText(128, 90, Lng(NamedText::SplashVersion, Version()));
    QFont font = painter.font();
    font.setPixelSize(34);
    painter.setFont(font);
    painter.drawText(126, 64, ProductName());
    return image;
}

}

SplashPicture DrawSplashLayout(const QByteArray& xml, const QStringList& folders, QTime now) {
    QXmlStreamReader reader(xml);
    reader.readNextStartElement();
    const Element root = ReadElement(reader, 0);
    const Element* layout = nullptr;
    for (const Element& each : root.children) {
        if (each.name != "splash") continue;
        layout = &each;
        const std::string range = each.Text("time").toStdString();
        if (!range.empty() && IsInTimeRange(range, std::chrono::minutes(now.hour() * 60 + now.minute())))
            break;
    }
    if (!layout) return {};
    QImage skin;
    for (const Element& child : layout->children)
        if (child.name == "skin")
            for (const QString& file : FindFiles(folders, child.Text("file"))) skin.load(file);
    if (skin.isNull()) return {};

    SplashPicture picture{
        skin.convertToFormat(QImage::Format_ARGB32_Premultiplied), ShapeOf(root, *layout), {}};
    if (const QStringList place = layout->Text("position").split(u';'); place.size() == 2)
        picture.position = QPoint(place[0].toInt(), place[1].toInt());
    QPainter painter(&picture.image);
    for (const Element& child : layout->children) {
        if (child.name != "background") continue;
        painter.drawImage(0, 0, ChooseBackground(child, folders, skin.size()));
        painter.drawImage(0, 0, skin);
    }
    for (const Element& child : layout->children) DrawLabel(painter, child);
    painter.end();
    return picture;
}

TfrmSplash3::TfrmSplash3(QWidget* owner, const std::filesystem::path& dataFolder, bool staysOnTop)
    : QWidget(owner, Qt::SplashScreen | Qt::WindowTransparentForInput | Qt::WindowDoesNotAcceptFocus) {
    setObjectName("frmSplash3");
    setWindowTitle(ProductName());
    setWindowFlag(Qt::WindowStaysOnTopHint, staysOnTop);
    setAttribute(Qt::WA_ShowWithoutActivating);
    const QString program = QApplication::applicationDirPath();
    const QStringList folders{QString::fromStdString(dataFolder), program, program + "/bmps",
                              program + "/../bmps"};
    SplashPicture picture;
    if (const QStringList found = FindFiles(folders.first(2), "joxlogo.xml"); !found.isEmpty())
        if (QFile file(found[0]); file.open(QIODevice::ReadOnly))
            picture = DrawSplashLayout(file.readAll(), folders, QTime::currentTime());
    image_ = picture.image.isNull() ? BuiltInPicture(devicePixelRatioF()) : picture.image;

    setFixedSize(image_.deviceIndependentSize().toSize());
    if (!picture.shape.isEmpty()) setMask(picture.shape);
    const QRect desk = screen()->geometry();
    move(desk.topLeft() + (picture.position
                               ? QPoint(desk.width() * picture.position->x() / kGrid.width(),
                                        desk.height() * picture.position->y() / kGrid.height())
                               : QPoint((desk.width() - width()) / 2, (desk.height() - height()) / 3)));
    QTimer::singleShot(kShowTime, this, &QObject::deleteLater);
    qApp->installEventFilter(this);
}

void TfrmSplash3::paintEvent(QPaintEvent*) { QPainter(this).drawImage(0, 0, image_); }

bool TfrmSplash3::eventFilter(QObject*, QEvent* event) {
    const QEvent::Type type = event->type();
    if (type == QEvent::KeyPress || type == QEvent::MouseButtonPress || type == QEvent::WindowBlocked) {
        hide();
        deleteLater();
    }
    return false;
}

}
