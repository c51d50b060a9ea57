#pragma once

#include <QObject>
#include <QPointer>
#include <functional>
#include <memory>
#include <string>

class QDialog;

namespace mailer {
class TInputHistory;
}

namespace mailer::editctl {

class TPlainEdW;

// Opens the find or the replace dialog when a control runs "StartSearch" or "StartReplace". The control owns
// it.
class TWMESearcher final : public QObject {
public:
    // The names are those of the input history's lists, such as "SearchText" and "ReplaceText".
    TWMESearcher(TPlainEdW& editor, std::string findHistoryName, std::string replaceHistoryName);
    ~TWMESearcher() override;

    // Asked before every use, because the account of a window may change. May be unset or return null.
    std::function<std::shared_ptr<TInputHistory>()> getHistory;

    // Closes the other dialog. A read-only control gets the find dialog in either case.
    void ShowSearch(bool replace, const QString& textAtCaret);

private:
    class Dialog;
    class TWMEFinder;
    class TWMEReplacer;

    TPlainEdW& editor_;
    std::string findHistoryName_, replaceHistoryName_;
    QPointer<QDialog> dialog_;
    bool showsReplace_ = false;
};

}
