#include "WinHtml/WinHtmlViewer.h"

#include <QRegularExpression>
#include <QTimer>
#include <QToolTip>
#include <QWidget>
#include <algorithm>
#include <set>

#include "core/Pcre.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/shell/OpenLink.h"
#include "viewer/parts/TextNames.h"

namespace mailer::winhtml {

namespace {

using namespace viewer;

constexpr qsizetype kMaxHint = 300, kMaxHintLine = 100;
constexpr std::size_t kHeadSize = 16 * 1024;

// The engine is told to ignore BASE, so relative addresses arrive here and are resolved by the frame.
std::string BaseOf(const std::string& html) {
    static const QRegularExpression base(R"(<base\s[^<>]*?href\s*=\s*["']?(https?:[^\s"'<>]+))",
                                         QRegularExpression::CaseInsensitiveOption);
    return base.match(QString::fromStdString(html.substr(0, kHeadSize))).captured(1).toStdString();
}

// A match in the text of a page, as Browser::SelectText counts.
struct Match {
    int start, length;
};

int CountSelectable(std::string_view utf8) {
    const QString text = QString::fromUtf8(utf8.data(), static_cast<qsizetype>(utf8.size()));
    return static_cast<int>(
        std::ranges::count_if(text, [](QChar c) { return c > u' ' && c != QChar::Nbsp; }));
}

// Returns the end of a block of whole lines. Every call of the matcher validates the rest of its subject, so
// a long text is searched in blocks.
std::size_t EndOfBlock(std::string_view text, std::size_t start) {
    constexpr std::size_t kBlock = 16 * 1024;
    if (text.size() - start <= kBlock) return text.size();
    std::size_t end = text.find('\n', start + kBlock);
    if (end == text.npos || end - start > 4 * kBlock) end = text.find_first_of(" \n", start + kBlock);
    return end == text.npos ? text.size() : end + 1;
}

std::vector<Match> FindMatches(const QString& page, const FindQuery& query) {
    constexpr std::size_t kMaxMatches = 10'000;
    const QString pattern =
        query.isRegex ? query.text : "(?<!\\w)" + QRegularExpression::escape(query.text) + "(?!\\w)";
    TPcre regex(pattern.toStdString(),
                TPcre::Utf8 | TPcre::MultiLine | TPcre::NotEmpty | (query.matchCase ? 0u : TPcre::Caseless));
    std::vector<Match> matches;
    if (!regex.GetStatus()) return matches;
    const std::string text = page.toStdString();
    int counted = 0;
    for (std::size_t start = 0; start < text.size();) {
        const std::size_t end = EndOfBlock(text, start);
        const std::string_view block = std::string_view(text).substr(start, end - start);
        std::size_t offset = 0;
        while (offset < block.size() && regex.Match(block, offset) > 0) {
            const std::size_t found = regex.GetMatchPos(0);
            const std::string_view match = regex.GetMatch(0);
            if (match.empty() || found < offset) break;
            counted += CountSelectable(block.substr(offset, found - offset));
            const int length = CountSelectable(match);
            if (length > 0) matches.push_back({counted, length});
            if (matches.size() == kMaxMatches) return matches;
            counted += length;
            offset = found + match.size();
        }
        counted += CountSelectable(block.substr(offset));
        start = end;
    }
    return matches;
}

class TMsgWinHTMLViewer final : public TMsgPartViewer, private BrowserEvents {
public:
    TMsgWinHTMLViewer(BrowserEngine& engine, PartViewerHost& host)
        : host_(host), browser_(engine.CreateBrowser(*this)) {
        GetView().setObjectName("WebBrowser");
        GetView().setAccessibleName(Lng(NamedText::ViewerMessageText));
        pictureTimer_.setSingleShot(true);
        QObject::connect(&pictureTimer_, &QTimer::timeout, [this] {
            if (std::ranges::none_of(missing_, [this](const auto& address) {
                    return bool(host_.RequestPicture(address, base_));
                }))
                return;
            missing_.clear();
            browser_->Reload();
        });
    }

    QWidget& GetView() override { return browser_->View(); }
    void LoadPart(PreparedPart prepared) override { Load(std::move(prepared.text)); }
    void ClearView() override { Load({}); }
    void PicturesArrived() override {
        if (!pictureTimer_.isActive()) pictureTimer_.start(std::chrono::milliseconds(200));
    }

    std::string GetText() const override { return browser_->GetText().toStdString(); }
    bool HasSelection() const override { return !browser_->GetSelectedText().isEmpty(); }
    std::string GetSelectedText() const override { return browser_->GetSelectedText().toStdString(); }
    std::string GetSelectedHtml() const override { return browser_->GetSelectedHtml().toStdString(); }
    std::string GetLinkUnderPointer() override { return link_; }
    void SelectAll() override { browser_->SelectAll(); }
    void CopyToClipboard() override { browser_->Copy(); }

