#pragma once

#include <QWebEngineProfile>
#include <QWebEngineUrlSchemeHandler>
#include <map>

#include "WinHtml/BrowserEngine.h"

namespace mailer::winhtml {

// Answers requests for "lsp://<message>.mail.invalid/<load>", a document, and
// "lsp://<message>.mail.invalid/r/<load>/<address>", one of its pictures.
//
// The engine shows a picture again that an earlier document of the same host requested by the same address.
// But "cid:logo" is a different picture in each message, so each has a host of its own. The hosts share a
// domain, because the engine would start a new process for another one.
class DocumentServer final : public QWebEngineUrlSchemeHandler {
public:
    struct Document {
        QByteArray html;
        BrowserEvents* events;
    };
    struct Key {
        int message = 0, load = 0;
        bool operator==(const Key&) const = default;
    };

    // Returns a key that is never used again. `message` is the number that the message got when it was loaded
    // before, or 0.
    Key Add(Document document, int message);
    void Remove(const Key& key) { documents_.erase(key.load); }
    static constexpr QLatin1String kDomain{".mail.invalid"};
    static QUrl AddressOf(const Key& key);
    static bool IsPicture(const QUrl& url);
    // Returns the part of a picture's address that precedes its encoded original address.
    static QString PicturePrefixOf(const Key& key);

    void requestStarted(QWebEngineUrlRequestJob* job) override;

private:
    std::map<int, Document> documents_;
    int lastLoad_ = 0;
};

// What all browsers share. It is destroyed after the last of them.
struct BrowserSession {
    BrowserSession();

    DocumentServer server;
    QWebEngineProfile profile; // off the record
};

std::unique_ptr<Browser> CreateWebBrowser(std::shared_ptr<BrowserSession> session, BrowserEvents& events);

}
