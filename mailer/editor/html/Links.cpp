#include "editor/html/Links.h"

#include <QRegularExpression>
#include <QTextBlock>
#include <QTextDocument>
#include <QUrl>
#include <algorithm>

namespace mailer::editor {

namespace {

constexpr QStringView kUrlStarts[] = {u"http://", u"ftp://",   u"file://", u"gopher://",
                                      u"mailto:", u"https://", u"news:",   u"telnet:",
                                      u"wais:",   u"www.",     u"ftp."};
constexpr QStringView kOpening = u"([{<\"'«„“", kClosing = u".,;:!?)]}>\"'»“”";

QStringView WithoutPunctuation(QStringView word) {
    while (!word.isEmpty() && kOpening.contains(word.front())) word = word.sliced(1);
    const bool hasBracket = word.contains(u'(');
    while (!word.isEmpty() && kClosing.contains(word.back()) && !(hasBracket && word.back() == u')'))
        word.chop(1);
    return word;
}

// Returns the part of an address that people write, such as "fox.test/a" for "https://www.fox.test/a/".
QString ShortFormOf(const QUrl& address) {
    static const QRegularExpression kUnwritten("^//(www\\.)?|/$");
    if (address.scheme() == "mailto") return address.path().toLower();
    return address.toString(QUrl::RemoveScheme).remove(kUnwritten);
}

}

bool IsURL(const QString& text) {
    return std::ranges::any_of(kUrlStarts, [&](QStringView start) {
        return text.size() > start.size() && text.startsWith(start, Qt::CaseInsensitive);
    });
}

bool IsEmailAddress(const QString& text) {
    const qsizetype at = text.indexOf(u'@');
    return at > 0 && text.lastIndexOf(u'.') > at;
}

QString WithScheme(const QString& address) {
    // A colon before digits starts a port. Template macros yield their own scheme.
    static const QRegularExpression kComplete("^([A-Za-z][A-Za-z0-9+-]*:(?!\\d+(/|$))|tel:|[#%/])");
    if (address.isEmpty() || kComplete.match(address).hasMatch()) return address;
    if (IsEmailAddress(address) && !address.contains(u'/')) return "mailto:" + address;
    return (address.startsWith(u"ftp.", Qt::CaseInsensitive) ? "ftp://" : "https://") + address;
}

QString TargetOfShown(const QString& address) {
    const QString target = WithScheme(address);
    return target == "mailto:" + address ? kTypedLink + target : target;
}

QTextCharFormat LinkFormat(const QString& target, const QColor& color) {
    QTextCharFormat format;
    format.setAnchor(true);
    format.setAnchorHref(target);
    format.setFontUnderline(true);
    format.setForeground(color);
    return format;
}

QTextCharFormat WithoutLink(QTextCharFormat format) {
    if (!format.anchorHref().isEmpty()) {
        format.setFontUnderline(false);
        format.clearForeground();
    }
    for (const int property : {QTextFormat::IsAnchor, QTextFormat::AnchorHref, QTextFormat::AnchorName})
        format.clearProperty(property);
    return format;
}

// Reading the whole paragraph would be too slow for a paragraph with thousands of addresses.
QTextCursor SelectLink(const QTextDocument& document, int position) {
    const QTextBlock block = document.findBlock(position);
    QTextCursor link(block), place(block);
    const auto targetAt = [&](int character) {
        place.setPosition(character + 1);
        return place.charFormat().anchorHref();
    };
    const int first = block.position(), last = first + block.length() - 1;
    const QString target = block.isValid() && position < last ? targetAt(position) : QString();
    if (target.isEmpty()) return link;
    int start = position, end = position + 1;
    while (start > first && targetAt(start - 1) == target) --start;
    while (end < last && targetAt(end) == target) ++end;
    link.setPosition(start);
    link.setPosition(end, QTextCursor::KeepAnchor);
    return link;
}

QString LinkTargetOf(const QTextDocument& document, int position) {
    const QTextBlock block = document.findBlock(position);
    if (!block.isValid() || position + 1 >= block.position() + block.length()) return {};
    QTextCursor after(block);
    after.setPosition(position + 1);
    const QString target = after.charFormat().anchorHref();
    if (!target.startsWith(kTypedLink)) return target;
    // The text may have got words or a full stop beside the address, or be only the name before the "@".
    const QString former = target.mid(1);
    const QStringList words = SelectLink(document, position).selectedText().simplified().split(u' ');
    for (const QString& each : words) {
        const QString word = WithoutPunctuation(each).toString();
        const QString address = word.section(u':', -1); // without "Mail:"
        if (!IsURL(word) && IsEmailAddress(address)) return WithScheme(address);
        const bool isSite = words.size() == 1 && word.contains(u'.') && !former.startsWith("mailto:");
        if (IsURL(word) || isSite) return WithScheme(word);
    }
    return former;
}

QString AddressToAdd(const QString& words, const QString& target) {
    constexpr QStringView kSchemes[] = {u"http", u"https", u"ftp", u"mailto"};
    const QUrl address(target);
    if (words.trimmed().isEmpty() || std::ranges::count(kSchemes, address.scheme()) == 0) return {};
    const QString known = ShortFormOf(address);
    for (const QString& word : words.simplified().split(u' '))
        if (ShortFormOf(QUrl(WithScheme(WithoutPunctuation(word).toString()))) == known) return {};
    // At a space, the line could be wrapped. Other addresses stay as they are, because a "%" that stands for
    // itself would make QUrl encode every other one again.
    const bool isEncoded = std::ranges::all_of(
        target, [](QChar c) { return c > u' ' && c < u'\x7F' && c != u'<' && c != u'>'; });
    return isEncoded ? target : address.toString(QUrl::FullyEncoded);
}

void DetectURLAtCaret(const QTextCursor& caret, const QColor& color) {
    if (caret.hasSelection() || !caret.charFormat().anchorHref().isEmpty()) return;
    const QString line = caret.block().text();
    const int end = caret.positionInBlock();
    int start = end;
    while (start > 0 && !line[start - 1].isSpace() && line[start - 1] != QChar::ObjectReplacementCharacter)
        --start;
    const QStringView address = WithoutPunctuation(QStringView(line).sliced(start, end - start));
    const QString word = address.toString();
    if (!IsURL(word) && !IsEmailAddress(word)) return;
    QTextCursor link(caret.block());
    link.setPosition(caret.block().position() + static_cast<int>(address.data() - line.constData()));
    link.setPosition(link.position() + static_cast<int>(address.size()), QTextCursor::KeepAnchor);
    if (!link.charFormat().anchorHref().isEmpty()) return;
    // A received link keeps its target when letters follow it directly. A web address may become longer.
    QTextCursor first = link;
    first.setPosition(link.selectionStart() + 1);
    const QString target = WithScheme(word), former = first.charFormat().anchorHref();
    const bool isExtended = !former.startsWith("mailto:") && target.startsWith(former);
    if (former.startsWith(kTypedLink) || isExtended)
        link.mergeCharFormat(LinkFormat(kTypedLink + target, color));
}

QStringList AnchorNames(const QTextDocument& document) {
    QStringList names;
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next())
        for (auto item = block.begin(); !item.atEnd(); ++item)
            names += item.fragment().charFormat().anchorNames();
    names.removeDuplicates();
    return names;
}

}
