/*
 * Shows one tip at a time from a list that is loaded once, when the dialog is built. The
 * constructor sets up the widgets and then calls ShowTip(), as the two browsing buttons do.
 * ShowTip() stores the number of the following tip at once, so the next dialog continues there
 * however this one is closed.
 */
#include "app/help/TipperForm.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>

#include "app/help/Languages.h"
#include "app/help/TextNames.h"
#include "core/Product.h"
#include "core/StoredFiles.h"
#include "core/Unicode.h"
#include "store/config/Settings.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"

namespace mailer {
namespace {

constexpr char kBuiltInTips[] =
#include "Tips.inc"
    ;

// Looks first for a file in the current language, such as JOX_GER.TIP for German, and then for the
// general one. Each line that is not blank is one tip.
QStringList LoadTips(const std::filesystem::path& dataFolder) {
    std::filesystem::path file = FindAddOn(dataFolder, "JOX_" + LanguageCode(CurrentLanguage()) + ".TIP");
    if (file.empty()) file = FindAddOn(dataFolder, "VELORA.TIP");
    // A file that cannot be read counts as empty. The built-in tips are used only if no file was
    // found.
    const std::string text = file.empty() ? kBuiltInTips : TextOfBytes(PlainFiles().Read(file).ValueOr({}));
    QStringList tips;
    for (const std::string_view line : SplitLines(text))
        if (!Trim(line).empty())
            tips += QString::fromStdString(ReplaceAll(std::string(line), "##NAME##", kProductName));
    // The list must not stay empty, because ShowTip() divides by its size.
    if (tips.isEmpty())
        tips += QString::fromStdString(
            ReplaceAll(GetLng(Text::YouCanAddYourOwn), "Velora.tip", file.filename().string()));
    return tips;
}

}

TTipperForm::TTipperForm(QWidget* owner, Settings& settings, const std::filesystem::path& dataFolder)
    : QDialog(owner), settings_(settings), tips_(LoadTips(dataFolder)), hint_(MakeLiteralLabel({})) {
    setObjectName("TipperForm");
    setWindowTitle(Lng(NamedText::TipCaption));
    QLabel* heading = MakeLiteralLabel(Lng(NamedText::TipHeading));
    QFont bold = heading->font();
    bold.setBold(true);
    heading->setFont(bold);
    hint_->setObjectName("lHint");
    hint_->setWordWrap(true);
    hint_->setAlignment(Qt::AlignTop);
    auto* atStartup = new QCheckBox(Lng(NamedText::TipAtStartup));
    atStartup->setObjectName("cbTip");
    atStartup->setChecked(settings.Get<"Show Tips">());
    // Connected after setChecked(), so that showing the stored value does not write it back.
    connect(atStartup, &QCheckBox::toggled, this, [this](bool shows) { settings_.Set<"Show Tips">(shows); });

    auto* buttons = new QDialogButtonBox;
    const auto add = [&](const char* name, TextId caption, std::function<void()> action) {
        QPushButton* button = buttons->addButton(Lng(caption), QDialogButtonBox::ActionRole);
        button->setObjectName(name);
        connect(button, &QPushButton::clicked, this, std::move(action));
        return button;
    };
    // Adding the size less one steps back without a negative index: with 5 tips, 0 leads to 4.
    add("bPrevious", NamedText::TipPrevious, [this] { ShowTip(current_ + tips_.size() - 1); });
    add("bNext", NamedText::TipNext, [this] { ShowTip(current_ + 1); });
    QPushButton* closeButton = add("bClose", NamedText::TipClose, [this] { reject(); });

    auto* column = new QVBoxLayout(this);
    column->addWidget(heading);
    column->addWidget(hint_, 1);
    column->addWidget(atStartup);
    column->addWidget(buttons);
    closeButton->setDefault(true);
    resize(460, 220);
    const int next = settings.Get<"Next Tip">();
    // After the last of 5 tips the stored number is 5, which starts again at 0. The check also
    // covers a tips file that has become shorter.
    ShowTip(next > 0 && next < tips_.size() ? next : 0);
}

void TTipperForm::ShowTip(qsizetype index) {
    current_ = index % tips_.size();
    hint_->setText(tips_[current_]);
    settings_.Set<"Next Tip">(static_cast<int>(current_ + 1));
}

}
