#pragma once

#include <QKeyCombination>
#include <QStringList>
#include <optional>
#include <string_view>

class QKeyEvent;

namespace mailer::editctl {

class TextTransfer;
class TPlainEdW;

// Translates keys into command names, and runs commands by name.
class TEditTextCommander {
public:
    virtual ~TEditTextCommander() = default;
    // Returns false for a name that this commander does not know.
    virtual bool ExecCommand(std::string_view name, const QStringList& params) = 0;
    // Returns nothing for a key that it does not take, and an empty name for one that it takes without a
    // command.
    virtual std::optional<std::string_view> TranslateKey(const QKeyEvent&) { return std::nullopt; }
    // Returns whether the key goes to the control even if it is a shortcut of the window.
    virtual bool ClaimsKey(const QKeyEvent&) const { return false; }
};

// The built-in keys and commands of every control.
class TStdTextCommander final : public TEditTextCommander {
public:
    TStdTextCommander(TPlainEdW& control, TextTransfer& transfer) : control_(control), transfer_(transfer) {}

    bool ExecCommand(std::string_view name, const QStringList& params) override;
    std::optional<std::string_view> TranslateKey(const QKeyEvent& event) override;
    bool ClaimsKey(const QKeyEvent& event) const override;

private:
    TPlainEdW& control_;
    TextTransfer& transfer_;
    // Set between the two keys of a shortcut such as Ctrl+K, B.
    std::optional<QKeyCombination> firstKey_;
    // The modifiers of the key that was just translated, which decide whether its move selects.
    std::optional<Qt::KeyboardModifiers> keyModifiers_;
};

}
