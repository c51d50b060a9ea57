#include "ui/widgets/TypeAhead.h"

#include <QLineEdit>

namespace mailer {
namespace {

constexpr int kPause = 300; // ms

}

TQSearching::TQSearching(QLineEdit& field, std::function<bool(const QString&)> find)
    : QObject(&field), field_(field), find_(std::move(find)), states_{CurrentState()} {
    pause_.setSingleShot(true);
    connect(&pause_, &QTimer::timeout, this, &TQSearching::SearchNow);
    connect(&field, &QLineEdit::textChanged, this, [this] {
        // A text that the program sets starts a new search, and an empty one needs no fallback.
        if (!field_.isModified() || field_.text().isEmpty()) states_.clear();
        states_.push_back(CurrentState());
        if (field_.isModified()) pause_.start(kPause);
    });
}

TQSearching::State TQSearching::CurrentState() const {
    const int caret = field_.cursorPosition();
    if (!field_.hasSelectedText()) return {field_.text(), caret, caret};
    return {field_.text(), field_.selectionStart() + field_.selectionEnd() - caret, caret};
}

void TQSearching::SearchNow() {
    pause_.stop();
    std::vector<State> states = states_;
    while (!find_(states.back().text) && states.size() > 1) states.pop_back();
    const State& found = states.back();
    if (found.text != field_.text()) {
        field_.setText(found.text);
        field_.setSelection(found.anchor, found.caret - found.anchor);
    }
    states_ = {found};
}

}
