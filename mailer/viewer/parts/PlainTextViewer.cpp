#include "editctl/profiles/ViewProfiles.h"
#include "editctl/view/PlainEd.h"
#include "ui/base/Lng.h"
#include "viewer/parts/PartViewers.h"
#include "viewer/parts/TextNames.h"

namespace mailer::viewer {
namespace {

using editctl::TPlainEdW;

class TWMEPlainTextViewer final : public TMsgPartViewer {
public:
    explicit TWMEPlainTextViewer(PartViewerHost& host) {
        control_.setObjectName("PlainView");
        control_.setAccessibleName(Lng(NamedText::ViewerMessageText));
        control_.setFrameShape(QFrame::NoFrame);
        control_.SetWordWrap(true);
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
        control_.SetText(QString::fromStdString(prepared.text));
        EndFind();
    }

    void ClearView() override { control_.Clear(); }

    std::string GetText() const override { return control_.GetText().toStdString(); }
    bool HasSelection() const override { return control_.HasSelection(); }
    std::string GetSelectedText() const override { return control_.GetSelText().toStdString(); }
    std::string GetLinkUnderPointer() override { return control_.GetLinkAt(true).toStdString(); }
    void SelectAll() override { control_.SelectAll(); }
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

    bool CanFind() const override { return true; }

    void Find(const FindQuery& query, std::function<void(bool)> done) override {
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
    TPlainEdW control_;
    std::optional<std::uint32_t> profile_;
    bool hasMatches_ = false;
};

}

std::unique_ptr<TMsgPartViewer> CreatePlainTextViewer(PartViewerHost& host) {
    return std::make_unique<TWMEPlainTextViewer>(host);
}

}
