#include "viewer/print/PrintPreview.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QPointer>
#include <QPushButton>
#include <QRadioButton>
#include <QScreen>
#include <QToolButton>
#include <QWheelEvent>

#include "core/Log.h"
#include "html/css/Values.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FormPlacement.h"
#include "viewer/print/Rulers.h"
#include "viewer/print/TextNames.h"

namespace mailer::viewer {
namespace {

namespace P = PrintProperty;

constexpr std::string_view kSection = "\\PrnPreview";
constexpr int kScreenInset = 40, kPageGap = 10, kRulerGap = 4;

}

class TfmPrnPreview::PageImage final : public QWidget {
public:
    using QWidget::QWidget;

    void Set(QImage pixels, const QString& notice) {
        pixels_ = std::move(pixels);
        setAccessibleDescription(notice);
        update();
    }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.fillRect(rect(), Qt::white);
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        painter.drawImage(rect(), pixels_);
        painter.setPen(Qt::darkGray);
        painter.drawRect(rect().adjusted(0, 0, -1, -1));
        painter.drawText(rect().adjusted(kScreenInset, 0, -kScreenInset, 0),
                         Qt::AlignCenter | Qt::TextWordWrap, accessibleDescription());
    }

private:
    QImage pixels_;
};

struct TfmPrnPreview::Request {
    TPrintMsgData job;
    int jobRevision;
    html::PageGeometry geometry;
    int page;
    QSize pixels;
};

struct TfmPrnPreview::Rendered {
    int page = 1, pageCount = 0;
    QImage pixels;
    std::string problem;
};

// Keeps the laid-out document between requests.
class TfmPrnPreview::Renderer {
public:
    Renderer(const PrintContext& context, std::stop_token stop) : context_(context), stop_(std::move(stop)) {}

    Rendered Render(const Request& request) {
        if (!printout_ || jobRevision_ != request.jobRevision) {
            Result<std::unique_ptr<Printout>> made = Printout::Create(request.job, context_, stop_);
            if (!made) return {.problem = made.error().text};
            printout_ = std::move(*made);
            jobRevision_ = request.jobRevision;
            geometry_ = {};
        }
        if (geometry_ != request.geometry) pageCount_ = printout_->Paginate(request.geometry);
        geometry_ = request.geometry;

        Rendered rendered{std::min(request.page, pageCount_), pageCount_,
                          QImage(request.pixels, QImage::Format_RGB32)};
        rendered.pixels.fill(Qt::white);
        QPainter painter(&rendered.pixels);
        painter.setRenderHint(QPainter::Antialiasing);
        const double scale = static_cast<double>(request.pixels.width()) / geometry_.size.width();
        painter.scale(scale, scale);
        printout_->PaintPage(painter, rendered.page);
        painter.end();
        return rendered;
    }

private:
    const PrintContext& context_;
    const std::stop_token stop_;
    std::unique_ptr<Printout> printout_;
    int jobRevision_ = 0, pageCount_ = 0;
    html::PageGeometry geometry_;
};

TfmPrnPreview::TfmPrnPreview(TPrintMsgData job, const PrintContext& context,
                             platform::RequestQueue& mainQueue, PrinterChoice& printer, Handlers handlers,
                             QWidget* owner)
    : QDialog(owner),
      job_(std::move(job)),
      mainQueue_(mainQueue),
      choice_(printer),
      handlers_(std::move(handlers)),
      area_(new QWidget),
      image_(new PageImage(area_)),
      topRuler_(new PageRuler(Qt::Horizontal, *image_, area_)),
      leftRuler_(new PageRuler(Qt::Vertical, *image_, area_)) {
    setObjectName("fmPrnPreview");
    setWindowTitle(Lng(NamedText::PrintPreviewCaption));
    setWindowFlag(Qt::WindowMaximizeButtonHint);
    area_->setObjectName("bPanel");
    area_->setFocusPolicy(Qt::StrongFocus);
    area_->setMinimumSize(240, 240);
    area_->installEventFilter(this);
    image_->setObjectName("prnimage");
    image_->Set({}, Lng(NamedText::PreviewPreparing));
    topRuler_->setObjectName("RulerTop");
    topRuler_->setAccessibleName(Lng(NamedText::PreviewTopRuler));
    leftRuler_->setObjectName("RulerLeft");
    leftRuler_->setAccessibleName(Lng(NamedText::PreviewLeftRuler));
    topRuler_->onChange = leftRuler_->onChange = [this] { MarginsDragged(); };

    auto* lines = new QVBoxLayout(this);
    lines->addLayout(BuildTools());
    lines->addWidget(area_, 1);
    area_->setFocus();

    worker_.Start("print preview", [this, &context](std::stop_token stop) {
        Renderer renderer(context, stop);
        renderer_ = &renderer;
        requests_.Serve(stop);
    });
    setGeometry(screen()->availableGeometry() - (QMargins() + kScreenInset));
    LoadFormSizes(*this, kSection);
    ReadPrinter();
}

