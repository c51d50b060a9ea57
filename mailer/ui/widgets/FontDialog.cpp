#include "ui/widgets/FontDialog.h"

#include <QBoxLayout>
#include <QFontDatabase>
#include <QFontDialog>
#include <QFontInfo>
#include <QKeyEvent>
#include <QLabel>
#include <algorithm>
#include <tuple>
#include <utility>

#include "ui/base/Lng.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/widgets/ChoiceButtons.h"
#include "ui/widgets/TextNames.h"

namespace mailer {
namespace {

// Returns the font in the family's style that is closest to it. Families name their styles differently, and
// Qt's dialog takes the first one if it does not find the name.
QFont InClosestStyle(const QString& family, const QFont& font) {
    const QStringList styles = QFontDatabase::styles(family);
    const auto difference = [&](const QString& style) {
        const QFont styled = QFontDatabase::font(family, style, font.pointSize());
        // Of equal styles, the shortest name is not the condensed one.
        return std::tuple(styled.italic() != font.italic(), std::abs(styled.weight() - font.weight()),
                          style.size());
    };
    const auto closest = std::ranges::min_element(styles, {}, difference);
    if (closest == styles.end()) return font;
    QFont result = QFontDatabase::font(family, *closest, font.pointSize());
    result.setUnderline(font.underline());
    result.setStrikeOut(font.strikeOut());
    return result;
}

// Qt's font dialog as a part of another dialog, to which Enter and Esc belong.
class FontPanel final : public QFontDialog {
public:
    // Names such as "Sans Serif" stand for another family and have no bold style in the list.
    explicit FontPanel(const QFont& font)
        : QFontDialog(InClosestStyle(QFontInfo(font).family(), font)), last_(currentFont()) {
        connect(this, &QFontDialog::currentFontChanged, this, &FontPanel::KeepStyle);
        setObjectName("FontPanel");
        setWindowFlags(Qt::Widget);
        setOptions(NoButtons | DontUseNativeDialog);
        setSizeGripEnabled(false);
    }

protected:
    void keyPressEvent(QKeyEvent* event) override { event->ignore(); }

private:
    void KeepStyle(const QFont& chosen) {
        const QFont before = std::exchange(last_, chosen);
        if (before.family() == chosen.family()) return;
        last_ = InClosestStyle(chosen.family(), before);
        if (last_.styleName() != chosen.styleName()) setCurrentFont(last_);
    }

    QFont last_;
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
