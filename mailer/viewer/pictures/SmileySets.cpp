#include "viewer/pictures/SmileySets.h"

#include <QBuffer>
#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QImage>
#include <QPainter>
#include <algorithm>

#include "core/DataFiles.h"
#include "core/Unicode.h"
#include "store/config/Settings.h"

namespace mailer::viewer {
namespace {

namespace fs = std::filesystem;

constexpr qint64 kMaxFileSize = 4 * 1024 * 1024;
constexpr int kFaceSize = 18;
constexpr const char *kPictureFolder = "images", *kRulesFile = "txt2html.regexps";

enum class Mouth { Smile, Frown, Laugh, Tongue, Round, Flat, Skew };

constexpr struct Face {
    std::string_view name, texts;
    Mouth mouth;
    bool winks = false;
} kFaces[] = {
    {"smile", ":) :-) :smile:", Mouth::Smile},    {"wink", ";) ;-) :wink:", Mouth::Smile, true},
    {"sad", ":( :-( :sad:", Mouth::Frown},        {"laugh", ":D :-D :laugh:", Mouth::Laugh},
    {"tongue", ":P :-P :tongue:", Mouth::Tongue}, {"surprise", ":O :-O :surprise:", Mouth::Round},
    {"neutral", ":| :-| :neutral:", Mouth::Flat}, {"doubt", ":-/ :doubt:", Mouth::Skew},
};

std::optional<std::string> ReadPlainFile(const fs::path& path) {
    QFile file(path);
    if (!QFileInfo(file).isFile() || !file.open(QIODevice::ReadOnly)) return std::nullopt;
    return file.read(kMaxFileSize).toStdString();
}

void DrawMouth(QPainter& painter, Mouth mouth) {
    constexpr int kDegree = 16;
    switch (mouth) {
        case Mouth::Smile:
            return painter.drawArc(QRectF(4.5, 5, 9, 8.5), -20 * kDegree, -140 * kDegree);
        case Mouth::Frown:
            return painter.drawArc(QRectF(5, 11, 8, 7), 30 * kDegree, 120 * kDegree);
        case Mouth::Laugh:
            painter.setBrush(Qt::white);
            return painter.drawChord(QRectF(4.5, 6, 9, 8.5), 0, -180 * kDegree);
        case Mouth::Tongue:
            painter.setBrush(QColor(0xE0, 0x50, 0x50));
            painter.drawChord(QRectF(7, 7.5, 4, 8), 0, -180 * kDegree);
            return painter.drawLine(QLineF(5, 11.5, 13, 11.5));
        case Mouth::Round:
            return painter.drawEllipse(QPointF(9, 12.3), 1.6, 2);
        case Mouth::Flat:
            return painter.drawLine(QLineF(5.5, 12, 12.5, 12));
        case Mouth::Skew:
            return painter.drawLine(QLineF(6, 13, 12.5, 11));
    }
}

std::string DrawFace(const Face& face) {
    const QColor ink(0x5A, 0x40, 0x10);
    QImage picture(kFaceSize, kFaceSize, QImage::Format_ARGB32_Premultiplied);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QColor(0xD0, 0x98, 0x10));
    painter.setBrush(QColor(0xFF, 0xD5, 0x45));
    painter.drawEllipse(QRectF(0.5, 0.5, kFaceSize - 1, kFaceSize - 1));
    painter.setPen(QPen(ink, 1.2, Qt::SolidLine, Qt::RoundCap));
    painter.setBrush(ink);
    painter.drawEllipse(QPointF(6.2, 6.6), 0.5, 0.9);
    painter.drawEllipse(QPointF(11.8, 6.6), face.winks ? 1.3 : 0.5, face.winks ? 0.1 : 0.9);
    DrawMouth(painter, face.mouth);
    painter.end();
    QBuffer file;
    picture.save(&file, "PNG");
    return file.data().toStdString();
}

}

SmileySets::SmileySets(Settings& settings, const fs::path& folder, const fs::path& dataFolder)
    : pictureFolder_(folder / kPictureFolder),
      rewriteRules_(TextOfBytes(ReadPlainFile(folder / kRulesFile).value_or(""))) {
    const PathMacros macros(dataFolder);
    const std::string order = settings.Get<"MslOrder2">();
    std::vector<fs::path> sets;
    for (const std::string_view stored : Split(order, '*'))
        if (!stored.empty()) sets.push_back(macros.Expand(stored));
    for (const QString& name : QDir(pictureFolder_).entryList({"*.msl"}, QDir::Files))
        if (const fs::path set = pictureFolder_ / name.toStdString(); !std::ranges::count(sets, set))
            sets.push_back(set);

    std::vector<std::string> names;
    for (const fs::path& set : sets) {
        list_.AddSet(TextOfBytes(ReadPlainFile(set).value_or("")), pictureFolder_);
        names.push_back(macros.Compact(set));
    }
    settings.Set<"MslOrder2">(Join(names, "*"));
    for (const Face& face : kFaces)
        for (const std::string_view text : Split(face.texts, ' '))
            list_.Add({.text = std::string(text), .file = std::string(face.name), .isBuiltIn = true});
}

std::optional<std::string> SmileySets::ReadPicture(const TTextToImageDescr& entry) const {
    if (!entry.isBuiltIn) return ReadPlainFile(pictureFolder_ / entry.file);
    return DrawFace(*std::ranges::find(kFaces, entry.file, &Face::name));
}

std::string SmileySets::Preprocess(std::string_view html) const {
    return ApplyRewriteRules(rewriteRules_, list_.ReplaceInHtml(html));
}

std::shared_ptr<const SmileySets> LoadSmileySets(Settings& settings, const fs::path& dataFolder) {
    std::error_code ignored;
    const bool hasOwn =
        fs::exists(dataFolder / kPictureFolder, ignored) || fs::exists(dataFolder / kRulesFile, ignored);
    const fs::path programFolder = QCoreApplication::applicationDirPath().toStdString();
    return std::make_shared<SmileySets>(settings, hasOwn ? dataFolder : programFolder, dataFolder);
}

}
