#pragma once

#include <QWebEngineProfile>
#include <QWebEngineUrlSchemeHandler>
#include <map>

#include "WinHtml/BrowserEngine.h"

namespace mailer::winhtml {

// Answers requests for "lsp://mail/<key>", a document, and "lsp://mail/r/<key>/<address>", one of its
// pictures.
class DocumentServer final : public QWebEngineUrlSchemeHandler {
public:
    struct Document {
        QByteArray html;
        BrowserEvents* events;
    };

    // Returns the document's key, which is never used again.
    int Add(Document document);
    void Remove(int key) { documents_.erase(key); }
    static QUrl AddressOf(int key);
    static constexpr QLatin1String kPictures{"lsp://mail/r/"};
    // Returns the part of a picture's address that precedes its encoded original address.
    static QString PicturePrefixOf(int key);

    void requestStarted(QWebEngineUrlRequestJob* job) override;

private:
    std::map<int, Document> documents_;
    int lastKey_ = 0;
};

// What all browsers share. It is destroyed after the last of them.
struct BrowserSession {
    BrowserSession();

    DocumentServer server;
    QWebEngineProfile profile; // off the record
};

std::unique_ptr<Browser> CreateWebBrowser(std::shared_ptr<BrowserSession> session, BrowserEvents& events);

}
