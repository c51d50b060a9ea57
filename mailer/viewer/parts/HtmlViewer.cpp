#include <QApplication>
#include <QScrollBar>
#include <QToolTip>
#include <QUrl>

#include "editctl/profiles/ViewProfiles.h"
#include "html/view/ViewerCss.h"
#include "store/config/ConfigDB.h"
#include "ui/base/Colors.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "viewer/parts/PartViewers.h"
#include "viewer/parts/TextNames.h"

namespace mailer::viewer {
namespace {

using editctl::TextStyle;
using editctl::TMsgViewerSettings;

constexpr qsizetype kMaxHint = 300;
// The size in which the browser engine shows text without one. After the start, the first message is shown by
// this renderer and the next one by the engine.
constexpr int kBrowserFontPixels = 16;

html::Color ColorOf(const QColor& color) { return html::MakeColor(color.red(), color.green(), color.blue()); }

html::PlainTextLook LookOf(const TMsgViewerSettings& entries, const QPalette& palette) {
    const editctl::TextLook look = editctl::MakeTextLook(entries, palette);
    const auto of = [&](TextStyle style) {
        const QFont& font = look[style].font;
        return html::TextLook{.face = font.family().toStdString(),
                              .size = std::max(qRound(font.pointSizeF()), 6),
                              .color = ColorOf(look[style].color),
                              .isBold = font.bold(),
                              .isItalic = font.italic(),
                              .isUnderlined = font.underline()};
    };
    return {.normal = of(TextStyle::Text),
            .background = ColorOf(look.background),
            .oddQuoteText = of(TextStyle::OddQuote),
            .oddQuoteBlock = of(TextStyle::OddPrefix),
            .link = of(TextStyle::Link),
            .header = of(TextStyle::HeaderValue),
            .fixed = of(TextStyle::Text),
            .signature = of(TextStyle::Signature),
            .evenQuoteText = of(TextStyle::EvenQuote),
            .evenQuoteBlock = of(TextStyle::EvenPrefix)};
}

// Documents keep a light page, and take from the profile only what the user has set there.
html::ViewStyle DocumentStyleOf(const TMsgViewerSettings& entries) {
    namespace Entry = editctl::ViewerEntry;
    html::ViewStyle style{.font = QApplication::font()};
    const auto takeFont = [](QFont& font, const ViewerFont& entry) {
        if (!entry.name.empty()) font.setFamily(QString::fromStdString(entry.name));
        if (entry.size > 0) font.setPointSize(entry.size);
    };
    const auto takeColor = [&](QColor& color, std::size_t entry) {
        if (const QColor chosen = ColorOfStored(entries[entry].color); chosen.isValid()) color = chosen;
    };
    takeFont(style.font, entries[Entry::Text]);
    takeFont(style.preFont, entries[Entry::FixedWidth]);
    takeColor(style.textColor, Entry::Text);
    takeColor(style.backgroundColor, Entry::Background);
    takeColor(style.linkColor, Entry::Link);
    takeColor(style.preColor, Entry::FixedWidth);
    return style;
}

TMsgViewerSettings EntriesOf(const Settings& settings, const TConfigDB& config, std::uint32_t profileId) {
    for (const TMsgViewerProfile* profile : config.All<TMsgViewerProfile>())
        if (profile->StorageId() == profileId) return profile->GetSettings();
    return editctl::GetDefaultViewerSettings(settings);
}

class TMsgHTMLViewer final : public TMsgPartViewer {
public:
    TMsgHTMLViewer(PartViewerHost& host, const Settings& settings, const TConfigDB& config)
        : settings_(settings), config_(config) {
        view_.setObjectName("HtmlView");
        view_.setAccessibleName(Lng(NamedText::ViewerMessageText));
        view_.setFrameShape(QFrame::NoFrame);
        view_.SetCaretEnabled(false);
        view_.SetUserCharSetStr("utf-8");
        view_.SetImageRequestHandler([this, &host](std::string_view address) {
            return host.RequestPicture(address, view_.GetBaseHref());
        });
        view_.onHotSpotCovered = [this](const html::HotSpot& spot) { ShowHint(spot); };
        view_.onHotSpotClick = [this, &host](const html::HotSpot& spot) {
            if (spot.kind == html::HotSpot::Kind::Link && !spot.href.empty()) host.FollowLink(TargetOf(spot));
            return true;
        };
        view_.setContextMenuPolicy(Qt::CustomContextMenu);
        QObject::connect(&view_, &QWidget::customContextMenuRequested, [this, &host](QPoint point) {
            const std::optional<html::HotSpot> spot = view_.HotSpotAt(point);
            link_ = spot ? TargetOf(*spot) : view_.GetSelectionLink();
            host.ShowPopup(view_.viewport()->mapToGlobal(point));
        });
        QObject::connect(&view_, &html::TCssViewer::SelectionChanged, [&host] { host.SelectionChanged(); });
        QObject::connect(view_.verticalScrollBar(), &QAbstractSlider::actionTriggered,
                         [this] { restoredTop_ = 0; });
    }

    QWidget& GetView() override { return view_; }

    void LoadPart(PreparedPart prepared) override {
        const TMsgViewerSettings entries = EntriesOf(settings_, config_, prepared.profile);
        view_.viewStyle = DocumentStyleOf(entries);
        if (prepared.isForBrowser && entries[editctl::ViewerEntry::Text].size <= 0)
            view_.viewStyle.font.setPixelSize(kBrowserFontPixels);
        if (prepared.isOwnPage) {
            const editctl::TextLook look = editctl::MakeTextLook(entries, view_.palette());
            view_.viewStyle.backgroundColor = look.background;
            view_.viewStyle.textColor = look[TextStyle::Text].color;
            view_.viewStyle.linkColor = look[TextStyle::Link].color;
        }
        link_.clear();
        restoredTop_ = 0;
        view_.LoadFromText(std::move(prepared.text));
    }

