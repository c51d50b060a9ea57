#pragma once

#include <QColor>
#include <QMenu>
#include <QPushButton>
#include <cstdint>

// Controls for choosing a colour or a font.
namespace mailer {

// Returns a small square in the colour, or a crossed one for an invalid colour.
QIcon ColorIcon(const QColor& color);

// A menu with the default colour, a palette, and an entry that opens the colour dialog.
class ColorMenu final : public QMenu {
    Q_OBJECT
public:
    explicit ColorMenu(QWidget* parent);

    // An invalid colour stands for the default, here and in Chosen().
    QColor Color() const { return color_; }
    void SetColor(const QColor& color);

signals:
    void Chosen(const QColor& color);

private:
    QWidget* MakePalette();
    void Choose(const QColor& color);

    QColor color_;
    QAction* default_;
};

// A button that shows a colour and opens a ColorMenu.
class ColorButton final : public QPushButton {
    Q_OBJECT
public:
    explicit ColorButton(QWidget* parent = nullptr);

    QColor Color() const { return menu_->Color(); }
    void SetColor(const QColor& color);
    // Sets the colour that is shown while the default is chosen.
    void SetDefaultColor(const QColor& color);

signals:
    void Chosen(const QColor& color);

private:
    ColorMenu* menu_;
    QColor defaultColor_;
};

// A font as settings store it.
struct FontChoice {
    QString name;           // empty for the desktop's font
    int size = 0;           // points; 0 or less for the desktop's size
    std::uint8_t style = 0; // FontStyle bits

    static FontChoice Of(const QFont& font);
    // Returns `base` with everything that this choice sets.
    QFont AppliedTo(QFont base) const;
    bool operator==(const FontChoice&) const = default;
};

// A button that names a font. Its menu opens the font dialog or returns to the default.
class FontButton final : public QPushButton {
    Q_OBJECT
public:
    explicit FontButton(QWidget* parent = nullptr);

    const FontChoice& Choice() const { return choice_; }
    void SetChoice(const FontChoice& choice);

signals:
    void Chosen();

private:
    void OpenDialog();

    FontChoice choice_;
};

}
