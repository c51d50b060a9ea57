#pragma once

#include <QRect>
#include <filesystem>
#include <functional>
#include <string_view>

class QWidget;

namespace mailer {

class StoredFiles;

// Where the windows stood and how large they were, each under a section of its own ("\SmartPad") of the
// integer settings file. A position counts only where a monitor still shows it, a size only while the screen
// has the same resolution.

// Names the file, before the first window opens. Without it nothing is kept.
void OpenFormSizes(StoredFiles& files, const std::filesystem::path& dataFolder);
void CloseFormSizes();

// Further integers of a window, in the same section.
class FormIntegers {
public:
    virtual ~FormIntegers() = default;
    virtual int Read(std::string_view key, int other) const = 0;
    virtual void Write(std::string_view key, int value) = 0;
};
using FormExtras = std::function<void(FormIntegers&)>;

enum class FormKeeps { SizeAndPosition, Position };

// Called before the window is shown, and when it closes. `prefix` comes before every key.
void LoadFormSizes(QWidget& form, std::string_view section, const FormExtras& extras = {},
                   FormKeeps keeps = FormKeeps::SizeAndPosition, std::string_view prefix = {});
void SaveFormSizes(const QWidget& form, std::string_view section, const FormExtras& extras = {},
                   FormKeeps keeps = FormKeeps::SizeAndPosition, std::string_view prefix = {});

// Moves a window to a place if a monitor shows enough of it there to take hold of; an empty size leaves the
// size alone, and one that is larger than all monitors is cut to what can be seen. False when it stays where
// it was; the size counts all the same.
bool PlaceFormOnScreen(QWidget& form, const QRect& place);
// That place: where the window stands, or would stand if it were neither maximised nor minimised.
QRect PlaceOfForm(const QWidget& form);

}
