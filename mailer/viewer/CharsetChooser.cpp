#include "viewer/CharsetChooser.h"

#include <QCheckBox>
#include <QHeaderView>
#include <QLabel>
#include <QPointer>
#include <QTimer>
#include <QTreeWidget>
#include <algorithm>

#include "message/charsets/CharsetNames.h"
#include "store/config/Settings.h"
#include "ui/base/Lng.h"
#include "ui/controls/LayoutTree.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "viewer/TextNames.h"
#include "viewer/ViewFrame.h"

namespace mailer::viewer {
namespace {

constexpr std::chrono::milliseconds kPreviewDelay(100);

class TXLATChooser final : public OkCancelDialog {
public:
    TXLATChooser(TMsgViewFrame& frame, const Charset* current)
        : OkCancelDialog(&frame, "XLATChooser", Lng(NamedText::CharsetChooserBrowseCharacterSets)),
          settings_(frame.Environment().services.settings),
          chosen_(current) {
        list_->setColumnCount(2);
        list_->setRootIsDecorated(false);
        list_->setAllColumnsShowFocus(true);
        list_->header()->setSectionResizeMode(0, QHeaderView::ResizeToContents);
        auto* label = new QLabel(Lng(NamedText::CharsetChooserCharacterSets));
        label->setBuddy(list_);
        list_->setAccessibleName(label->text().remove(u'&'));
        auto* onlySelected = new QCheckBox(Lng(NamedText::CharsetChooserDisplaySelectedCharacter));
        onlySelected->setObjectName("cbSelected");
        Add(label);
        Add(list_, 1);
        Add(onlySelected);
        Fill(false);
        timer_.setSingleShot(true);
        timer_.callOnTimeout(this, [this] { onPreview(); });
        connect(onlySelected, &QCheckBox::toggled, this, &TXLATChooser::Fill);
        connect(list_, &QTreeWidget::itemSelectionChanged, this, [this] {
            if (list_->selectedItems().empty()) return;
            chosen_ = listed_[list_->indexOfTopLevelItem(list_->selectedItems().front())];
            timer_.start(kPreviewDelay);
        });
        const QSize size(fontMetrics().averageCharWidth() * 76, fontMetrics().height() * 24);
        PlaceFormOnScreen(*this, {frame.mapToGlobal(frame.rect().center()), size});
    }
    ~TXLATChooser() override { list_->disconnect(this); }

    const Charset* Chosen() const { return chosen_; }
    // Called when the user has stopped on a row.
    std::function<void()> onPreview;

private:
    void Fill(bool onlySelected) {
        std::vector<CharsetMenuItem> items;
        if (onlySelected)
            items = BuildCharsetMenuList(settings_.Get<"XLT/Displayed">());
        else
            for (const Charset* charset : AllCharsets()) items.push_back({charset->DisplayText(), charset});
        std::erase_if(items, [](const CharsetMenuItem& item) { return !item.charset->IsAvailable(); });
        std::ranges::stable_sort(items, {}, &CharsetMenuItem::text);
        const QSignalBlocker quiet(list_);
        list_->clear();
        listed_.clear();
        for (const auto& [text, charset] : items) {
            auto* row = new QTreeWidgetItem(
                list_, {QString::fromStdString(text), QString::fromStdString(charset->Name())});
            listed_.push_back(charset);
            if (charset == chosen_) list_->setCurrentItem(row);
        }
    }

    const Settings& settings_;
    QTreeWidget* const list_ = MakeTree("lCharsets", {});
    std::vector<const Charset*> listed_;
    const Charset* chosen_;
    QTimer timer_;
};

}

void BrowseCharsets(TMsgViewFrame& frame) {
    const Ref<TMsgContent> content = frame.Content();
    const Ref<TAttach> part = frame.ActivePart();
    if (!part) return;
    const Charset* const before = part->charset;
    // The frame may be closed, or may show another message, while the dialog is open.
    const QPointer dialog = new TXLATChooser(frame, before);
    // A stored message gets a new content when it is loaded again, as after more of it has arrived.
    const auto isStillShown = [&, message = frame.ShownMessage()] {
        return frame.Content() == content || (message && frame.ShownMessage() == message);
    };
    bool wasPreviewed = false;
    dialog->onPreview = [&] {
        wasPreviewed = true;
        if (isStillShown()) frame.ApplyCharset(dialog->Chosen(), false);
    };
    // Loading the message again would drop what is previewed, and a preview may come while it loads.
    const EventWatcher reloads = frame.messageShown.Watch([&] {
        if (dialog && wasPreviewed) dialog->onPreview();
    });
    const bool isAccepted = dialog->Run();
    if (!dialog) return;
    const Charset* const chosen = isAccepted ? dialog->Chosen() : before;
    delete dialog;
    if (isStillShown() && (wasPreviewed || chosen != before)) frame.ApplyCharset(chosen, chosen != before);
}

}
