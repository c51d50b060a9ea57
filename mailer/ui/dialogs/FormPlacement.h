#pragma once

#include <QRect>
#include <filesystem>
#include <functional>
#include <string_view>

class QWidget;

namespace mailer {

class StoredFiles;

// Saves and restores the positions and sizes of windows, each in its own section ("\SmartPad") of the integer
// settings file. A position is used only if a monitor still shows it, and a size only at the same resolution.

// Call this before the first window opens. Until then nothing is stored.
void OpenFormSizes(StoredFiles& files, const std::filesystem::path& dataFolder);
void CloseFormSizes();

// Gives a window access to further integers in its section.
class FormIntegers {
public:
    virtual ~FormIntegers() = default;
    virtual int Read(std::string_view key, int other) const = 0;
    virtual void Write(std::string_view key, int value) = 0;
};
using FormExtras = std::function<void(FormIntegers&)>;

enum class FormKeeps { SizeAndPosition, Position };

// Call these before the window is shown and when it closes. `prefix` is put before every key.
void LoadFormSizes(QWidget& form, std::string_view section, const FormExtras& extras = {},
                   FormKeeps keeps = FormKeeps::SizeAndPosition, std::string_view prefix = {});
void SaveFormSizes(const QWidget& form, std::string_view section, const FormExtras& extras = {},
                   FormKeeps keeps = FormKeeps::SizeAndPosition, std::string_view prefix = {});

// Moves and resizes a window so that its title bar can be reached. An empty size keeps the window's own, and
// one larger than all monitors is reduced. Returns false, and applies only the size, if no monitor shows the
// place.
bool PlaceFormOnScreen(QWidget& form, const QRect& place);
// Returns the window's place as it is, or would be if it were neither maximised nor minimised.
QRect PlaceOfForm(const QWidget& form);

}
