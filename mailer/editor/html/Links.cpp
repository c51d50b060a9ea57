#include "editor/html/Links.h"

#include <QRegularExpression>
#include <QTextBlock>
#include <QTextDocument>
#include <algorithm>

namespace mailer::editor {

namespace {

constexpr QStringView kUrlStarts[] = {u"http://", u"ftp://",   u"file://", u"gopher://",
                                      u"mailto:", u"https://", u"news:",   u"telnet:",
                                      u"wais:",   u"www.",     u"ftp."};
constexpr QStringView kOpening = u"([{<\"'«„“", kClosing = u".,;:!?)]}>\"'»“”";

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
    // The text may have got words beside the address, or be only the name that was before the "@".
    const QString text = SelectLink(document, position).selectedText().trimmed(), former = target.mid(1);
    const bool isWord =
        !kClosing.contains(text.right(1)) && std::ranges::none_of(text, [](QChar c) { return c.isSpace(); });
    return isWord && (IsEmailAddress(text) || !IsEmailAddress(former)) ? WithScheme(text) : former;
}

void DetectURLAtCaret(const QTextCursor& caret, const QColor& color) {
    if (caret.hasSelection() || !caret.charFormat().anchorHref().isEmpty()) return;
    const QString line = caret.block().text();
    int end = caret.positionInBlock(), start = end;
    while (start > 0 && !line[start - 1].isSpace() && line[start - 1] != QChar::ObjectReplacementCharacter)
        --start;
    while (start < end && kOpening.contains(line[start])) ++start;
    const bool hasBracket = QStringView(line).sliced(start, end - start).contains(u'(');
    while (start < end && kClosing.contains(line[end - 1]) && !(hasBracket && line[end - 1] == u')')) --end;
    const QString word = line.mid(start, end - start);
    if (!IsURL(word) && !IsEmailAddress(word)) return;
    QTextCursor link(caret.block());
    link.setPosition(caret.block().position() + start);
    link.setPosition(caret.block().position() + end, QTextCursor::KeepAnchor);
    if (link.charFormat().anchorHref().isEmpty())
        link.mergeCharFormat(LinkFormat(kTypedLink + WithScheme(word), color));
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