QBoxLayout* TfmPrnPreview::BuildTools() {
    auto* tools = new QHBoxLayout;
    const auto add = [&](QAbstractButton* button, const char* name, TextId caption, const char* glyph,
                         std::function<void()> run) {
        button->setObjectName(name);
        button->setText(Lng(caption));
        if (glyph) button->setIcon(Glyph(glyph));
        if (auto* push = qobject_cast<QPushButton*>(button)) push->setAutoDefault(false);
        if (qobject_cast<QToolButton*>(button)) button->setToolTip(button->text());
        if (run) connect(button, &QAbstractButton::clicked, this, std::move(run));
        tools->addWidget(button);
        return button;
    };
    const auto group = [this](std::initializer_list<QAbstractButton*> buttons) {
        auto* exclusive = new QButtonGroup(this);
        for (QAbstractButton* button : buttons) exclusive->addButton(button);
    };

    back_ = add(new QToolButton, "bPageBack", NamedText::PreviewBack, "go_previous",
                [this] { ShowPage(page_ - 1); });
    tools->addWidget(pageEdit_ = new QLineEdit);
    pageEdit_->setObjectName("ed_curpage");
    pageEdit_->setAccessibleName(Lng(NamedText::PreviewPage));
    pageEdit_->setAlignment(Qt::AlignRight);
    pageEdit_->setFixedWidth(fontMetrics().horizontalAdvance(QStringLiteral("000000")));
    connect(pageEdit_, &QLineEdit::textEdited, this, [this](const QString& text) {
        if (const int page = text.toInt(); page > 0) ShowPage(page);
    });
    connect(pageEdit_, &QLineEdit::editingFinished, this, &TfmPrnPreview::UpdateControls);
    tools->addWidget(countLabel_ = new QLabel);
    countLabel_->setObjectName("l_pcount");
    forward_ = add(new QToolButton, "bPageForward", NamedText::PreviewForward, "go_next",
                   [this] { ShowPage(page_ + 1); });
    tools->addStretch();

    tools->addWidget(new QLabel(Lng(NamedText::PreviewOrientation)));
    portrait_ = add(new QRadioButton, "cbPortrait", NamedText::PreviewPortrait, nullptr,
                    [this] { SetOrientation(QPageLayout::Portrait); });
    landscape_ = add(new QRadioButton, "cbLandscape", NamedText::PreviewLandscape, nullptr,
                     [this] { SetOrientation(QPageLayout::Landscape); });
    group({portrait_, landscape_});
    add(new QPushButton, "bPrnSetup", NamedText::PreviewPrinterSetup, "printer", [this] {
        StoreMargins();
        if (choice_.RunPrinterSetup(this)) ReadPrinter();
    });
    add(new QPushButton, "bPageSetup", NamedText::PreviewPageSetup, "document_properties", [this] {
        StoreMargins();
        if (handlers_.pageSetup(job_, this)) ++jobRevision_;
        ReadPrinter();
    });
    tools->addStretch();

    currentPage_ = add(new QRadioButton, "rbCurrentPage", NamedText::PreviewCurrentPage, nullptr, {});
    allPages_ = add(new QRadioButton, "rbAllPages", NamedText::PreviewAllPages, nullptr, {});
    group({currentPage_, allPages_});
    allPages_->setChecked(true);
    print_ = add(new QPushButton, "bPrint", NamedText::PreviewPrint, "document_print", [this] {
        StoreMargins();
        TPrintMsgData job = job_;
        if (currentPage_->isChecked()) job.pages.addPage(page_);
        handlers_.print(std::move(job), this);
        ReadPrinter();
    });
    return tools;
}

void TfmPrnPreview::ReadPrinter() {
    printer_ = choice_.CreatePrinter();
    (printer_->pageLayout().orientation() == QPageLayout::Portrait ? portrait_ : landscape_)
        ->setChecked(true);
    Arrange();
}

void TfmPrnPreview::SetOrientation(QPageLayout::Orientation orientation) {
    printer_->setPageOrientation(orientation);
    choice_.Remember(*printer_);
    Arrange();
}

