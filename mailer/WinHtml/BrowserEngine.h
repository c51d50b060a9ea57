#pragma once

#include <QPoint>
#include <QString>
#include <QUrl>
#include <functional>
#include <memory>
#include <optional>
#include <string>

class QWidget;

// The contract between the program and the library that holds the browser engine. Main thread only.
namespace mailer::winhtml {

class BrowserEvents {
public:
    // The only way in which a document reaches anything. Returns nothing for a picture that is not available.
    virtual std::optional<std::string> GetPicture(const std::string& address) = 0;
    // The addresses of these three may be relative. An empty one means that there is no link.
    // If `hasPageMoved` is true, the page has brought the link under a resting pointer.
    virtual void LinkHovered(const QUrl& link, bool hasPageMoved) = 0;
    virtual void LinkClicked(const QUrl& link) = 0;
    virtual void MenuRequested(QPoint globalPoint, const QUrl& link) = 0;
    virtual void SelectionChanged() = 0;
    virtual void Crashed() = 0;

protected:
    ~BrowserEvents() = default;
};

// A view that shows one untrusted document, without scripts, frames, forms or network. No callback is called
// after it has been deleted.
class Browser {
public:
    virtual ~Browser() = default;

    virtual QWidget& View() = 0;
    virtual void Load(std::string utf8) = 0;
    // Asks for all pictures again, and keeps the scroll position.
    virtual void Reload() = 0;

    // The distances are fractions of the view. Returns false if the document is already at that end.
    virtual bool ScrollBy(double right, double down) = 0;
    virtual int GetTop() const = 0;
    virtual void SetTop(int top) = 0;
    virtual void ZoomBy(double factor) = 0;

    virtual QString GetText() const = 0;
    // Passes on the text once the document is loaded. `done` is not called if another one replaces it first.
    virtual void ReadText(std::function<void(const QString& text)> done) = 0;
    // Selects and shows a part of that text. Spaces and control characters are not counted, because the page
    // and its text have different numbers of them.
    virtual void SelectText(int start, int length) = 0;
    virtual QString GetSelectedText() const = 0;
    virtual QString GetSelectedHtml() const = 0;
    virtual void SelectAll() = 0;
    virtual void Copy() = 0;
    // Continues from the last match. An empty text ends the search.
    virtual void Find(const QString& text, bool matchCase, bool backwards,
                      std::function<void(bool found)> done) = 0;
};

class BrowserEngine {
public:
    virtual ~BrowserEngine() = default;
    // The browser may outlive the engine object.
    virtual std::unique_ptr<Browser> CreateBrowser(BrowserEvents& events) = 0;
};

// The library exports this function under the name "CreateBrowserEngine".
using CreateBrowserEngineFunction = BrowserEngine*();

}
