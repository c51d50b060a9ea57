/*
 * Lays out the find and replace dialogs and gives them their keyboard order. Constructors of
 * derived classes append controls to nested layouts for fields, options and buttons. When the
 * dialog is shown, the finished layout is walked to link the controls in that order.
 */
#include "editctl/search/SearchForm.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QShowEvent>

#include "ui/base/Lng.h"
#include "ui/widgets/HistoryCombo.h"

namespace mailer::editctl {

namespace {

// Works depth first. A widget with a layout contributes its children and not itself; spacers and
// widgets that take no focus, such as labels, are left out.
void CollectControls(const QLayout& layout, std::vector<QWidget*>& controls) {
    for (int i = 0; i < layout.count(); ++i) {
        QWidget* widget = layout.itemAt(i)->widget();
        if (const QLayout* inner = widget ? widget->layout() : layout.itemAt(i)->layout())
            CollectControls(*inner, controls);
        else if (widget && widget->focusPolicy() != Qt::NoFocus)
            controls.push_back(widget);
    }
}

}

SearchForm::SearchForm(QWidget* parent, const char* name, TextId caption)
    : QDialog(parent), fields_(new QFormLayout), options_(new QVBoxLayout), buttons_(new QHBoxLayout) {
    setObjectName(name);
    setWindowTitle(Lng(caption));
    auto* layout = new QVBoxLayout(this);
    // Ties the window to its size hint, so it adapts to added controls and cannot be resized by
    // hand.
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addLayout(fields_);
    layout->addLayout(options_);
    layout->addSpacing(fontMetrics().height() / 2);
    layout->addLayout(buttons_);
    // Added ahead of the buttons, the stretch pushes them to the end of the row.
    buttons_->addStretch();
}

HistoryCombo* SearchForm::AddField(const char* name, TextId label) {
    auto* field = new HistoryCombo;
    field->setObjectName(name);
    field->setMinimumContentsLength(32);
    fields_->addRow(Lng(label), field);
    return field;
}

QCheckBox* SearchForm::AddOption(const char* name, TextId caption) {
    auto* option = new QCheckBox(Lng(caption));
    option->setObjectName(name);
    options_->addWidget(option);
    return option;
}

QPushButton* SearchForm::AddButton(const char* name, TextId caption) {
    auto* button = new QPushButton(Lng(caption));
    button->setObjectName(name);
    buttons_->addWidget(button);
    return button;
}

void SearchForm::showEvent(QShowEvent* event) {
    QDialog::showEvent(event);
    // The window system also sends show events, for instance after minimising; these must not move
    // the focus.
    if (event->spontaneous()) return;
    std::vector<QWidget*> controls;
    CollectControls(*layout(), controls);
    for (std::size_t i = 1; i < controls.size(); ++i) setTabOrder(controls[i - 1], controls[i]);
    // The cast requires that a field made by AddField comes first in the layout.
    auto& first = static_cast<HistoryCombo&>(*controls.front());
    first.setFocus();
    first.lineEdit()->selectAll();
}

}
