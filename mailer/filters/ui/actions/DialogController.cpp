#include "filters/ui/actions/DialogController.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QLineEdit>

#include "templates/ui/TemplateFrame.h"

namespace mailer::filters {

void TDialogController::Text(const char* name, std::string& text) const {
    if (auto* edit = page_.findChild<QLineEdit*>(QLatin1String(name))) {
        if (shows_) return edit->setText(QString::fromStdString(text));
        text = edit->text().toStdString();
    } else if (auto& frame = Get<templates::TFr_Template>("TplFrame"); shows_) {
        frame.SetText(text);
    } else if (frame.IsModified()) {
        text = frame.GetText();
    }
}

void TDialogController::Flag(const char* name, bool& flag) const {
    auto& button = Get<QAbstractButton>(name);
    if (shows_) return button.setChecked(flag);
    flag = button.isChecked();
}

void TDialogController::Bit(const char* name, unsigned& bits, unsigned bit) const {
    bool isSet = bits & bit;
    Flag(name, isSet);
    bits = isSet ? bits | bit : bits & ~bit;
}

void TDialogController::ClearBit(const char* name, unsigned& bits, unsigned bit) const {
    bits ^= bit;
    Bit(name, bits, bit);
    bits ^= bit;
}

void TDialogController::Index(const char* name, int& index) const {
    auto& box = Get<QComboBox>(name);
    if (shows_) return box.setCurrentIndex(index);
    if (box.currentIndex() >= 0) index = box.currentIndex();
}

void TDialogController::Radios(std::initializer_list<const char*> names, int& index) const {
    if (shows_) return Get<QAbstractButton>(names.begin()[index]).setChecked(true);
    for (int i = 0; i < std::ssize(names); ++i)
        if (Get<QAbstractButton>(names.begin()[i]).isChecked()) index = i;
}

}
