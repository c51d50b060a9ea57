#include "ui/widgets/FontDialog.h"

#include <QBoxLayout>
#include <QFontDialog>
#include <QKeyEvent>
#include <QLabel>

#include "ui/base/Lng.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/widgets/ChoiceButtons.h"
#include "ui/widgets/TextNames.h"

namespace mailer {
namespace {

// Qt's font dialog as a part of another dialog, to which Enter and Esc belong.
class FontPanel final : public QFontDialog {
public:
    explicit FontPanel(const QFont& font) : QFontDialog(font) {
        setObjectName("FontPanel");
        setWindowFlags(Qt::Widget);
        setOptions(NoButtons | DontUseNativeDialog);
        setSizeGripEnabled(false);
    }

protected:
    void keyPressEvent(QKeyEvent* event) override { event->ignore(); }
};

}

bool ChooseFont(QWidget* owner, QFont& font, QColor* color) {
    OkCancelDialog dialog(owner, "FontDialog", Lng(NamedText::FontDialogTitle));
    auto* fonts = new FontPanel(font);
    // Enter in one of its lists closes the panel alone.
    QObject::connect(fonts, &QDialog::accepted, &dialog, &QDialog::accept);
    dialog.Add(fonts, 1);
    ColorButton* button = nullptr;
    if (color) {
        auto* line = new QWidget;
        auto* fields = new QHBoxLayout(line);
        auto* label = new QLabel(Lng(NamedText::FontDialogColor));
        button = new ColorButton;
        label->setBuddy(button);
        button->setObjectName("bColor");
        button->SetColor(*color);
        fields->addWidget(label);
        fields->addWidget(button);
        fields->addStretch();
        dialog.Add(line);
    }
    if (!dialog.Run()) return false;
    font = fonts->currentFont();
    if (button) *color = button->Color();
    return true;
}

}
