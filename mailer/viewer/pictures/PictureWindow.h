#pragma once

#include <QMainWindow>
#include <functional>
#include <memory>
#include <string>

#include "core/base/Streams.h"
#include "ui/controls/CommandTable.h"

class QLabel;

namespace mailer {
struct Services;
}

namespace mailer::viewer {

class PictureCanvas;

// The pictures that a picture window pages through. It must stay usable after its message is closed.
class TContentAccess {
public:
    // Opens the file of a picture. It is called on another thread.
    using Opener = std::function<Result<std::unique_ptr<InputStream>>()>;

    virtual ~TContentAccess() = default;
    virtual int GetCount() const = 0;
    virtual std::string GetName(int index) const = 0;
    virtual Opener GetOpener(int index) const = 0;
    virtual void Save(int /*index*/, QWidget* /*owner*/) {}
};

// A window that shows one picture at a time. It deletes itself when it is closed, and at the latest
// with the viewer feature.
class TfrmPicView4 final : public QMainWindow, private IPropertyClient {
    Q_OBJECT

public:
    // `content` must not be empty. Call show() afterwards.
    TfrmPicView4(Services& services, std::unique_ptr<TContentAccess> content, int index);
    ~TfrmPicView4() override;

    PictureCanvas& Canvas() const { return *canvas_; }
    TPropertyCollection& Commands() const { return *commands_; }

protected:
    void closeEvent(QCloseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    static const Command<TfrmPicView4> kCommands[];

    void PropertyChanged(TProperty&, NameId) override {}
    std::optional<std::string> TextOfValue(const TProperty& property) override;
    std::optional<PropertyValue> ValueOfText(const TProperty& property, std::string_view text) override;

    void LoadPicture();
    void SetZoom(int zoom);
    void StepZoom(int steps);
    void SetBackground(const QColor& color);

    void Close(TProperty&) { close(); }
    void Copy(TProperty&);
    void Save(TProperty&) { content_->Save(index_, this); }
    void Print(TProperty& command);
    void NextImage(TProperty& step);
    void StepZoom(TProperty& step) { StepZoom(static_cast<int>(step.GetInt())); }
    void Zoom(TProperty& zoom) { SetZoom(static_cast<int>(zoom.GetInt())); }
    void ChooseFilter(TProperty& filter);
    void ChooseGrey(TProperty& grey);
    void ChooseColor(TProperty& color);
    void Rotate(TProperty& direction);
    void SetFullScreen(TProperty& isOn);

    Services& services_;
    const std::unique_ptr<TContentAccess> content_;
    int index_;
    int zoom_ = -1; // a percentage, or a negative fit mode
    bool isLoading_ = false;
    int wheelRest_ = 0; // of a step, in the units of QWheelEvent
    PictureCanvas* const canvas_;
    QLabel *const position_, *const size_;
    QList<QWidget*> hiddenBars_; // during full screen
    const std::unique_ptr<TPropertyCollection> commands_;
    CommandRunner<TfrmPicView4> runner_;
};

}
