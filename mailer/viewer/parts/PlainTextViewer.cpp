#include <QTimer>
#include <algorithm>
#include <utility>

#include "editctl/profiles/ViewProfiles.h"
#include "editctl/view/PlainEd.h"
#include "ui/base/Lng.h"
#include "viewer/parts/PartViewers.h"
#include "viewer/parts/TextNames.h"

namespace mailer::viewer {
namespace {

using editctl::TPlainEdW;

// A longer text is added in pieces of about this size, between events.
constexpr std::size_t kPiece = 1024 * 1024;

class TWMEPlainTextViewer final : public TMsgPartViewer {
public:
    explicit TWMEPlainTextViewer(PartViewerHost& host) {
        control_.setObjectName("PlainView");
        control_.setAccessibleName(Lng(NamedText::ViewerMessageText));
        control_.setFrameShape(QFrame::NoFrame);
        control_.SetWordWrap(true);
        QObject::connect(&pieceTimer_, &QTimer::timeout, [this] { control_.AppendText(TakePiece()); });
        editctl::ApplyViewerPreferences(control_);
        control_.setContextMenuPolicy(Qt::CustomContextMenu);
        QObject::connect(&control_, &QWidget::customContextMenuRequested, [this, &host](QPoint point) {
            host.ShowPopup(control_.viewport()->mapToGlobal(point));
        });
        QObject::connect(&control_, &TPlainEdW::LinkClicked,
                         [&host](const QString& link) { host.FollowLink(link.toStdString()); });
        QObject::connect(&control_, &TPlainEdW::SelectionChanged, [&host] { host.SelectionChanged(); });
        QObject::connect(&control_, &TPlainEdW::StartSearch,
                         [&host](bool, const QString& text) { host.StartSearch(text); });
    }

    QWidget& GetView() override { return control_; }

    void LoadPart(PreparedPart prepared) override {
        editctl::TWEmailTextStrings& lines = control_.UseEmailText();
        lines.SetDetectSignature(true);
        lines.SetDetectHeaders(prepared.hasHeaderBlock);
        if (std::exchange(profile_, prepared.profile) != prepared.profile)
            control_.SetStyleProvider(editctl::GetViewStyleProvider(prepared.profile));
        text_ = std::move(prepared.text);
        taken_ = 0;
        control_.SetText(TakePiece());
        EndFind();
    }

    void ClearView() override {
        pieceTimer_.stop();
        text_ = std::string();
        taken_ = 0;
        control_.UseEmailText(); // Faster than removing the lines of a long text.
    }

    std::string GetText() const override { return control_.GetText().toStdString() + text_.substr(taken_); }
    bool HasSelection() const override { return control_.HasSelection(); }
    std::string GetSelectedText() const override { return control_.GetSelText().toStdString(); }
    std::string GetLinkUnderPointer() override { return control_.GetLinkAt(true).toStdString(); }
    void SelectAll() override {
        FinishLoading();
        control_.SelectAll();
    }
    void CopyToClipboard() override { control_.CopyToClipboard(); }

    bool Scroll(MessageView::Scroll scroll) override {
        using enum MessageView::Scroll;
        editctl::EditView& view = control_.View();
        if (scroll == PageDown || scroll == PageUp) return view.ScrollPages(scroll == PageDown ? 1 : -1);
        if (scroll == LineDown || scroll == LineUp) return view.ScrollRows(scroll == LineDown ? 1 : -1);
        const int before = view.HScroll(), step = view.GetTextRect().width() / 4;
        view.SetHScroll(std::max(0, before + (scroll == Right ? step : -step)));
        return view.HScroll() != before;
    }

    int GetTextPosition() const override { return control_.View().TopLine(); }
    void SetTextPosition(int line) override { control_.View().SetTopLine(line); }

    bool CanFind() const override { return true; }

    void Find(const FindQuery& query, std::function<void(bool)> done) override {
        FinishLoading();
        hasMatches_ = control_.Search()
                          .FindAll({.text = query.text.toStdU16String(),
                                    .caseSensitive = query.matchCase,
                                    .regularExpression = query.isRegex,
                                    .wholeWords = query.wholeWords,
                                    .showAll = query.showAll},
                                   editctl::FindStep::First)
                          .ValueOr(false);
        done(hasMatches_);
    }

    bool FindAgain(FindStep step) override {
        constexpr editctl::FindStep kSteps[] = {editctl::FindStep::First, editctl::FindStep::Last,
                                                editctl::FindStep::Next, editctl::FindStep::Previous};
        return hasMatches_ && control_.Search().FindMatch(kSteps[static_cast<int>(step)]).ValueOr(false);
    }

    void EndFind() override {
        hasMatches_ = false;
        control_.Search().ClearSearchResults();
    }

private:
    QString TakePiece() {
        const std::size_t lineEnd = text_.find('\n', taken_ + kPiece);
        const std::size_t end = lineEnd == std::string::npos ? text_.size() : lineEnd + 1;
        const QString piece = QString::fromUtf8(text_.data() + taken_, end - taken_);
        taken_ = end;
        taken_ < text_.size() ? pieceTimer_.start(0) : pieceTimer_.stop();
        return piece;
    }

    void FinishLoading() {
        while (taken_ < text_.size()) control_.AppendText(TakePiece());
    }

    std::string text_;
    std::size_t taken_ = 0; // of text_, by the control
    QTimer pieceTimer_;
    mutable TPlainEdW control_; // View() is not const.
    std::optional<std::uint32_t> profile_;
    bool hasMatches_ = false;
};

}

std::unique_ptr<TMsgPartViewer> CreatePlainTextViewer(PartViewerHost& host) {
    return std::make_unique<TWMEPlainTextViewer>(host);
}

}