    void ClearView() override { view_.ClearDocument(); }
    void PicturesArrived() override { view_.PicturesArrived(); }

    std::string GetText() const override { return view_.GetText(); }
    bool HasSelection() const override { return !view_.GetSelRange().IsEmpty(); }
    std::string GetSelectedText() const override { return view_.GetSelText(); }
    std::string GetSelectedHtml() const override { return HasSelection() ? view_.GetHtml(true) : ""; }
    std::string GetLinkUnderPointer() override { return link_; }
    void SelectAll() override { view_.SelectAll(); }
    void CopyToClipboard() override { view_.CopyToClipboard(); }

    bool Scroll(MessageView::Scroll scroll) override {
        // In the order of MessageView::Scroll.
        constexpr QAbstractSlider::SliderAction kActions[] = {
            QAbstractSlider::SliderPageStepAdd,   QAbstractSlider::SliderPageStepSub,
            QAbstractSlider::SliderSingleStepAdd, QAbstractSlider::SliderSingleStepSub,
            QAbstractSlider::SliderSingleStepSub, QAbstractSlider::SliderSingleStepAdd};
        QScrollBar* bar =
            scroll >= MessageView::Scroll::Left ? view_.horizontalScrollBar() : view_.verticalScrollBar();
        const int before = bar->value();
        bar->triggerAction(kActions[static_cast<int>(scroll)]);
        return bar->value() != before || view_.IsLoading();
    }

    int GetTextPosition() const override { return view_.GetTextUpPos(); }
    void SetTextPosition(int position) override { view_.SetTextUpPos(restoredTop_ = position); }
    bool CanZoom() const override { return true; }
    void Zoom(bool larger) override { view_.ZoomStep(larger); }

    // Lines have other positions in the browser, where only a restored position leads to the same text.
    std::optional<int> GetHandoverPosition() const override {
        const bool hasScrolled = GetTextPosition() > 0 && restoredTop_ == 0;
        return hasScrolled || HasSelection() || view_.GetZoom() != 100 ? std::nullopt
                                                                       : std::optional(restoredTop_);
    }

    bool CanFind() const override { return true; }

    void Find(const FindQuery& query, std::function<void(bool)> done) override {
        const std::string text = query.text.toStdString();
        const bool found = query.isRegex
                               ? view_.FindRegex(text, query.matchCase, query.showAll).ValueOr(false)
                               : view_.FindText(text, !query.matchCase, query.wholeWords, query.showAll);
        done(found && FindAgain(FindStep::First));
    }

    bool FindAgain(FindStep step) override {
        using enum html::TCssViewer::FoundStep;
        constexpr html::TCssViewer::FoundStep kSteps[] = {First, Last, Next, Previous};
        return view_.GotoFound(kSteps[static_cast<int>(step)]);
    }

    void EndFind() override { view_.ClearFound(); }

private:
    std::string TargetOf(const html::HotSpot& spot) const {
        if (spot.kind != html::HotSpot::Kind::Link) return {};
        const QUrl base(QString::fromStdString(view_.GetBaseHref())), link(QString::fromStdString(spot.href));
        const bool isRelative = link.isRelative() && base.scheme().startsWith("http");
        return isRelative ? base.resolved(link).toEncoded().toStdString() : spot.href;
    }

    // The encoded form has no characters that could disguise the target.
    void ShowHint(const html::HotSpot& spot) {
        const QString target = QUrl(QString::fromStdString(TargetOf(spot))).toEncoded(QUrl::RemoveUserInfo);
        const QString hint = spot.href.empty() ? QString::fromStdString(spot.title) : target;
        QToolTip::showText(QCursor::pos(), LiteralToolTip(hint.left(kMaxHint)), view_.viewport(),
                           spot.bounds);
    }

    const Settings& settings_;
    const TConfigDB& config_;
    std::string link_;
    int restoredTop_ = 0; // The position that was set, until the user scrolls.
    html::TViewerCss view_;
};

}

std::unique_ptr<TMsgPartViewer> CreateHtmlViewer(PartViewerHost& host, const Settings& settings,
                                                 const TConfigDB& config) {
    return std::make_unique<TMsgHTMLViewer>(host, settings, config);
}

html::ViewStyle GetDocumentStyle(const Settings& settings, const TConfigDB& config, std::uint32_t profile) {
    return DocumentStyleOf(EntriesOf(settings, config, profile));
}

void ApplyViewerProfile(html::TViewerCss& view, const Settings& settings, const TConfigDB& config,
                        std::uint32_t profile) {
    view.viewStyle = GetDocumentStyle(settings, config, profile);
}

std::vector<ViewOptions::Profile> CopyProfiles(const Settings& settings, const TConfigDB& config,
                                               const QPalette& palette) {
    std::vector<ViewOptions::Profile> profiles{
        {0, nullptr, LookOf(editctl::GetDefaultViewerSettings(settings), palette)}};
    for (const TMsgViewerProfile* profile : config.All<TMsgViewerProfile>()) {
        const auto keywords = std::make_shared<TMsgViewerProfile>();
        keywords->Set(TMsgViewerProfile::kKeywords, profile->Get(TMsgViewerProfile::kKeywords));
        profiles.push_back({profile->StorageId(), keywords, LookOf(profile->GetSettings(), palette)});
    }
    return profiles;
}

}
