#include "ui/dialogs/ProgressForm.h"

#include <QApplication>
#include <QDialogButtonBox>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QTimer>
#include <QVBoxLayout>
#include <QWindow>
#include <algorithm>
#include <atomic>
#include <bit>
#include <mutex>
#include <optional>

#include "ui/base/Lng.h"
#include "ui/dialogs/TextNames.h"

namespace mailer {
namespace {

constexpr int kBarBits = 14; // Maximum and position are scaled down to this many bits.
constexpr std::chrono::milliseconds kRefreshDelay(50);
constexpr int kMaxStatusLength = 400;

// Returns the dialog that keeps the user from using the window, or null.
QDialog* FindBlocker(const QWidget& window) {
    auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    if (!dialog || dialog->windowModality() != Qt::ApplicationModal) return nullptr;
    for (const QWidget* owner = &window; owner; owner = owner->parentWidget())
        if (owner == dialog) return nullptr;
    return dialog;
}

}

// Collects reports from worker threads. The window fetches them at most once per kRefreshDelay.
class TProgressForm::Sink final : public TTaskUpdater {
public:
    struct Reports {
        std::optional<std::int64_t> maximum, position;
        std::optional<std::string> text, title;
    };

    explicit Sink(TProgressForm& form) : form_(&form) {}

    void Notify(Progress what, std::int64_t value) override {
        const std::lock_guard lock(mutex_);
        if (what == Progress::Maximum) reports_.maximum = value;
        if (what == Progress::Position) reports_.position = position_ = value;
        if (what == Progress::Advance) reports_.position = position_ += value;
        RequestRefresh();
    }
    void NotifyText(Progress what, std::string_view text) override {
        const std::lock_guard lock(mutex_);
        (what == Progress::Title ? reports_.title : reports_.text) = text;
        RequestRefresh();
    }
    bool CheckStop() override { return stop; }

    Reports Take() {
        const std::lock_guard lock(mutex_);
        refreshRequested_ = false;
        return std::exchange(reports_, {});
    }
    void Detach() {
        const std::lock_guard lock(mutex_);
        form_ = nullptr;
    }

    std::atomic<bool> stop = false;

private:
    // Only posts an event. The lock must be held so that the window cannot be destroyed meanwhile.
    void RequestRefresh() {
        if (!form_ || std::exchange(refreshRequested_, true)) return;
        const auto refresh = [form = form_] {
            QTimer::singleShot(kRefreshDelay, form, &TProgressForm::ShowReports);
        };
        QMetaObject::invokeMethod(form_, refresh, Qt::QueuedConnection);
    }

    std::mutex mutex_; // guards the members below
    TProgressForm* form_;
    Reports reports_;
    std::int64_t position_ = 0;
    bool refreshRequested_ = false;
};

TProgressForm::TProgressForm(QWidget* owner, Cancel cancel)
    : QDialog(owner), sink_(MakeRef<Sink>(*this)), status_(new QLabel), bar_(new QProgressBar) {
    setObjectName("TProgressForm");
    setWindowTitle(Lng(NamedText::ProgressCaption));
    status_->setObjectName("lStatus");
    status_->setTextFormat(Qt::PlainText);
    status_->setWordWrap(true);
    status_->setAlignment(Qt::AlignLeading | Qt::AlignBottom);
    // The window keeps its width while the texts change.
    status_->setFixedWidth(fontMetrics().averageCharWidth() * 60);
    status_->setMinimumHeight(fontMetrics().lineSpacing() * 2);
    status_->hide(); // while there is nothing to say
    bar_->setObjectName("FBar");
    bar_->setTextVisible(false);
    bar_->setMinimumWidth(status_->minimumWidth());
    auto* layout = new QVBoxLayout(this);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addWidget(status_);
    layout->addWidget(bar_);
    if (cancel == Cancel::Allowed) {
        auto* buttons = new QDialogButtonBox;
        cancel_ = buttons->addButton(Lng(Text::Cancel), QDialogButtonBox::RejectRole);
        cancel_->setObjectName("bCancel");
        cancel_->setDefault(true);
        connect(buttons, &QDialogButtonBox::rejected, this, &TProgressForm::reject);
        layout->addWidget(buttons);
    } else {
        setWindowFlags(Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint);
    }
    ShowBar();
}

TProgressForm::~TProgressForm() {
    if (!finished_) sink_->stop = true;
    sink_->Detach();
}

void TProgressForm::SetStatus(const QString& text) {
    status_->setText(text.left(kMaxStatusLength));
    bar_->setAccessibleName(status_->text());
    if (!text.isEmpty()) status_->show();
}

void TProgressForm::SetMax(std::int64_t maximum) {
    maximum_ = std::max<std::int64_t>(maximum, 0);
    ShowBar();
}

void TProgressForm::SetProgress(std::int64_t position) {
    position_ = std::max<std::int64_t>(position, 0);
    ShowBar();
}

void TProgressForm::ShowBar() {
    const int shift = std::max(0, int(std::bit_width(std::uint64_t(maximum_))) - kBarBits);
    bar_->setMaximum(int(maximum_ >> shift));
    bar_->setValue(int(std::min(position_, maximum_) >> shift));
}

void TProgressForm::ShowReports() {
    const Sink::Reports reports = sink_->Take();
    if (reports.maximum) SetMax(*reports.maximum);
    if (reports.position) SetProgress(*reports.position);
    if (reports.title) setWindowTitle(QString::fromStdString(*reports.title));
    if (reports.text) SetStatus(QString::fromStdString(*reports.text));
}

Ref<TTaskUpdater> TProgressForm::Updater() const { return sink_; }

bool TProgressForm::IsCancelled() const { return sink_->stop; }

void TProgressForm::ShowLater(std::chrono::milliseconds delay) {
    QTimer::singleShot(delay, this, [this, delay] {
        if (finished_) return;
        // The new window would cover an open question, and take no clicks.
        if (const QDialog* blocker = FindBlocker(*this)) {
            connect(
                blocker, &QDialog::finished, this, [this, delay] { ShowLater(delay); }, Qt::QueuedConnection);
            return;
        }
        // The window manager gives the focus back to this one, which need not be the owner.
        const QWidget* active = QApplication::activeWindow();
        if (active && active != this && active->windowHandle() && windowModality() == Qt::NonModal) {
            winId(); // creates the handle
            windowHandle()->setTransientParent(active->windowHandle());
        }
        // Wayland gives the focus to this window all the same. What the user is typing must not press Cancel.
        if (testAttribute(Qt::WA_ShowWithoutActivating) && cancel_) {
            cancel_->setDefault(false);
            cancel_->setAutoDefault(false);
            setFocusPolicy(Qt::StrongFocus);
            setFocus();
        }
        show();
    });
}

void TProgressForm::Finish() {
    finished_ = true;
    done(IsCancelled() ? Rejected : Accepted);
    deleteLater();
}

void TProgressForm::reject() {
    if (!cancel_ || finished_ || sink_->stop.exchange(true)) return;
    cancel_->setEnabled(false);
    emit Cancelled();
}

TProgressForm* CreateProgressForm(QWidget* owner, const QString& caption, const QString& status,
                                  std::int64_t maximum, TProgressForm::Cancel cancel) {
    auto* form = new TProgressForm(owner, cancel);
    if (!caption.isEmpty()) form->setWindowTitle(caption);
    form->SetStatus(status);
    form->SetMax(maximum);
    return form;
}

}
