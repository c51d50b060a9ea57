/*
 * Translates open widgets by looking up their present captions in a map from old to new texts. The
 * constructor keeps all texts of the old language; Apply() fetches them again and pairs the two
 * lists by index. Widgets need no registration, but a caption is replaced only if it equals an old
 * text exactly.
 */
#include "app/help/Retranslation.h"

#include <QAbstractButton>
#include <QApplication>
#include <QLabel>
#include <QTabBar>
#include <map>

#include "core/base/TextSnapshot.h"

namespace mailer {
namespace {

constexpr const char* kCaptions[] = {
    "windowTitle", "toolTip", "accessibleName", "accessibleDescription", "title", "placeholderText", "text"};

// Plain text labels show text from outside, and the text of a field belongs to the user.
bool HasOwnText(const QWidget& widget) {
    const auto* label = qobject_cast<const QLabel*>(&widget);
    return label ? label->textFormat() != Qt::PlainText
                 : qobject_cast<const QAbstractButton*>(&widget) != nullptr;
}

}

Retranslation::Retranslation() : before_(GetAllTexts()) {}

void Retranslation::Apply() const {
    const std::vector<std::string> after = GetAllTexts();
    std::map<QString, QString> translations;
    // If two texts had the same old wording, emplace() keeps the translation of the first.
    for (std::size_t i = 0; i < before_.size(); ++i)
        if (before_[i] != after[i] && !before_[i].empty())
            translations.emplace(QString::fromStdString(before_[i]), QString::fromStdString(after[i]));
    if (translations.empty()) return;

    for (QWidget* widget : QApplication::allWidgets()) {
        for (const char* caption : kCaptions) {
            if (qstrcmp(caption, "text") == 0 && !HasOwnText(*widget)) continue;
            // A widget without the property yields an empty string, which is never a key because
            // empty texts were left out.
            const auto found = translations.find(widget->property(caption).toString());
            if (found != translations.end()) widget->setProperty(caption, found->second);
        }
        // The captions of tabs are not properties of the bar, so they need their own loop.
        if (auto* tabs = qobject_cast<QTabBar*>(widget))
            for (int tab = 0; tab < tabs->count(); ++tab)
                if (const auto found = translations.find(tabs->tabText(tab)); found != translations.end())
                    tabs->setTabText(tab, found->second);
        widget->update(); // Some windows look their captions up when they paint them.
    }
}

}
