#pragma once

#include <QWidget>
#include <initializer_list>
#include <string>

namespace mailer::filters {

// Moves values between the settings of an action and the controls of its page, which it finds by name. One
// function describes both directions: it runs once to show the values and once to read them back.
class TDialogController {
public:
    enum class Direction { Show, Read };
    TDialogController(QWidget& page, Direction direction)
        : page_(page), shows_(direction == Direction::Show) {}

    bool Shows() const { return shows_; }

    // For a line edit or a template frame.
    void Text(const char* name, std::string& text) const;
    // For a check box or radio button.
    void Flag(const char* name, bool& flag) const;
    void Bit(const char* name, unsigned& bits, unsigned bit) const;
    // The box is checked while the bit is clear.
    void ClearBit(const char* name, unsigned& bits, unsigned bit) const;

    // For a combo box whose items stand for `values`. Any other value is shown as the first item.
    template <class T>
    void Choice(const char* name, T& value, std::initializer_list<T> values) const {
        Exchange(value, values, [&](int& index) { Index(name, index); });
    }
    // For one radio button for each of `values`.
    template <class T>
    void Radios(std::initializer_list<const char*> names, T& value, std::initializer_list<T> values) const {
        Exchange(value, values, [&](int& index) { Radios(names, index); });
    }
    void Index(const char* name, int& index) const;

    template <class Control>
    Control& Get(const char* name) const {
        return *page_.findChild<Control*>(QLatin1String(name));
    }

private:
    void Radios(std::initializer_list<const char*> names, int& index) const;

    template <class T, class F>
    void Exchange(T& value, std::initializer_list<T> values, F exchangeIndex) const {
        int index = 0;
        for (int i = 0; i < std::ssize(values); ++i)
            if (values.begin()[i] == value) index = i;
        exchangeIndex(index);
        if (!shows_) value = values.begin()[index];
    }

    QWidget& page_;
    const bool shows_;
};

}
