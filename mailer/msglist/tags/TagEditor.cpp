#include "msglist/tags/TagEditor.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLineEdit>

#include "msglist/tags/TextNames.h"
#include "store/config/ColorGroups.h"
#include "store/config/Tags.h"
#include "store/folders/MailStore.h"
#include "ui/base/Colors.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/Services.h"
#include "ui/widgets/ChoiceButtons.h"

namespace mailer::msglist {
namespace {

constexpr std::string_view kPlaceSection = "\\TagEdit";

template <class Control>
Control* Named(Control* control, const char* name) {
    control->setObjectName(QLatin1String(name));
    return control;
}

class TTagEditor final : public QDialog {
public:
    TTagEditor(const std::vector<TColorGroup>& groups, QWidget* owner) : QDialog(owner) {
        setObjectName(QStringLiteral("TagEditor"));
        tag_->setReadOnly(true);
        group_->setAccessibleName(Lng(Text::ColourGroup));
        for (const TColorGroup& group : groups)
            group_->addItem(QString::fromStdString(group.GetCaption()),
                            group_->count() == 0 ? 0 : int(group.GetKey()));
        for (QWidget* dependent : std::initializer_list<QWidget*>{group_, ignore_}) {
            dependent->setEnabled(false);
            connect(force_, &QCheckBox::toggled, dependent, &QWidget::setEnabled);
        }
        auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
        Named(buttons->button(QDialogButtonBox::Ok), "bOK");
        Named(buttons->button(QDialogButtonBox::Cancel), "bCancel");
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);

        auto* dependents = new QVBoxLayout;
        dependents->setContentsMargins(style()->pixelMetric(QStyle::PM_IndicatorWidth) * 3 / 2, 0, 0, 0);
        dependents->addWidget(group_);
        dependents->addWidget(ignore_);
        auto* form = new QFormLayout(this);
        form->addRow(Lng(NamedText::TaggerTag), tag_);
        form->addRow(Lng(NamedText::TagTextColor), text_);
        form->addRow(Lng(NamedText::TagHighlightColor), background_);
        form->addRow(force_);
        form->addRow(dependents);
        form->addRow(buttons);
    }

    void LoadFrom(const TTagLabel& label) {
        const QString name = QString::fromStdString(label.Get(TTagLabel::kName));
        setWindowTitle(Lng(NamedText::EditTagCap, name));
        tag_->setText(name);
        text_->SetColor(ColorOfStored(label.Get(TTagLabel::kText)));
        background_->SetColor(ColorOfStored(label.Get(TTagLabel::kBackground)));
        force_->setChecked(label.Get(TTagLabel::kForceColorGroup));
        ignore_->setChecked(label.Get(TTagLabel::kIgnoreColorGroup));
        group_->setCurrentIndex(group_->findData(label.Get(TTagLabel::kColorGroup)));
    }

    void SaveTo(TTagLabel& label) const {
        label.Set(TTagLabel::kText, StoredColorOf(text_->Color()));
        label.Set(TTagLabel::kBackground, StoredColorOf(background_->Color()));
        label.Set(TTagLabel::kForceColorGroup, force_->isChecked());
        label.Set(TTagLabel::kIgnoreColorGroup, ignore_->isChecked());
        label.Set(TTagLabel::kColorGroup, group_->currentData().toInt());
    }

private:
    QLineEdit* tag_ = Named(new QLineEdit, "eTag");
    ColorButton* text_ = Named(new ColorButton, "cbTextColor");
    ColorButton* background_ = Named(new ColorButton, "cbBKColor");
    QCheckBox* force_ = Named(new QCheckBox(Lng(NamedText::TagForceColorGroup)), "cbForceColorGroup");
    QComboBox* group_ = Named(new QComboBox, "cbColorGroup");
    QCheckBox* ignore_ = Named(new QCheckBox(Lng(NamedText::TagIgnoreColorGroup)), "cbIgnoreColorGroup");
};

}

bool EditTagLabel(Services& services, const std::string& tag, QWidget* owner) {
    TTagLabel label;
    if (const TTagLabel* stored = services.config.FindTagLabel(tag)) label.AssignProperties(*stored);
    label.Set(TTagLabel::kName, tag);
    TTagEditor editor(services.store.ColorGroups().Groups(), owner);
    editor.LoadFrom(label);
    LoadFormSizes(editor, kPlaceSection);
    const bool isAccepted = editor.exec() == QDialog::Accepted;
    SaveFormSizes(editor, kPlaceSection);
    if (!isAccepted) return false;

    editor.SaveTo(label);
    const Status stored = services.config.StoreTagLabel(tag, label);
    if (!stored) ShowError(owner, stored.error());
    services.tags.LoadLabels(services.config);
    services.settingsChanged.Notify();
    return bool(stored);
}

}