void TfmPrnPreview::Arrange() {
    const Result<html::PageGeometry> geometry =
        html::TPrinterInfoPrn(*printer_).GetPageGeometry(MarginsOf(job_.settings));
    if (!geometry) return Show({.problem = geometry.error().text});
    geometry_ = *geometry;

    const int thickness = fontMetrics().height() + 4, side = thickness + kRulerGap + kPageGap;
    const QRect room = area_->rect() - QMargins(side, side, kPageGap, kPageGap);
    QRect page({}, geometry_.size.scaled(room.size(), Qt::KeepAspectRatio).expandedTo({1, 1}));
    page.moveCenter(room.center());
    image_->setGeometry(page);
    topRuler_->setGeometry(page.x(), page.y() - kRulerGap - thickness, page.width(), thickness);
    leftRuler_->setGeometry(page.x() - kRulerGap - thickness, page.y(), thickness, page.height());

    const double dots = geometry_.scale * html::kPixelsPerInch;
    const QMargins& margins = geometry_.margins;
    topRuler_->SetPage(geometry_.size.width() / dots, {margins.left() / dots, margins.right() / dots});
    leftRuler_->SetPage(geometry_.size.height() / dots, {margins.top() / dots, margins.bottom() / dots});
    ShowPage(page_);
}

void TfmPrnPreview::ShowPage(int page) {
    page_ = std::clamp(page, 1, std::max(pageCount_, 1));
    UpdateControls();
    if (geometry_.size.isEmpty()) return;
    const Request request{job_, jobRevision_, geometry_, page_, image_->size() * devicePixelRatioF()};
    requests_.Post([this, request, number = ++latestRequest_, alive = QPointer(this)] {
        if (number != latestRequest_) return;
        Rendered rendered;
        try {
            rendered = renderer_->Render(request);
        } catch (const std::exception& exception) {
            LogError("Msg2Prn", "preview", &exception);
            rendered.problem = exception.what();
        }
        mainQueue_.Post([alive, number, rendered = std::move(rendered)] {
            if (alive && number == alive->latestRequest_) alive->Show(rendered);
        });
    });
}

void TfmPrnPreview::Show(const Rendered& rendered) {
    page_ = rendered.page;
    pageCount_ = rendered.pageCount;
    image_->Set(rendered.pixels, QString::fromStdString(rendered.problem));
    UpdateControls();
}

void TfmPrnPreview::UpdateControls() {
    if (pageEdit_->text().toInt() != page_) pageEdit_->setText(QString::number(page_));
    countLabel_->setText(pageCount_ ? Lng(NamedText::PreviewPageCount, CountText(pageCount_)) : QString());
    back_->setEnabled(page_ > 1);
    forward_->setEnabled(page_ < pageCount_);
    print_->setEnabled(pageCount_ > 0);
    for (QAbstractButton* range : {currentPage_, allPages_}) range->setEnabled(pageCount_ > 1);
}

void TfmPrnPreview::MarginsDragged() {
    job_.settings.Set(P::MarginLeft, topRuler_->GetMargins().near);
    job_.settings.Set(P::MarginRight, topRuler_->GetMargins().far);
    job_.settings.Set(P::MarginTop, leftRuler_->GetMargins().near);
    job_.settings.Set(P::MarginBottom, leftRuler_->GetMargins().far);
    hasNewMargins_ = true;
    Arrange();
}

void TfmPrnPreview::StoreMargins() {
    if (std::exchange(hasNewMargins_, false)) handlers_.storeMargins(job_, this);
}

bool TfmPrnPreview::eventFilter(QObject* watched, QEvent* event) {
    if (watched == area_ && event->type() == QEvent::Resize && printer_) Arrange();
    return QDialog::eventFilter(watched, event);
}

void TfmPrnPreview::keyPressEvent(QKeyEvent* event) {
    if (event->key() != Qt::Key_PageUp && event->key() != Qt::Key_PageDown)
        return QDialog::keyPressEvent(event);
    ShowPage(page_ + (event->key() == Qt::Key_PageUp ? -1 : 1));
}

void TfmPrnPreview::wheelEvent(QWheelEvent* event) {
    wheelRest_ += event->angleDelta().y();
    if (std::abs(wheelRest_) >= QWheelEvent::DefaultDeltasPerStep)
        ShowPage(page_ + (std::exchange(wheelRest_, 0) > 0 ? -1 : 1));
}

void TfmPrnPreview::done(int result) {
    SaveFormSizes(*this, kSection);
    QDialog::done(result);
}

}
