#include "viewer/pictures/PictureWindow.h"

#include <QApplication>
#include <QClipboard>
#include <QKeyEvent>
#include <QLabel>
#include <QStatusBar>
#include <QToolBar>
#include <algorithm>
#include <cmath>
#include <utility>

#include "core/FileNames.h"
#include "store/config/Settings.h"
#include "ui/base/Colors.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/shell/Printing.h"
#include "ui/shell/RunInBackground.h"
#include "ui/shell/Services.h"
#include "viewer/pictures/PictureCanvas.h"

namespace mailer::viewer {
namespace {

constexpr std::string_view kSection = "\\PicViewer4";
constexpr int kMaxZoom = 1600, kZoomStep = 10, kCustomGrey = -1;
// The modes of the zoom values -1, -2 and -3.
constexpr PictureCanvas::Fit kFits[] = {PictureCanvas::Fit::Image, PictureCanvas::Fit::Width,
                                        PictureCanvas::Fit::Height};

// Returns the entry of the list of greys that stands for a colour.
int GreyOf(const QColor& color) {
    constexpr struct {
        int upTo, entry;
    } kGreys[] = {{15, 0},    {40, 26},   {65, 51},   {91, 77},   {117, 102}, {143, 128},
                  {161, 153}, {187, 179}, {214, 204}, {240, 229}, {255, 255}};
    if (color.red() != color.green() || color.red() != color.blue()) return kCustomGrey;
    return std::ranges::find_if(kGreys, [&](const auto& grey) { return color.red() <= grey.upTo; })->entry;
}

}

const Command<TfrmPicView4> TfrmPicView4::kCommands[] = {
    {"Close"_id, &TfrmPicView4::Close},         {"Copy"_id, &TfrmPicView4::Copy},
    {"Save"_id, &TfrmPicView4::Save},           {"Print"_id, &TfrmPicView4::Print},
    {"PrintPreview"_id, &TfrmPicView4::Print},  {"PrintSetup"_id, &TfrmPicView4::Print},
    {"NextImage"_id, &TfrmPicView4::NextImage}, {"StepZoom"_id, &TfrmPicView4::StepZoom},
    {"Zoom"_id, &TfrmPicView4::Zoom},           {"StretchFilter"_id, &TfrmPicView4::ChooseFilter},
    {"BkgGray"_id, &TfrmPicView4::ChooseGrey},  {"BkgColor"_id, &TfrmPicView4::ChooseColor},
    {"Rotate"_id, &TfrmPicView4::Rotate},       {"FullScreen"_id, &TfrmPicView4::SetFullScreen},
};

TfrmPicView4::TfrmPicView4(Services& services, std::unique_ptr<TContentAccess> content, int index)
    : services_(services),
      content_(std::move(content)),
      index_(index),
      canvas_(new PictureCanvas),
      position_(new QLabel),
      size_(new QLabel),
      commands_(services.controller.Manager().CreateInstance("PictureViewer"_id)),
      runner_(*this, *commands_, kCommands) {
    setObjectName("frmPicView4");
    setAttribute(Qt::WA_DeleteOnClose);
    canvas_->setObjectName("ImgView");
    canvas_->installEventFilter(this);
    canvas_->viewport()->installEventFilter(this);
    setCentralWidget(canvas_);
    statusBar()->addWidget(position_);
    statusBar()->addWidget(size_);
    commands_->AddClient(this);
    services.controller.ApplyLayoutCollection("PictureViewer"_id, this, {commands_.get()});

    resize(900, 650);
    LoadFormSizes(*this, kSection, [this](FormIntegers& stored) {
        zoom_ = stored.Read("Zoom", zoom_);
        commands_->SetInt("StretchFilter"_id, std::clamp(stored.Read("Filter", 3), 0, 4));
    });
    SetZoom(zoom_);
    const QColor background = ColorOfStored(services.settings.Get<"ImageViewer/Color">());
    SetBackground(background.isValid() ? background : QColor(128, 128, 128));
    canvas_->setFocus();
    LoadPicture();
}

TfrmPicView4::~TfrmPicView4() { commands_->RemoveClient(this); }

void TfrmPicView4::closeEvent(QCloseEvent*) {
    SaveFormSizes(*this, kSection, [this](FormIntegers& stored) {
        stored.Write("Zoom", zoom_);
        stored.Write("Filter", static_cast<int>(commands_->GetInt("StretchFilter"_id)));
    });
}

// One picture is decoded at a time, so a held key skips those in between.
void TfrmPicView4::LoadPicture() {
    setWindowTitle(QString::fromStdString(CleanFileName(content_->GetName(index_))));
    position_->setText(Lng(Text::IndexOfCount, index_ + 1, content_->GetCount()));
    if (std::exchange(isLoading_, true)) return;
    const auto decode = [open = content_->GetOpener(index_)]() -> Result<MailPicture> {
        const auto input = open();
        return input ? DecodeMailPicture(**input) : input.error();
    };
    RunInBackground(services_.executor, this, decode, [this, index = index_](Result<MailPicture> picture) {
        isLoading_ = false;
        if (index != index_) return LoadPicture();
        const QSize size = picture ? picture->pixels.size() : QSize();
        size_->setText(picture ? QStringLiteral("%1x%2").arg(size.width()).arg(size.height()) : QString());
        if (picture)
            canvas_->SetPicture(std::move(*picture));
        else
            canvas_->SetNotice(Glyph("viewimage"), QString::fromStdString(picture.error().text));
    });
}

void TfrmPicView4::SetZoom(int zoom) {
    zoom_ = zoom == 0 || zoom < -std::ssize(kFits) ? -1 : std::min(zoom, kMaxZoom);
    if (zoom_ < 0)
        canvas_->SetFit(kFits[-zoom_ - 1]);
    else
        canvas_->SetScale(zoom_ / 100.0);
    commands_->SetInt("Zoom"_id, zoom_, &runner_);
}

void TfrmPicView4::StepZoom(int steps) {
    const int from = zoom_ > 0 ? zoom_ : static_cast<int>(std::lround(canvas_->Scale() * 10)) * 10;
    if (const int zoom = from + steps * kZoomStep; zoom >= 1 && zoom <= kMaxZoom) SetZoom(zoom);
}

std::optional<std::string> TfrmPicView4::TextOfValue(const TProperty& property) {
    if (property.Id() != "Zoom"_id || property.GetInt() < 1) return std::nullopt;
    return std::to_string(property.GetInt()) + "%";
}

std::optional<PropertyValue> TfrmPicView4::ValueOfText(const TProperty& property, std::string_view text) {
    std::string digits(text);
    std::erase_if(digits, [](char c) { return c == ' ' || c == '%'; });
    const int zoom = ParseInteger<int>(digits).value_or(0);
    if (property.Id() != "Zoom"_id) return std::nullopt;
    return zoom >= 1 && zoom <= kMaxZoom ? zoom : zoom_; // Refused text leaves the zoom as it is.
}

void TfrmPicView4::SetBackground(const QColor& color) {
    canvas_->SetBackground(color);
    services_.settings.Set<"ImageViewer/Color">(StoredColorOf(color));
    commands_->SetInt("BkgGray"_id, GreyOf(color), &runner_);
    commands_->FindProperty("BkgColor"_id)->SetColor(ColorValue{color.rgb() & 0xFFFFFF}, &runner_);
}

void TfrmPicView4::Copy(TProperty&) {
    if (!canvas_->Pixels().isNull()) QApplication::clipboard()->setImage(canvas_->Pixels());
}

void TfrmPicView4::Print(TProperty& command) {
    using Mode = DocumentPrinter::Mode;
    auto* printer = services_.interfaces.Find<DocumentPrinter>();
    if (!printer) return;
    if (command.Id() == "PrintSetup"_id)
        printer->RunPrintSetup(0, this);
    else
        printer->PrintPicture(canvas_->Pixels(), command.Id() == "Print"_id ? Mode::Print : Mode::Preview,
                              this);
}

void TfrmPicView4::NextImage(TProperty& step) {
    const int count = content_->GetCount(), by = static_cast<int>(step.GetInt());
    const int next = by == -2 ? 0 : by == 2 ? count - 1 : (index_ + by + count) % count;
    if (std::exchange(index_, next) != next) LoadPicture();
}

void TfrmPicView4::ChooseFilter(TProperty& filter) {
    canvas_->SetFilter(static_cast<StretchFilter>(filter.GetInt()));
}

void TfrmPicView4::ChooseGrey(TProperty& grey) {
    if (const int level = static_cast<int>(grey.GetInt()); level >= 0)
        SetBackground(QColor(level, level, level));
}

void TfrmPicView4::ChooseColor(TProperty& color) {
    if (const auto value = color.GetColor()) SetBackground(QColor::fromRgb(value->rgb));
}

void TfrmPicView4::Rotate(TProperty& direction) { canvas_->Rotate(direction.GetInt() > 0); }

void TfrmPicView4::SetFullScreen(TProperty& isOn) {
    const bool isFull = isOn.GetBool();
    if (isFull) {
        hiddenBars_ = {statusBar()};
        for (QToolBar* bar : findChildren<QToolBar*>())
            if (bar->isVisible()) hiddenBars_ += bar;
    }
    for (QWidget* bar : findChildren<QWidget*>())
        if (hiddenBars_.contains(bar)) bar->setVisible(!isFull);
    canvas_->setHorizontalScrollBarPolicy(isFull ? Qt::ScrollBarAlwaysOff : Qt::ScrollBarAsNeeded);
    canvas_->setVerticalScrollBarPolicy(canvas_->horizontalScrollBarPolicy());
    setWindowState(windowState().setFlag(Qt::WindowFullScreen, isFull));
}

bool TfrmPicView4::eventFilter(QObject*, QEvent* event) {
    const bool isFull = commands_->GetBool("FullScreen"_id);
    const bool isEscape =
        event->type() == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape;
    if (event->type() == QEvent::MouseButtonDblClick || (isEscape && isFull)) {
        commands_->SetBool("FullScreen"_id, !isFull);
        return true;
    }
    if (isEscape) return close();
    if (event->type() != QEvent::Wheel) return false;
    const auto* wheel = static_cast<QWheelEvent*>(event);
    if (!(wheel->modifiers() & Qt::ControlModifier) || wheel->angleDelta().y() == 0) return false;
    // Touchpads report many small steps.
    wheelRest_ += wheel->angleDelta().y();
    if (std::abs(wheelRest_) >= QWheelEvent::DefaultDeltasPerStep)
        StepZoom(std::exchange(wheelRest_, 0) > 0 ? 1 : -1);
    return true;
}

}
