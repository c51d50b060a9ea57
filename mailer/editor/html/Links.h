#pragma once

#include <QColor>
#include <QStringList>
#include <QTextCursor>
#include <QTextFormat>

class QTextDocument;

// The links of a rich text.
namespace mailer::editor {

// Begins the target of a link that leads to the address in its text. The rest of the target is used once the
// text is no address any more.
inline constexpr QChar kTypedLink = u'_';

bool IsURL(const QString& text);
bool IsEmailAddress(const QString& text);
// Puts "mailto:", "https://" or "ftp://" before an address that has no scheme.
QString WithScheme(const QString& address);

// Returns the target of a link whose text is its address. An e-mail address can still be corrected. A web
// address may be shortened, and still leads to the same page.
QString TargetOfShown(const QString& address);

// Returns what is to be merged into a format to make its text a link.
QTextCharFormat LinkFormat(const QString& target, const QColor& color);
QTextCharFormat WithoutLink(QTextCharFormat format);

// Returns the link that contains the character at a position as a selection; without one if there is none.
QTextCursor SelectLink(const QTextDocument& document, int position);
// Returns where that link leads, or an empty text.
QString LinkTargetOf(const QTextDocument& document, int position);

// Returns the address that a reader of plain text needs after the words of a link. It is empty if they
// contain the address, if there are no words, or if the target is of no use outside of the HTML.
QString AddressToAdd(const QString& words, const QString& target);

// Makes the word before the caret a link if it is an address. Punctuation around it is left out.
void DetectURLAtCaret(const QTextCursor& caret, const QColor& color);

// Returns the names that links within the document can lead to.
QStringList AnchorNames(const QTextDocument& document);

}
