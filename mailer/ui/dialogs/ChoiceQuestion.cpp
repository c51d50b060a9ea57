#include "ui/dialogs/ChoiceQuestion.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QRadioButton>
#include <QStyle>
#include <memory>

#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"

namespace mailer {

std::optional<int> AskWithChoices(QWidget* owner, const ChoiceQuestion& question) {
    const QPointer<QDialog> dialog = new QDialog(owner);
    dialog->setObjectName(question.name);
    dialog->setWindowTitle(question.caption);
    auto* grid = new QGridLayout(dialog);
    grid->setSizeConstraint(QLayout::SetFixedSize);
    grid->setHorizontalSpacing(16);

    const QStyle& style = *dialog->style();
    auto* icon = new QLabel;
    icon->setPixmap(style
                        .standardIcon(question.icon == PromptIcon::Warning ? QStyle::SP_MessageBoxWarning
                                                                           : QStyle::SP_MessageBoxQuestion)
                        .pixmap(style.pixelMetric(QStyle::PM_MessageBoxIconSize)));
    grid->addWidget(icon, 0, 0, Qt::AlignTop);
    QLabel* text = MakeLiteralLabel(question.text);
    text->setWordWrap(true);
    text->setMinimumWidth(text->fontMetrics().averageCharWidth() * 50);
    grid->addWidget(text, 0, 1);

    auto* choices = new QButtonGroup(dialog);
    for (int index = 0; index < question.choices.size(); ++index) {
        auto* choice = new QRadioButton(question.choices[index]);
        choice->setObjectName(QStringLiteral("rb%1").arg(index));
        choice->setChecked(index == question.preset);
        choices->addButton(choice, index);
        grid->addWidget(choice, index + 1, 1);
    }

    QCheckBox* always = nullptr;
    if (question.isAlways) {
        always = new QCheckBox(question.alwaysText);
        always->setObjectName("cbAlways");
        grid->addWidget(always, grid->rowCount(), 1);
    }

    auto* box = new QDialogButtonBox;
    grid->addWidget(box, grid->rowCount(), 0, 1, 2);
    QPushButton* yes = always ? box->addButton(Lng(Text::OK), QDialogButtonBox::AcceptRole)
                              : box->addButton(Lng(Text::YesButton), QDialogButtonBox::YesRole);
    yes->setObjectName("b1");
    QPushButton* no = always ? box->addButton(Lng(Text::Cancel), QDialogButtonBox::RejectRole)
                             : box->addButton(Lng(Text::NoButton), QDialogButtonBox::NoRole);
    no->setObjectName("b2");
    QPushButton* preset = question.isHarmless || always ? yes : no;
    preset->setDefault(true);
    preset->setFocus();
    QObject::connect(box, &QDialogButtonBox::accepted, dialog, &QDialog::accept);
    QObject::connect(box, &QDialogButtonBox::rejected, dialog, &QDialog::reject);

    const bool accepted = dialog->exec() == QDialog::Accepted;
    if (!dialog) return std::nullopt; // The owner was closed meanwhile.
    const std::unique_ptr<QDialog> finished(dialog);
    if (always && accepted) *question.isAlways = always->isChecked();
    return accepted ? std::optional(choices->checkedId()) : std::nullopt;
}

}