    bool Scroll(MessageView::Scroll scroll) override {
        constexpr double kPage = 0.875, kLine = 0.1;
        // In the order of MessageView::Scroll.
        constexpr std::pair<double, double> kSteps[] = {{0, kPage},  {0, -kPage}, {0, kLine},
                                                        {0, -kLine}, {-kLine, 0}, {kLine, 0}};
        const auto [right, down] = kSteps[static_cast<int>(scroll)];
        return browser_->ScrollBy(right, down);
    }
    int GetTextPosition() const override { return browser_->GetTop(); }
    void SetTextPosition(int position) override { browser_->SetTop(position); }
    bool CanZoom() const override { return true; }
    void Zoom(bool larger) override { browser_->ZoomBy(larger ? 1.1 : 1 / 1.1); }

    bool CanFind() const override { return true; }

    // The engine finds only plain text. For anything else, the matches are collected here.
    void Find(const FindQuery& query, std::function<void(bool)> done) override {
        EndFind();
        sought_ = query.text;
        matchesCase_ = query.matchCase;
        if (sought_.isEmpty()) return done(false);
        if (query.isRegex || query.wholeWords)
            return browser_->ReadText([this, query, done](const QString& text) {
                matches_ = FindMatches(text, query);
                done(FindAgain(FindStep::First));
            });
        browser_->Find(sought_, matchesCase_, false, [this, done](bool found) { done(hasMatches_ = found); });
    }

    bool FindAgain(FindStep step) override {
        if (const std::size_t count = matches_.size(); count > 0) {
            match_ = step == FindStep::First  ? 0
                     : step == FindStep::Last ? count - 1
                                              : (match_ + (step == FindStep::Next ? 1 : count - 1)) % count;
            browser_->SelectText(matches_[match_].start, matches_[match_].length);
            return true;
        }
        if (!hasMatches_) return false;
        if (step == FindStep::First || step == FindStep::Last) browser_->Find({}, false, false, {});
        browser_->Find(sought_, matchesCase_, step == FindStep::Last || step == FindStep::Previous, {});
        return true;
    }

    void EndFind() override {
        hasMatches_ = false;
        matches_.clear();
        browser_->Find({}, false, false, {});
    }

private:
    void Load(std::string html) {
        hasDocument_ = !html.empty();
        base_ = BaseOf(html);
        missing_.clear();
        link_.clear();
        hasMatches_ = false;
        matches_.clear();
        browser_->Load(std::move(html));
    }

    // Returns an empty address for a link that leads nowhere outside the document.
    QUrl TargetOf(const QUrl& link) const {
        if (link.isEmpty() || link.scheme() == "about") return {};
        // In "www.club.example:8080", Qt takes the server for a scheme.
        const bool lacksScheme = link.isRelative() || link.scheme().startsWith("www.");
        if (!lacksScheme) return link;
        if (link.isRelative() && !base_.empty()) return QUrl(QString::fromStdString(base_)).resolved(link);
        // People write "www.club.example" and "ann@club.example" into their signatures. But
        // "tube.example/@ann" and "leave?who=ann@club.example" are pages.
        const LinkTarget target = ClassifyLink(link.toEncoded().toStdString());
        const bool isAddress = target.kind == LinkTarget::Kind::Mail && link.path().contains(u'@') &&
                               !link.path().contains(u'/');
        return target.kind == LinkTarget::Kind::Web || isAddress ? QUrl(QString::fromStdString(target.url))
                                                                 : QUrl();
    }

    std::optional<std::string> GetPicture(const std::string& address) override {
        auto picture = host_.RequestPicture(address, base_);
        if (!picture) missing_.insert(address);
        return picture;
    }

    // The encoded form has no characters that could disguise the target.
    void LinkHovered(const QUrl& link, bool hasPageMoved) override {
        const QString target = TargetOf(link).toEncoded(QUrl::RemoveUserInfo);
        QWidget& view = GetView();
        if (!hasPageMoved)
            return QToolTip::showText(QCursor::pos(), LiteralToolTip(target.left(kMaxHint)), &view);
        // While the user scrolls, a hint at the pointer would cover the text that is being read. Below the
        // page there is space for one line.
        const QPoint place(0, view.height() - view.fontMetrics().height());
        QToolTip::showText(view.mapToGlobal(place), LiteralToolTip(target.left(kMaxHintLine)), &view);
    }

    void LinkClicked(const QUrl& link) override {
        if (const QUrl target = TargetOf(link); !target.isEmpty())
            host_.FollowLink(target.toEncoded().toStdString());
    }

    void MenuRequested(QPoint globalPoint, const QUrl& link) override {
        link_ = TargetOf(link).toEncoded().toStdString();
        host_.ShowPopup(globalPoint);
    }

    void SelectionChanged() override { host_.SelectionChanged(); }
    void Crashed() override {
        if (hasDocument_) host_.BrowserFailed();
    }

    PartViewerHost& host_;
    std::string base_, link_;
    std::set<std::string> missing_; // the pictures that the document asked for in vain
    QString sought_;
    std::vector<Match> matches_; // of a pattern or of whole words
    std::size_t match_ = 0;      // the shown one
    bool hasDocument_ = false, matchesCase_ = false, hasMatches_ = false;
    QTimer pictureTimer_;
    const std::unique_ptr<Browser> browser_;
};

}

std::unique_ptr<TMsgPartViewer> CreateWinHtmlViewer(BrowserEngine& engine, PartViewerHost& host) {
    return std::make_unique<TMsgWinHTMLViewer>(engine, host);
}

}
