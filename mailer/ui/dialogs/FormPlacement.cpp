#include "ui/dialogs/FormPlacement.h"

#include <QApplication>
#include <QEvent>
#include <QFontDatabase>
#include <QGridLayout>
#include <QMessageBox>
#include <QRegion>
#include <QScreen>
#include <QStyle>
#include <QWidget>
#include <algorithm>
#include <memory>

#include "core/Ascii.h"
#include "core/IniFile.h"
#include "core/Log.h"
#include "ui/dialogs/FormSections.h"

namespace mailer {

namespace {

constexpr std::string_view kFileName = "integers.ini";
constexpr int kMinimisedPlace = -10000; // Minimised windows used to be stored this far out.
constexpr QSize kGrip(48, 16);          // the part of a title bar that must be visible
constexpr int kTitleButtons = 8;        // the width of a title bar's buttons, in lines of its text
constexpr Qt::WindowStates kNotNormal = Qt::WindowMaximized | Qt::WindowMinimized | Qt::WindowFullScreen;
enum State { kNormal = 0, kMaximised = 1, kMinimised = 2 };

constexpr char kNormalPlace[] = "normalPlace"; // A window's property.

std::unique_ptr<TBigIniFile> theFile; // main thread only

class Section final : public FormIntegers {
public:
    Section(std::string_view section, std::string_view prefix) : section_(section), prefix_(prefix) {}
    int Read(std::string_view key, int other) const override {
        const auto value = theFile->ReadInteger(section_, prefix_ + std::string(key), other);
        return static_cast<int>(std::clamp<std::int64_t>(value, INT_MIN, INT_MAX));
    }
    void Write(std::string_view key, int value) override {
        theFile->WriteInteger(section_, prefix_ + std::string(key), value);
    }

private:
    std::string section_, prefix_;
};

// Returns a screen that shows enough of the rectangle to take hold of it, or null.
const QScreen* ScreenShowing(const QRect& rect) {
    const QSize needed = kGrip.boundedTo(rect.size());
    for (const QScreen* screen : QGuiApplication::screens())
        if (screen->availableGeometry().intersected(rect).size().boundedTo(needed) == needed) return screen;
    return nullptr;
}

// Returns whether the size is what a window manager gives to a maximised window.
bool FillsScreen(const QWidget& form, QSize size) {
    const QSize space = form.screen()->availableSize();
    return size.width() * 20 >= space.width() * 19 && size.height() * 10 >= space.height() * 9;
}

void NotePlace(QWidget& form) { form.setProperty(kNormalPlace, QRect(form.pos(), form.size())); }

// Makes a dialog that opens wide enough for its title. Desktops differ in font and buttons, so this
// estimates.
void WidenForTitle(QWidget& form) {
    if (form.windowType() != Qt::Dialog) return;
    QFont font = QFontDatabase::systemFont(QFontDatabase::TitleFont);
    font.setBold(true);
    const QFontMetrics metrics(font);
    const int buttons = kTitleButtons * metrics.height();
    const int width = std::min(metrics.horizontalAdvance(form.windowTitle()) + buttons,
                               form.screen()->availableSize().width() / 2);
    QLayout* layout = form.layout();
    if (!qobject_cast<QMessageBox*>(&form) &&
        !(layout && layout->sizeConstraint() == QLayout::SetFixedSize)) {
        if (form.width() < width) form.resize(width, form.height());
    } else if (form.sizeHint().width() < width) { // Only its contents can widen it.
        auto* spacer = new QSpacerItem(width, 0);
        auto* grid = qobject_cast<QGridLayout*>(layout);
        grid ? grid->addItem(spacer, grid->rowCount(), 0, 1, grid->columnCount()) : layout->addItem(spacer);
    }
}

// Widens dialogs for their titles, and notes where each window is before it is maximised. Some window
// managers resize a window first and report its new state afterwards, and then Qt takes the maximised size
// for the normal one.
class PlaceWatcher final : public QObject {
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::Show && !event->spontaneous() && watched->isWidgetType())
            WidenForTitle(static_cast<QWidget&>(*watched));
        if ((event->type() != QEvent::Resize && event->type() != QEvent::Move) || !watched->isWidgetType())
            return false;
        auto& form = static_cast<QWidget&>(*watched);
        const bool isForm = form.windowType() == Qt::Window || form.windowType() == Qt::Dialog;
        if (isForm && !(form.windowState() & kNotNormal) && !FillsScreen(form, form.size())) NotePlace(form);
        return false;
    }
};

std::unique_ptr<PlaceWatcher> theWatcher;

QSize Resolution(const QWidget& form) {
    return {qRound(form.screen()->logicalDotsPerInchX()), qRound(form.screen()->logicalDotsPerInchY())};
}

}

void OpenFormSizes(StoredFiles& files, const std::filesystem::path& dataFolder) {
    theFile = std::make_unique<TBigIniFile>(files, dataFolder / kFileName);
    theWatcher = std::make_unique<PlaceWatcher>();
    qApp->installEventFilter(theWatcher.get());
}

