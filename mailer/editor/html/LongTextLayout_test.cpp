#include "editor/html/LongTextLayout.h"

#include <gtest/gtest.h>

#include <QPainter>
#include <QTextBlock>
#include <QTextList>
#include <functional>
#include <random>

#include "editor/html/RichDocument.h"

namespace mailer::editor {
namespace {

using Random = std::mt19937;

int Pick(Random& random, int count) { return static_cast<int>(random() % count); }

QString RandomText(Random& random) {
    static const QString kPieces[] = {"word ",
                                      "a much longer line of text than the page is wide ",
                                      "שלום עולם. ",
                                      "\t",
                                      "x\u2028y",
                                      QString(90, 'w'),
                                      "",
                                      "\n",
                                      "日本語 ",
                                      "\n> quoted\n\n"};
    QString text;
    for (int i = Pick(random, 4); i >= 0; --i) text += kPieces[Pick(random, std::size(kPieces))];
    return text;
}

QTextCharFormat RandomFormat(Random& random) {
    QTextCharFormat format;
    if (Pick(random, 2)) return format;
    format.setFontPointSize(6 + Pick(random, 20));
    format.setForeground(QColor::fromHsv(Pick(random, 360), 255, 200));
    if (Pick(random, 4) == 0) format.setBackground(Qt::yellow);
    if (Pick(random, 4) == 0) format.setVerticalAlignment(QTextCharFormat::AlignSuperScript);
    return format;
}

QTextBlockFormat RandomParagraph(Random& random) {
    constexpr Qt::AlignmentFlag kAlignments[] = {Qt::AlignLeft, Qt::AlignRight, Qt::AlignHCenter,
                                                 Qt::AlignJustify};
    QTextBlockFormat format;
    SetQuoteLevel(format, std::max(Pick(random, 6) - 2, 0));
    if (Pick(random, 3) == 0) format.setAlignment(kAlignments[Pick(random, 4)]);
    if (Pick(random, 3) == 0) format.setTopMargin(Pick(random, 40));
    if (Pick(random, 6) == 0) format.setIndent(1);
    if (Pick(random, 6) == 0) format.setBackground(QColor(0xE0, 0xFF, 0xE0));
    if (Pick(random, 10) == 0)
        format.setProperty(QTextFormat::BlockTrailingHorizontalRulerWidth,
                           QTextLength(QTextLength::PercentageLength, 100));
    return format;
}

// Changes a document at the cursor. Equal random numbers make equal changes.
void Change(QTextCursor& cursor, Random random) {
    constexpr QTextListFormat::Style kStyles[] = {
        QTextListFormat::ListDisc,    QTextListFormat::ListCircle,     QTextListFormat::ListSquare,
        QTextListFormat::ListDecimal, QTextListFormat::ListUpperRoman, QTextListFormat::ListLowerAlpha};
    const int length = cursor.document()->characterCount();
    cursor.setPosition(Pick(random, length));
    if (Pick(random, 3) == 0)
        cursor.setPosition(std::min(cursor.position() + Pick(random, 200), length - 1),
                           QTextCursor::KeepAnchor);
    switch (Pick(random, 12)) {
        case 0:
            return cursor.setBlockFormat(RandomParagraph(random));
        case 1:
            return cursor.insertBlock(RandomParagraph(random));
        case 2:
            return cursor.setCharFormat(RandomFormat(random));
        case 3: {
            QTextListFormat list;
            list.setStyle(kStyles[Pick(random, std::size(kStyles))]);
            list.setIndent(1 + Pick(random, 2));
            cursor.createList(list);
            return;
        }
        case 4: {
            QTextImageFormat picture;
            picture.setName("picture");
            picture.setWidth(Pick(random, 5) ? 30 : 700);
            picture.setHeight(10 + Pick(random, 40));
            return cursor.insertImage(picture);
        }
        case 5:
            return cursor.deleteChar();
        case 6:
            return cursor.document()->undo();
        case 7:
            return cursor.document()->redo();
        default:
            return cursor.insertText(RandomText(random), RandomFormat(random));
    }
}

struct Range {
    int anchor = 0, position = 0;
};

// Paints a part of the page over what is on the screen.
void Paint(QImage& screen, QTextDocument& document, const QRect& part, Range selected = {}, int caret = -1) {
    QPainter painter(&screen);
    painter.setClipRect(part);
    painter.fillRect(part, Qt::white);
    QAbstractTextDocumentLayout::Selection selection{QTextCursor(&document), {}};
    selection.cursor.setPosition(selected.anchor);
    selection.cursor.setPosition(selected.position, QTextCursor::KeepAnchor);
    selection.format.setBackground(Qt::blue);
    selection.format.setForeground(Qt::white);
    QAbstractTextDocumentLayout::PaintContext context;
    context.clip = part;
    context.cursorPosition = caret;
    context.selections = {selection};
    document.documentLayout()->draw(&painter, context);
}

TEST(LongTextLayout, LooksLikeQtsOwnAfterAnyChange) {
    constexpr QRect kScreen(0, 0, 420, 500);
    for (int seed = 0; seed < 25; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        QTextDocument expected, actual;
        actual.setDocumentLayout(new LongTextLayout(&actual));
        const QAbstractTextDocumentLayout &own = *actual.documentLayout(), &qts = *expected.documentLayout();
        QRectF outdated;
        QObject::connect(&own, &QAbstractTextDocumentLayout::update,
                         [&](const QRectF& area) { outdated |= area; });
        QPixmap picture(30, 20);
        picture.fill(Qt::red);
        QImage screen(kScreen.size(), QImage::Format_RGB32);
        screen.fill(Qt::white);
        QImage expectedScreen = screen, image = screen, expectedImage = screen;
        for (QTextDocument* document : {&expected, &actual}) {
            document->addResource(QTextDocument::ImageResource, QUrl("picture"), picture);
            document->setUndoRedoEnabled(false); // The margin could be undone.
            document->setDocumentMargin(8);
            document->setUndoRedoEnabled(true);
            document->setPageSize({400, -1});
        }
        for (int step = 0; step < 60; ++step) {
            const Random numbers(random());
            for (QTextDocument* document : {&expected, &actual}) {
                QTextCursor cursor(document);
                Change(cursor, numbers);
                if (step % 20 == 19) document->setPageSize({300.0 + 10 * step, -1});
                cursor.beginEditBlock();
                cursor.block().layout()->setPreeditArea(0, step % 7 == 0 ? "preedit" : "");
                cursor.endEditBlock();
            }
            ASSERT_EQ(actual.toRawText(), expected.toRawText());
            // Qt's own layout misses some paragraphs after undoing.
            expected.markContentsDirty(0, expected.characterCount());
            // Letters may reach into the next paragraph by a few pixels.
            outdated.adjust(0, -4, 0, 4);
            Paint(screen, actual, std::exchange(outdated, {}).toAlignedRect() & kScreen);
            Paint(expectedScreen, expected, kScreen);
            ASSERT_EQ(screen, expectedScreen);

            // Most times only a part is looked at, so that the rest is laid out later.
            if (step % 5 == 4) {
                for (QTextBlock block = actual.begin(), other = expected.begin(); block.isValid();
                     block = block.next(), other = other.next())
                    ASSERT_EQ(own.blockBoundingRect(block), qts.blockBoundingRect(other));
                ASSERT_EQ(own.documentSize(), qts.documentSize());
            }
            const int bottom = static_cast<int>(qts.documentSize().height()) + 20,
                      length = actual.characterCount();
            for (int i = 0; i < 20; ++i) {
                const QPointF point(Pick(random, 420), Pick(random, bottom) - 10);
                for (const Qt::HitTestAccuracy accuracy : {Qt::ExactHit, Qt::FuzzyHit})
                    ASSERT_EQ(own.hitTest(point, accuracy), qts.hitTest(point, accuracy));
            }
            const Range selected{Pick(random, length), Pick(random, length)};
            const int caret = Pick(random, length + 10) - 10;
            const QRect part(0, Pick(random, 500), 420, 1 + Pick(random, 300));
            Paint(image, actual, part, selected, caret);
            Paint(expectedImage, expected, part, selected, caret);
            ASSERT_EQ(image, expectedImage);
        }
    }
}

}
}
