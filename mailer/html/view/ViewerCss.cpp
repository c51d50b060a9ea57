#include "html/view/ViewerCss.h"

#include <QKeyEvent>
#include <QScopedValueRollback>

#include "core/Log.h"
#include "html/layout/CssDriver.h"
#include "html/parser/Entities.h"
#include "html/text/HtmlToText.h"
#include "html/view/DefaultStyle.h"
#include "html/view/QtValues.h"
#include "message/charsets/Charset.h"

// Settings and loading. ViewerCssPrint.cpp has the printing.
namespace mailer::html {
namespace {

constexpr int kSliceMilliseconds = 25;
// A load that takes longer shows what it has once.
constexpr int kFirstScreenMilliseconds = 150;
constexpr int kFirstScreenLength = 10'000;
// The bytes are kept during a load in case the plain text must be shown, unless that would itself take too
// much memory.
constexpr std::size_t kMaxFallbackBytes = 16 * 1024 * 1024;

const Charset* NamedCharset(std::string_view name) {
    const Charset* charset = FindCharset(name);
    return charset == &DefaultCharset() ? nullptr : charset;
}

}

struct TViewerCss::Load {
    enum class Stage { Clear, Parse, Build };

    Stage stage = Stage::Clear;
    std::string rawHtml;
    Loss loss = Loss::None;
    bool isStopped = false;
    bool isSilent = false; // ClearDocument is no load for the owner.
    bool hasFirstScreen = false;
    QElapsedTimer clock;
};

TViewerCss::TViewerCss(QWidget* parent) : TViewerCss(nullptr, parent) {}

TViewerCss::TViewerCss(TPrinterInfo& printer, QWidget* parent) : TViewerCss(&printer, parent) { hide(); }

TViewerCss::TViewerCss(TPrinterInfo* printer, QWidget* parent)
    : TCssViewer(printer != nullptr, parent), printer_(printer), charset_(&DefaultCharset()) {
    loadTimer_.setSingleShot(true);
    connect(&loadTimer_, &QTimer::timeout, this, [this] { ReadChunks(printer_ != nullptr); });
}

TViewerCss::~TViewerCss() = default;

void TViewerCss::SetUserCharSetStr(std::string_view name) {
    if (name.empty() || EqualNoCase(name, "default")) {
        userCharset_ = nullptr;
    } else if (const Charset* charset = NamedCharset(name)) {
        userCharset_ = charset;
    }
}

void TViewerCss::LoadFromText(std::string rawHtml) {
    StartLoad(std::make_shared<Load>(Load{.rawHtml = std::move(rawHtml)}));
}

void TViewerCss::ClearDocument() {
    StartLoad(std::make_shared<Load>(Load{.isSilent = true}));
    ReadChunks(true);
}

void TViewerCss::CompleteLayout() { load_ ? ReadChunks(true) : Relayout(); }

void TViewerCss::StopLoading() {
    if (!load_) return;
    load_->isStopped = true;
    ReadChunks(true);
}

void TViewerCss::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape && IsLoading()) return StopLoading();
    TCssViewer::keyPressEvent(event);
}

void TViewerCss::StartLoad(std::shared_ptr<Load> load) {
    load_ = std::move(load);
    load_->clock.start();
    SetLoading(true);
    ReadChunks(printer_ != nullptr);
}

void TViewerCss::ReadChunks(bool toTheEnd) {
    if (!load_) return;
    if (isBusy_) return loadTimer_.start(kSliceMilliseconds);
    // A handler may start another load, which replaces `load_`.
    const std::shared_ptr<Load> load = load_;
    bool isRunning = true;
    {
        const QScopedValueRollback busy(isBusy_, true);
        QElapsedTimer slice;
        slice.start();
        while (isRunning && load == load_ && (toTheEnd || slice.elapsed() < kSliceMilliseconds)) {
            try {
                isRunning = StepLoad(*load);
            } catch (const std::exception& exception) {
                LogError("HtmlView", "load", &exception);
                // The first failure falls back to the plain text, and a second one to nothing.
                if (load->loss == Loss::ShownAsText) std::string().swap(load->rawHtml);
                load->loss = load->rawHtml.empty() ? Loss::TextMissing : Loss::ShownAsText;
                load->stage = Load::Stage::Clear;
            }
        }
    }
    if (load != load_) return;
    if (!isRunning) return FinishLoad(*load);

    loadTimer_.start(0);
    if (!load->hasFirstScreen && GetTextLength() > kFirstScreenLength &&
        load->clock.elapsed() > kFirstScreenMilliseconds) {
        load->hasFirstScreen = true;
        Relayout();
    }
}

bool TViewerCss::StepLoad(Load& load) {
    if (load.stage == Load::Stage::Clear) {
        ClearScreen(viewStyle.font.family(), viewStyle.backgroundColor);
        load.stage = Load::Stage::Parse;
        return true;
    }
    if (load.stage == Load::Stage::Parse) {
        StartParsing(load);
        return true;
    }
    if (!load.isStopped) return Driver().Step();
    if (!Driver().Stop()) load.loss = Loss::TextMissing;
    return false;
}

void TViewerCss::StartParsing(Load& load) {
    if (load.rawHtml.size() > kMaxDocumentBytes) {
        // The cut is before a space if possible, so that it does not split a character.
        const std::size_t space = load.rawHtml.find_last_of(" \n", kMaxDocumentBytes);
        load.rawHtml.resize(space != std::string::npos && space > kMaxDocumentBytes / 2 ? space
                                                                                        : kMaxDocumentBytes);
        load.loss = Loss::TextMissing;
    }

    documentCharset_ = NamedCharset(GetHtmlCharset(load.rawHtml));
    // The declaration was readable as ASCII, so one that says UTF-16 is wrong.
    if (documentCharset_ && documentCharset_->Name().starts_with("utf-16")) documentCharset_ = nullptr;
    charset_ = userCharset_ ? userCharset_ : documentCharset_ ? documentCharset_ : &DefaultCharset();

    TCssDriver::Setup setup{BuildDefaultStyleSheet(viewStyle), layoutOptions,
                            printer_ ? printOptions.borderWidth : -1};
    std::string kept;
    if (load.rawHtml.size() <= kMaxFallbackBytes) kept = load.rawHtml;
    if (load.loss == Loss::ShownAsText) {
        const std::string text = EscapeMarkup(HtmlToPlainText(charset_->Decode(load.rawHtml)));
        SetDriver(std::make_unique<TCssDriver>(Host(), "<div style=\"white-space: pre-wrap\">" + text,
                                               Utf8Charset(), std::move(setup)));
    } else {
        SetDriver(std::make_unique<TCssDriver>(Host(), std::move(load.rawHtml), *charset_, std::move(setup)));
    }
    load.rawHtml = std::move(kept);
    load.stage = Load::Stage::Build;
}

void TViewerCss::FinishLoad(const Load& load) {
    SetLoss(load.loss);
    load_.reset();
    loadTimer_.stop();
    Relayout();
    if (load_) return;
    SetLoading(false);
    emit TitleChanged(ToQString(GetTitle()));
    if (!load.isSilent && !load_) emit LoadFinished();
}

std::string TViewerCss::GetTitle() const { return Driver().Parser().Title(); }
std::string TViewerCss::GetBaseHref() const { return Driver().Parser().BaseHref(); }

}
