#pragma once

#include <QObject>
#include <QTimer>
#include <functional>
#include <vector>

class QLineEdit;

namespace mailer {

// Type-ahead search for a text field, which owns this object. It remembers the field's state after each edit.
// When the user pauses, it tries the newest text first and falls back to older ones until one matches, and
// puts that state back into the field. Characters that lead nowhere therefore disappear again.
class TQSearching final : public QObject {
public:
    // `find` selects the first match of a text and returns whether there is one.
    TQSearching(QLineEdit& field, std::function<bool(const QString&)> find);

    // Searches without waiting for the pause.
    void SearchNow();

private:
    struct State {
        QString text;
        int anchor = 0, caret = 0;
    };
    State CurrentState() const;

    QLineEdit& field_;
    const std::function<bool(const QString&)> find_;
    std::vector<State> states_; // newest last
    QTimer pause_;
};

}