void CloseFormSizes() {
    theFile.reset();
    theWatcher.reset();
}

bool PlaceFormOnScreen(QWidget& form, const QRect& place) {
    if (place.left() < kMinimisedPlace && place.top() < kMinimisedPlace) return false;
    if (!place.isEmpty())
        form.resize(place.size().boundedTo(form.screen()->availableVirtualSize()));
    else if (!form.testAttribute(Qt::WA_Resized) && !form.testAttribute(Qt::WA_WState_Created))
        // Showing a form without a size makes Qt place its contents, not its frame, at the position. The form
        // would be higher up each time it opens.
        form.adjustSize();
    QRect target(place.topLeft(), form.size());
    const QScreen* screen = ScreenShowing({target.topLeft(), QSize(target.width(), kGrip.height())});
    if (!screen) { // The title bar could not be reached. Move it down into view, if the rest is visible.
        screen = ScreenShowing(target);
        if (!screen) return false;
        target.moveTop(screen->availableGeometry().top());
    }
    QRegion desk;
    for (const QScreen* each : QGuiApplication::screens()) desk += each->availableGeometry();
    if (!QRegion(target).subtracted(desk).isEmpty()) {
        // It was stored on a larger screen, or the user has moved it partly out of view.
        const QRect one = screen->availableGeometry();
        const bool fits = target.width() <= one.width() && target.height() <= one.height();
        // The size does not include the title bar.
        const int titleBar = form.style()->pixelMetric(QStyle::PM_TitleBarHeight, nullptr, &form);
        const QRect space = (fits ? one : screen->availableVirtualGeometry()).adjusted(0, 0, 0, -titleBar);
        form.resize(target.size().boundedTo(space.size()));
        target.setSize(form.size());
        target.moveLeft(std::max(space.left(), std::min(target.left(), space.right() + 1 - target.width())));
        target.moveTop(std::max(space.top(), std::min(target.top(), space.bottom() + 1 - target.height())));
    }
    form.move(target.topLeft());
    NotePlace(form);
    return true;
}

QRect PlaceOfForm(const QWidget& form) {
    const QRect normal = form.normalGeometry();
    if (!(form.windowState() & kNotNormal) || normal.isEmpty()) return {form.pos(), form.size()};
    const QRect noted = form.property(kNormalPlace).toRect();
    if (!noted.isEmpty() && FillsScreen(form, normal.size())) return noted;
    // A window is moved by the corner of its frame.
    return normal.translated(form.frameGeometry().topLeft() - form.geometry().topLeft());
}

void LoadFormSizes(QWidget& form, std::string_view section, const FormExtras& extras, FormKeeps keeps,
                   std::string_view prefix) {
    if (!theFile) return;
    Section stored(section, prefix);
    QRect place(stored.Read("Left", form.x()), stored.Read("Top", form.y()), 0, 0);
    const bool sized = keeps == FormKeeps::SizeAndPosition;
    const QSize resolution(stored.Read("DpiX", 0), stored.Read("DpiY", 0));
    if (sized && (resolution.isEmpty() || resolution == Resolution(form)))
        place.setSize({stored.Read("Width", form.width()), stored.Read("Height", form.height())});
    if (place != QRect(form.pos(), sized ? form.size() : QSize(0, 0))) PlaceFormOnScreen(form, place);

    const int state = sized ? stored.Read("State", kNormal) : kNormal;
    if (state == kMaximised) form.setWindowState(form.windowState() | Qt::WindowMaximized);
    if (state == kMinimised) form.setWindowState(form.windowState() | Qt::WindowMinimized);
    if (extras) extras(stored);
}

void SaveFormSizes(const QWidget& form, std::string_view section, const FormExtras& extras, FormKeeps keeps,
                   std::string_view prefix) {
    if (!theFile) return;
    Section stored(section, prefix);
    const QRect place = PlaceOfForm(form);
    stored.Write("Left", place.left());
    stored.Write("Top", place.top());
    if (keeps == FormKeeps::SizeAndPosition) {
        stored.Write("Width", place.width());
        stored.Write("Height", place.height());
        stored.Write("DpiX", Resolution(form).width());
        stored.Write("DpiY", Resolution(form).height());
        stored.Write("State", form.isMaximized() ? kMaximised : form.isMinimized() ? kMinimised : kNormal);
    }
    if (extras) extras(stored);
    if (const Status written = theFile->Store(); !written) LogError("FormSizes", written.error().text);
}

std::string ExportFormSection(std::string_view section) {
    std::string lines;
    for (const std::string& key : theFile ? theFile->Keys(section) : std::vector<std::string>())
        lines += key + "=" + theFile->ReadString(section, key) + "\r\n";
    return lines;
}

Status ImportFormSection(std::string_view section, std::string_view lines) {
    if (!theFile) return {};
    for (std::string_view line : SplitLines(lines)) {
        const std::string_view key = CutToken(line, '=');
        if (const auto value = ParseInteger<int>(line); value && !key.empty() && IsAsciiLetter(key[0]))
            theFile->WriteInteger(section, key, *value);
    }
    return theFile->Store();
}

}
