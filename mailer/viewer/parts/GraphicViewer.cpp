#include <QApplication>
#include <QClipboard>
#include <QMimeDatabase>

#include "message/content/AttachmentFiles.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "viewer/parts/PartViewers.h"
#include "viewer/parts/TextNames.h"
#include "viewer/pictures/PictureCanvas.h"

namespace mailer::viewer {

TMsgGraphicViewer::TMsgGraphicViewer(PartViewerHost& host) : canvas_(std::make_unique<PictureCanvas>()) {
    canvas_->setObjectName("PictureView");
    canvas_->setAccessibleName(Lng(NamedText::ViewerPicture));
    canvas_->setContextMenuPolicy(Qt::CustomContextMenu);
    QObject::connect(canvas_.get(), &QWidget::customContextMenuRequested, [this, &host](QPoint point) {
        host.ShowPopup(canvas_->viewport()->mapToGlobal(point));
    });
}

TMsgGraphicViewer::~TMsgGraphicViewer() = default;

QWidget& TMsgGraphicViewer::GetView() { return *canvas_; }

void TMsgGraphicViewer::LoadPart(PreparedPart prepared) {
    if (prepared.problem)
        canvas_->SetNotice(GetAttachmentIcon(*prepared.part), QString::fromStdString(prepared.problem->text));
    else
        canvas_->SetPicture(std::move(prepared.picture));
}

void TMsgGraphicViewer::ClearView() { canvas_->SetPicture({}); }

void TMsgGraphicViewer::CopyToClipboard() {
    if (!canvas_->Pixels().isNull()) QApplication::clipboard()->setImage(canvas_->Pixels());
}

void TMsgGraphicViewer::SetNaturalSize(bool isNatural) {
    canvas_->SetFit(isNatural ? PictureCanvas::Fit::None : PictureCanvas::Fit::Shrink);
}

// The name decides which program opens the file, so the icon follows the name and not the declared type.
// Attached messages are opened here, whatever their names.
QIcon GetAttachmentIcon(const TAttach& part) {
    if (const QIcon icon = QIcon::fromTheme(QStringLiteral("message-rfc822"));
        part.IsMessage() && !icon.isNull())
        return icon;
    const QMimeType type = QMimeDatabase().mimeTypeForFile(QString::fromStdString(SavedNameOf(part)),
                                                           QMimeDatabase::MatchExtension);
    for (const QString& name : {type.iconName(), type.genericIconName()})
        if (const QIcon icon = QIcon::fromTheme(name); !icon.isNull()) return icon;
    return Glyph("bAttach");
}

}
