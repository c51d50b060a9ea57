/*
 * Lets the user edit one rule for remote pictures as a row of fields and judges example addresses
 * with it after each change. The widgets hold the state: GetRule() puts a rule together from them,
 * and Judge() runs that rule on the example rows. A new source goes through SourceChanged() first,
 * which decides whether the condition can be chosen, and then on to Judge(). The constructor ends
 * with the same call, so the dialog opens with its examples already judged.
 */
#include "viewer/remote/RuleDialog.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QTreeWidget>
#include <span>

#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/controls/LayoutTree.h"
#include "ui/dialogs/FormPlacement.h"
#include "viewer/remote/TextNames.h"

namespace mailer::viewer {
namespace {

constexpr std::string_view kRulesSection = "\\RuleEditorV1";

// In the order of their enums.
constexpr TextId kSources[] = {Text::URL, Text::FolderCaption, Text::Email};
constexpr TextId kConditions[] = {Text::Begin, Text::Substring, Text::Equal, Text::Regexp};
// Judge() uses the result of Match() as the index here, where the third entry means that the rule
// does not decide. The allow_ field offers just the first two.
constexpr TextId kDecisions[] = {Text::Allow, Text::Forbid, NamedText::DlUndecided};
constexpr const char* kDecisionGlyphs[] = {"ovrValid", "ovrInvalid", ""};

// Callers cast the chosen index back to an enum, so the entries must follow the order of that
// enum.
QComboBox* MakeChoice(const char* name, TextId title, std::span<const TextId> entries, int current) {
    auto* combo = new QComboBox;
    combo->setObjectName(name);
    combo->setAccessibleName(Lng(title));
    for (const TextId entry : entries) combo->addItem(Lng(entry));
    combo->setCurrentIndex(current);
    return combo;
}

}

QString CaptionOf(TImgDlRule::Source source) { return Lng(kSources[static_cast<int>(source)]); }

QString CaptionOf(TImgDlRule::Condition condition) { return Lng(kConditions[static_cast<int>(condition)]); }

// Members are initialised in the order of their declaration, so urlCondition_ has its value before
// condition_ is built from it.
TfmDownloadRule::TfmDownloadRule(const TImgDlRule& rule, const std::vector<std::string>& examples,
                                 QWidget* owner)
    : QDialog(owner),
      original_(rule),
      urlCondition_(static_cast<int>(rule.condition)),
      source_(MakeChoice("cbSourceEx", Text::Source, kSources, static_cast<int>(rule.source))),
      condition_(MakeChoice("cbCompareEx", Text::Condition, kConditions, urlCondition_)),
      allow_(MakeChoice("cbAllowEx", Text::AF, {kDecisions, 2}, rule.allow ? 0 : 1)),
      text_(new QLineEdit(QString::fromStdString(rule.pattern))),
      enabled_(new QCheckBox(Lng(NamedText::DlRuleEnabled))),
      showsExamples_(new QCheckBox(Lng(NamedText::DlShowExample))),
      examples_(MakeTree("xtvExamples", {})) {
    setObjectName("fmDownloadRule");
    setWindowTitle(Lng(NamedText::DlRule));
    text_->setObjectName("edString");
    text_->setAccessibleName(Lng(Text::PictureRuleTextColumn));
    enabled_->setObjectName("cbRuleEnabled");
    enabled_->setChecked(rule.enabled);
    showsExamples_->setObjectName("cbShowExample");
    showsExamples_->setChecked(true);
    examples_->setHeaderHidden(false);
    // The '&' in the caption marks a shortcut key and does not belong in the name for screen
    // readers.
    examples_->setAccessibleName(showsExamples_->text().remove(u'&'));
    examples_->setHeaderLabels({Lng(Text::AF), Lng(Text::Url)});
    examples_->setRootIsDecorated(false);
    // Column 0 stays empty until Judge() fills it. Judge() reads the address back from column 1.
    for (const std::string& url : examples) new QTreeWidgetItem(examples_, {{}, QString::fromStdString(url)});
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    ok_ = buttons->button(QDialogButtonBox::Ok);
    ok_->setObjectName("bOk");

    auto* sentence = new QHBoxLayout;
    for (QWidget* field : std::initializer_list<QWidget*>{source_, condition_, text_, allow_})
        sentence->addWidget(field);
    auto* lines = new QVBoxLayout(this);
    lines->addLayout(sentence);
    lines->addWidget(enabled_);
    lines->addWidget(showsExamples_);
    lines->addWidget(examples_, 1);
    lines->addWidget(buttons);

    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    connect(source_, &QComboBox::currentIndexChanged, this, &TfmDownloadRule::SourceChanged);
    for (QComboBox* combo : {condition_, allow_})
        connect(combo, &QComboBox::currentIndexChanged, this, &TfmDownloadRule::Judge);
    connect(text_, &QLineEdit::textChanged, this, &TfmDownloadRule::Judge);
    connect(enabled_, &QCheckBox::toggled, this, &TfmDownloadRule::Judge);
    // The layout is activated first so that sizeHint() already counts the list as shown or hidden.
    // Before the dialog is visible the size is left alone, which keeps a stored size intact.
    connect(showsExamples_, &QCheckBox::toggled, this, [this](bool isOn) {
        examples_->setVisible(isOn);
        layout()->activate();
        if (isVisible()) resize(width(), sizeHint().height());
    });
    resize(640, 380);
    // This must follow the connection above: unticking the box here then also hides the list.
    // Without a stored value the examples are shown.
    LoadFormSizes(*this, kRulesSection, [this](FormIntegers& stored) {
        showsExamples_->setChecked(stored.Read("showexample", 1));
    });
    // The fields got their values before their signals were connected, so the first update is made
    // by hand. It needs ok_, which Judge() switches.
    SourceChanged();
    text_->setFocus();
}

// Starts from the original rule, so whatever the dialog has no field for is kept. The text is
// trimmed, so one made of spaces counts as empty.
TImgDlRule TfmDownloadRule::GetRule() const {
    TImgDlRule rule = original_;
    rule.source = static_cast<TImgDlRule::Source>(source_->currentIndex());
    rule.condition = static_cast<TImgDlRule::Condition>(condition_->currentIndex());
    rule.pattern = text_->text().trimmed().toStdString();
    rule.allow = allow_->currentIndex() == 0;
    rule.enabled = enabled_->isChecked();
    return rule;
}

// OK, Cancel and Escape all end here, so the layout is stored even if the changes to the rule are
// dropped.
void TfmDownloadRule::done(int result) {
    SaveFormSizes(*this, kRulesSection,
                  [this](FormIntegers& stored) { stored.Write("showexample", showsExamples_->isChecked()); });
    QDialog::done(result);
}

// Only addresses have a choice of conditions; the other sources are fixed to Equal. An enabled box
// means that the source was the address until now, so its condition is worth keeping. With Regexp
// chosen, a change to Email stores 3 and shows Equal; a further change to the folder leaves the 3
// alone, and a return to the address brings Regexp back.
void TfmDownloadRule::SourceChanged() {
    if (condition_->isEnabled()) urlCondition_ = condition_->currentIndex();
    const bool isUrl = GetRule().source == TImgDlRule::Source::Url;
    condition_->setEnabled(isUrl);
    condition_->setCurrentIndex(isUrl ? urlCondition_ : static_cast<int>(TImgDlRule::Condition::Equal));
    examples_->setEnabled(isUrl);
    // Called explicitly, because setCurrentIndex() emits no signal if the index stays the same.
    Judge();
}

void TfmDownloadRule::Judge() {
    const TImgDlRule rule = GetRule();
    ok_->setEnabled(!rule.pattern.empty());
    for (int row = 0; row < examples_->topLevelItemCount(); ++row) {
        QTreeWidgetItem& example = *examples_->topLevelItem(row);
        // A result of 1 gives the Forbid caption and the "ovrInvalid" glyph. The second argument
        // is empty because an example is nothing but an address.
        const int decision = static_cast<int>(rule.Match(example.text(1).toStdString(), {}));
        example.setText(0, Lng(kDecisions[decision]));
        example.setIcon(0, Glyph(kDecisionGlyphs[decision]));
    }
}

}
