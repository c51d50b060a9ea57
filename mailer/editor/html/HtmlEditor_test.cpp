#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QBuffer>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QGuiApplication>
#include <QMimeData>
#include <QRegularExpression>
#include <QScrollBar>
#include <QTest>
#include <QTextTable>
#include <fstream>
#include <random>

#include "core/Ascii.h"
#include "editor/html/Clipboard.h"
#include "editor/html/Converter.h"
#include "editor/html/HtmlDriver.h"
#include "editor/html/LongTextLayout.h"
#include "editor/html/RichCommands.h"
#include "editor/html/Tables.h"
#include "editor/html/TemplateInsertion.h"
#include "message/content/MsgContent.h"
#include "support/Modal.h"
#include "support/TestData.h"

namespace mailer::editor {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

Picture MakePicture(QColor color = Qt::red) {
    QImage image(8, 4, QImage::Format_RGB32);
    image.fill(color);
    return *PictureOfImage(image);
}

std::string Repeated(std::string_view text, int count) {
    std::string result;
    while (count-- > 0) result += text;
    return result;
}

struct HtmlEditor : testing::Test {
    HtmlEditor() {
        const Ref<TAttach> part =
            MakeRef<TAttach>(BodyOfBytes(MakePicture().bytes.toStdString()), Origin::Received);
        part->contentId = "p";
        message->Add(part);
    }
    void Load(std::string_view html) {
        editor.Load([&](QTextCursor& cursor) { InsertHtml(cursor, html, {.pictures = {message.get()}}); });
    }
    std::string Page() const {
        return editor.Document().ToHtml(
            {.omitsDefaultFont = true, .addressOf = [](const Picture&, QSize) { return "cid:p"; }});
    }
    // Returns the content of the body without line breaks, the style of quotations and the font of tables.
    std::string Body() const {
        const std::string html = ReplaceAll(Page(), "\r\n", "");
        const std::size_t start = html.find('>', html.find("<body")) + 1;
        static const QRegularExpression kQuote("<blockquote[^>]*>");
        static const QRegularExpression kTableFont(" style=\"font-size: \\d+pt;\"(?=>)");
        return QString::fromStdString(html.substr(start, html.rfind("</body>") - start))
            .replace(kQuote, "<blockquote>")
            .remove(kTableFont)
            .toStdString();
    }
    std::string Text() const { return editor.Document().GetText().replace("\r\n", "|").toStdString(); }
    void Select(const char* text) { editor.setTextCursor(editor.Document().find(QString::fromUtf8(text))); }
    void PlaceBefore(const char* text) {
        editor.SetCaret(editor.Document().find(QString::fromUtf8(text)).selectionStart());
    }
    void Type(const char* keys) { QTest::keyClicks(&editor, keys); }
    void Run(EditCommand command) { RunRichCommand(editor, command, nullptr); }
    // Selects from the start of one text to the start of another.
    void SelectCells(const char* from, const char* to) {
        editor.Edit([&](QTextCursor& cursor) {
            cursor = editor.Document().find(from);
            cursor.setPosition(editor.Document().find(to).selectionStart(), QTextCursor::KeepAnchor);
        });
    }
    // Paints as typing and scrolling do. A grab would first lay out the whole text.
    void PaintStrips() {
        constexpr int kHeight = 12;
        QWidget& view = *editor.viewport();
        for (int y = 0; y < view.height(); y += kHeight) view.repaint(0, y, view.width(), kHeight);
    }
    void Paste(const char* html, const char* furtherFormat = nullptr) {
        auto* data = new QMimeData;
        data->setHtml(QString::fromUtf8(html));
        if (furtherFormat) data->setData(furtherFormat, "x");
        QGuiApplication::clipboard()->setMimeData(data);
        editor.paste();
    }

    std::vector<std::string> PictureSources() const {
        std::vector<std::string> sources;
        for (const Picture* picture : editor.Document().UsedPictures())
            sources.push_back(picture->source + (picture->IsMissing() ? "?" : ""));
        return sources;
    }

    Ref<TMsgContent> message = MakeRef<TMsgContent>();
    RichEdit editor{true};
};

TEST_F(HtmlEditor, ACopiedPhotoBecomesAJpegAgain) {
    QImage photo(1600, 1200, QImage::Format_RGB32);
    std::minstd_rand random;
    for (int y = 0; y < photo.height(); ++y)
        for (int x = 0; x < photo.width(); ++x) {
            const int noise = static_cast<int>(random() % 16);
            photo.setPixel(x, y, qRgb(x / 8 + noise, y / 8 + noise, 100 + noise * 2));
        }
    QBuffer png;
    ASSERT_TRUE(photo.save(&png, "PNG"));
    const std::optional<Picture> copy = PictureOfBytes(png.data()), own = PictureOfImage(photo);
    ASSERT_TRUE(copy && own);
    const Picture compressed = CompressPhoto(*copy);
    EXPECT_EQ(compressed.contentType, "image/jpeg");
    EXPECT_EQ(compressed.size, photo.size());
    EXPECT_LT(CompressPhoto(*own).bytes.size(), own->bytes.size() / 2); // copied in this program
}

TEST_F(HtmlEditor, QuotesAPhotoWithoutASizeAsWideAsAPage) {
    QImage photo(3200, 40, QImage::Format_RGB32);
    photo.fill(Qt::green);
    message->Parts().front()->body = BodyOfBytes(PictureOfImage(photo)->bytes.toStdString());
    Load("<img src=cid:p><img src=cid:p width=1600>");
    EXPECT_EQ(Body(), "<img src=\"cid:p\" width=800 height=10><img src=\"cid:p\" width=1600 height=20>");
}

TEST_F(HtmlEditor, IsNotChangedByAnEmptyInputMethodEvent) {
    Load("a");
    const std::uint64_t revision = editor.Revision();
    QInputMethodEvent focusMoved, typed;
    QCoreApplication::sendEvent(&editor, &focusMoved);
    EXPECT_EQ(editor.Revision(), revision);
    typed.setCommitString("b");
    QCoreApplication::sendEvent(&editor, &typed);
    EXPECT_GT(editor.Revision(), revision);
}

TEST_F(HtmlEditor, ALongTextKeepsItsHeightAndPlaceWhileItChanges) {
    constexpr int kLines = 3000;
    editor.Load([](QTextCursor& cursor) { cursor.insertText(QString("a\n").repeated(kLines)); });
    editor.show();
    const std::function<void()> changes[] = {
        [&] { Type("b"); },
        [&] { editor.Spelling().ReplaceWord(editctl::TextSpan::OnLine(1, 0, 1), u"b"); },
        [&] { QTextCursor(editor.document()).deleteChar(); },
    };
    qreal height = 0;
    for (const auto& change : changes) {
        editor.resize(editor.width() + 100, 300);
        change(); // before Qt has laid out the rest
        height = editor.document()->size().height();
        EXPECT_GT(height, kLines * editor.fontMetrics().ascent());
    }

    editor.SetCaret(editor.document()->findBlockByNumber(kLines / 2).position());
    editor.resize(editor.width(), 200);
    EXPECT_TRUE(editor.viewport()->rect().contains(editor.cursorRect()));
    const int scrolled = editor.verticalScrollBar()->value();
    EXPECT_GT(scrolled, 0);
    const auto direction = [&] { return editor.textCursor().block().layout()->textOption().textDirection(); };
    EXPECT_EQ(direction(), Qt::LeftToRight);
    editor.InsertText(QString::fromUtf8("ש"));
    EXPECT_EQ(direction(), Qt::RightToLeft);
    EXPECT_EQ(editor.verticalScrollBar()->value(), scrolled);
    EXPECT_EQ(editor.document()->size().height(), height);
}

// Where a line may only end between words, Qt measures the whole rest of a word for each line.
TEST_F(HtmlEditor, OnlyAVeryLongWordStartsInALineThatIsTooShortForIt) {
    editor.show();
    const auto firstLine = [&] { return editor.document()->begin().layout()->lineAt(0).textLength(); };
    Load("a " + Repeated("x", 20'000));
    EXPECT_GT(firstLine(), 2);
    Load("a " + Repeated("x", 1000));
    EXPECT_EQ(firstLine(), 2);
    editor.SetCaret(2);
    editor.InsertText(QString(20'000, u'x'));
    EXPECT_GT(firstLine(), 2);
}

TEST_F(HtmlEditor, AVeryLongTextKeepsItsPlaceWhenTheLayoutIsExchanged) {
    constexpr int kLines = 20'000;
    editor.Load([](QTextCursor& cursor) { cursor.insertText(QString("a b c\n").repeated(kLines)); });
    editor.resize(400, 300);
    editor.show();
    const auto hasOwnLayout = [&] { return LongTextLayout::IsUsedBy(editor.Document()); };
    EXPECT_TRUE(hasOwnLayout());
    editor.SetCaret(editor.document()->findBlockByNumber(kLines / 2).position());
    editor.verticalScrollBar()->setValue(editor.verticalScrollBar()->value() + 150);
    const int top = editor.cursorRect().top();
    EXPECT_TRUE(editor.rect().contains(editor.cursorRect()));

    editor.Edit([](QTextCursor& cursor) { InsertTable(cursor, 1, 1); });
    EXPECT_FALSE(hasOwnLayout());
    EXPECT_NEAR(editor.cursorRect().top(), top, 20);
    const QSizeF size = editor.document()->size();
    for (int i = 0; i < 2; ++i) {
        editor.UndoOrRedo(false);
        EXPECT_TRUE(hasOwnLayout());
        EXPECT_EQ(editor.cursorRect().top(), top);
        editor.UndoOrRedo(true);
        EXPECT_FALSE(hasOwnLayout());
        EXPECT_EQ(editor.document()->size(), size);
    }
    editor.UndoOrRedo(false);
    editor.selectAll();
    Type("x");
    EXPECT_FALSE(hasOwnLayout());
    EXPECT_EQ(Body(), "x");
}

TEST_F(HtmlEditor, WritesWhatItReadsAndThenNeverChangesIt) {
    const std::pair<const char*, const char*> cases[] = {
        {"a&nbsp;b<br><br>c 😀<br>", "a b<br><br>c 😀"},
        {"<div>a</div><div><br></div><div>b&#xFDD0;&#xFDD1;</div>", "a<br><br>b"},
        {"<p>a</p><p>b</p>", "a<br><div style=\"margin-top: 20px;\">b</div>"},
        {"<span style='font-weight:600'>a</span><b>b</b><b>c</b><sup>2</sup><s>d</s>",
         "a<b>bc</b><sup>2</sup><s>d</s>"},
        {"<span style='font-size:32px;font-family:Foo, serif'>a</span>",
         "<span style=\" font-family:'Foo'; font-size: 24pt;\">a</span>"},
        {"<span style='font-family:sans-serif'>a</span><a href='https://x.test'><sup>1</sup></a>",
         "<span style=\" font-family:sans-serif;\">a</span><a href=\"https://x.test\"><sup>1</sup></a>"},
        {"<div style='background:#000080;color:white'>a</div>",
         "<span style=\" color: #ffffff; background-color: #000080;\">a</span>"},
        {"<pre style='font-family:default'>a  b\nc</pre>-- <br>--&nbsp;",
         "a &nbsp;b<br>c<br>--&nbsp;<br>--&nbsp;"},
        {"a<span style='white-space:pre'>\t\t</span>&nbsp;b",
         "a<span style=\"white-space: pre;\">\t\t</span>&nbsp;b"},
        {"<body bgcolor=#eeeeff>a", "a"},
        {"<body background=cid:none text=white>a", "a"},
        {"<table align=center><tr><td>a</table>", "<table align=center><tr><td>a</td></tr></table>"},
        {"a<br>שלום.<br>b", "a<br><div dir=rtl>שלום.</div>b"},
        {"<center>a</center><div dir=rtl>שלום.</div>",
         "<div align=center>a<br><div dir=rtl align=right>שלום.</div></div>"},
        {"<div dir=rtl align=left>שלום.</div>", "<div dir=rtl align=left>שלום.</div>"},
        {"<ul dir=rtl><li>שלום.<li dir=ltr>a</ul>b", "<ul dir=rtl><li>שלום.</li><li dir=ltr>a</li></ul>b"},
        {"<center>a</center>b<hr>c", "<div align=center>a<br></div><div align=left>b<br><hr>c</div>"},
        {"<ol start=3><li>a<br>b<ul><li>c</ul><li></ol>d",
         "<ol start=3><li>a<br>b</li><ul><li>c</li></ul><li></li></ol>d"},
        {"a<blockquote>b<blockquote>c</blockquote><br>d</blockquote>e",
         "a<br><blockquote>b<br><blockquote>c<br></blockquote><br>d<br></blockquote>e"},
        {"<a name=top></a>a <a href='#top'>b</a> <a href='javascript:x' "
         "style='color:black;text-decoration:none'>c</a>",
         "<a name=\"top\"></a>a <a href=\"#top\">b</a> c"},
        {"<img src=cid:p align=right width=16>a<img src=cid:none>",
         "<img src=\"cid:p\" width=16 height=8 align=right>a"},
        {"<table><tr><td style='border:1px solid red;border-left:none;border-top:none'>a</table>",
         "<table><tr><td style=\"border-right: 1px solid #ff0000; border-bottom: 1px solid "
         "#ff0000;\">a</td></tr></table>"},
        {"<table><tr><td>a</table><table><tr><td></table>",
         "<table><tr><td>a</td></tr></table><table><tr><td><br></td></tr></table>"},
        {"a<br><br><blockquote><table border cellpadding=3><tr><td "
         "rowspan=2>b<td>c<tr><td>d</table></blockquote><br>e",
         "a<br><br><blockquote><table border bordercolor=#808080 cellpadding=3><tr><td "
         "rowspan=2>b</td><td>c</td></tr><tr><td>d</td></tr></table></blockquote><br>e"},
    };
    for (const auto& [source, written] : cases) {
        Load(source);
        EXPECT_EQ(Body(), written) << source;
        Load(Page());
        EXPECT_EQ(Body(), written) << "again: " << source;
    }
}

// An answer is signed or encrypted with all that it quotes.
TEST_F(HtmlEditor, QuotesNothingThatCannotBeSeen) {
    const std::string small = "<span style=\" font-size: 6pt;\">a</span>";
    const std::pair<const char*, std::string> cases[] = {
        {"<font color=white>a</font>", "a"},
        {"<body bgcolor=white text=#f0f0f0>a", "a"},
        {"<body bgcolor=#202020 text=#222222>a",
         "<span style=\" color: #ffffff; background-color: #202020;\">a</span>"},
        {"<div style='background:url(cid:p)'><font color=#ffffff>a</font></div>", "a"},
        {"<span style='color:transparent'>a</span><span style='color:rgba(255,255,255,.1)'>b</span>", "ab"},
        {"<span style='font-size:1px'>a</span>", small},
        {"<div style='height:0;overflow:hidden;visibility:hidden;opacity:0'>a</div>", ""},
        {"<div style='height:0;overflow:hidden;opacity:0'>a</div>", "a"},
        {"<div style='display:none'>a</div>b", "b"},
        {"<table bgcolor=#000080><tr><td><font color=#000090>a</font></table>",
         "<table bgcolor=#000080><tr><td><span style=\" color: #ffffff;\">a</span></td></tr></table>"},
        {"<a href='https://x.test/a\nb' name='a\nb'>a</a>",
         "<span style=\" color: #0000ff;\"><u>a</u></span>"},
        {"<img src=cid:p alt=a>", "<img src=\"cid:p\" width=8 height=4>"},
    };
    for (const auto& [source, written] : cases) {
        Load(source);
        EXPECT_EQ(Body(), written) << source;
    }
    const std::string faint = "<span style=\" font-size: 3pt; color: #eeeeee;\">a</span>";
    editor.Load([&](QTextCursor& cursor) { InsertHtml(cursor, faint, {.isOwn = true}); });
    EXPECT_EQ(Body(), faint);
}

TEST_F(HtmlEditor, QuotesNoTextBeyondTheRightEdge) {
    editor.resize(913, 585);
    editor.show();
    const std::string word = "SECRET", hidden = "<td align=right>" + word;
    for (const std::string& source :
         {"<table width=20000><tr><td>Lunch?" + hidden + "</table>",
          "<table><tr><td width=3000>Lunch?" + hidden + "</table>",
          "<table cellpadding=3000><tr><td>Lunch?" + hidden + "</table>",
          "<table border=3000><tr><td>Lunch?" + hidden + "</table>",
          "<table><tr><td>Lunch?<td>" + Repeated("\u2800", 3000) + hidden + "</table>",
          Repeated("<table cellpadding=80><tr><td>", 6) + word, "Lunch?" + Repeated("<ul><li>", 100) + word,
          Repeated("<table><tr><td>" + Repeated("<ul><li>", 8), 5) + word,
          Repeated("<table><tr><td>" + Repeated("<blockquote>", 20), 5) + word}) {
        Load(source);
        EXPECT_EQ(editor.horizontalScrollBar()->maximum(), 0) << source.substr(0, 60);
        EXPECT_THAT(Text(), HasSubstr(word)) << source.substr(0, 60);
    }
    // A wide sheet takes no levels from the lists around it.
    Load("<ul><li>a<ul><li>b</ul></ul><table width=1300><tr><td>1</table>");
    EXPECT_THAT(Body(), testing::AllOf(HasSubstr("<ul><li>b</li></ul></ul>"), Not(HasSubstr("1300"))));
    // Newsletters stay as they are.
    for (const std::string width : {"600", "800"}) {
        Load("<blockquote><table width=100% cellpadding=10><tr><td><table width=" + width +
             " cellpadding=20><tr><td width=200>a<td>https://x.test/" + Repeated("a", 400) +
             "</table></table></blockquote>");
        EXPECT_THAT(Body(), testing::AllOf(HasSubstr("width=" + width), HasSubstr("width=200"),
                                           HasSubstr("cellpadding=20")));
    }
}

TEST_F(HtmlEditor, QuotesNoTextFarBelowTheRest) {
    const auto quote = [&](const std::string& source) {
        editor.Load([&](QTextCursor& cursor) { InsertHtml(cursor, source, {.isQuote = true}); });
        return Text();
    };
    for (const std::string empty :
         {"<br>", "<p>&nbsp;</p>", "<div><br></div>", "<p>\u200B</p>", "<ul><li></ul>", "<pre> \n\n</pre>"}) {
        const std::string text = quote("Lunch?" + Repeated(empty, 200) + "SECRET<br>b");
        EXPECT_THAT(text, testing::AllOf(testing::StartsWith("> Lunch?|"), testing::EndsWith("> SECRET|> b")))
            << empty;
        EXPECT_LE(std::ranges::count(text, '|'), 8) << empty;
    }
    EXPECT_EQ(quote("a" + Repeated("<br>", 4) + "b<p>&nbsp;</p>c"), "> a|> |> |> |> b|>  |> c");
}

TEST_F(HtmlEditor, FlattensWhatIsNestedTooDeeply) {
    Load(Repeated("<table><tr><td>", 40) + "x");
    EXPECT_THAT(TablesAround(editor.Document(), editor.Document().find("x").position()), SizeIs(6));
    Load(Repeated("<blockquote><ul><li>", 5000) + "x");
    EXPECT_THAT(Text(), HasSubstr("x"));
}

TEST_F(HtmlEditor, AVeryLongListKeepsItsNumbers) {
    Load("<ol start=3>" + Repeated("<li>a", 1200));
    EXPECT_THAT(Text(), testing::EndsWith("|1202. a"));
    Load(Page());
    EXPECT_THAT(Text(), testing::EndsWith("|1202. a"));
}

TEST_F(HtmlEditor, TakesFilesOnlyFromTheUsersOwnTemplate) {
    const TestFolder folder;
    const std::string own = folder / "own.jpg", secret = folder / "secret.jpg";
    std::ofstream(own) << MakePicture(Qt::green).bytes.toStdString();
    std::ofstream(secret) << MakePicture(Qt::blue).bytes.toStdString();
    const std::string hostile = "<body background='" + secret + "'><img src='" + secret +
                                "'><img src='file://" + secret + "'><img src='" + own +
                                "'><img src='https://x.test/a.png'></blockquote>q";

    Paste(hostile.c_str());
    EXPECT_THAT(PictureSources(), ElementsAre("https://x.test/a.png"));

    const std::string text =
        "<html><img src='" + own + "'><img src='/gone.png'><img src='" + secret + "'><br>";
    editor.Load([&](QTextCursor& cursor) {
        InsertTemplate(
            cursor,
            {text, {}, {}, {{text.size(), hostile + "<img src=cid:p>", true}}, {own, "/gone.png"}, message},
            {}, {});
    });
    EXPECT_THAT(PictureSources(), testing::UnorderedElementsAre(own, "/gone.png?", ""));
    EXPECT_EQ(Text(), "|> q");
}

TEST_F(HtmlEditor, PastesTheTemporaryPicturesOfAnOfficeDocument) {
    const TestFolder folder;
    const std::string copied = folder / "tmp/lu1.tmp/copied.jpg", other = folder / "tmp/other.jpg",
                      secret = folder / "secret.jpg";
    std::filesystem::create_directories(folder / "tmp/lu1.tmp");
    for (const std::string& file : {copied, other, secret})
        std::ofstream(file) << MakePicture().bytes.toStdString();
    const QByteArray usual = qgetenv("TMPDIR");
    qputenv("TMPDIR", (folder / "tmp").c_str());
    std::filesystem::create_symlink(secret, folder / "tmp/lu1.tmp/link.jpg");
    const std::string office = folder / "tmp/lu1.tmp";
    const std::string others[] = {"file://" + secret, "file://" + other,
                                  "file://" + office + "/../../secret.jpg", "file://" + office + "/link.jpg",
                                  office + "/../../secret.jpg%00/../tmp/lu1.tmp/x"};
    std::string html = "<img src='file://" + copied + "'>";
    for (const std::string& link : others) html += "<img src='" + link + "' alt=x>";
    Paste(html.c_str(), "application/x-openoffice-link;windows_formatname=\"Link\"");
    usual.isNull() ? qunsetenv("TMPDIR") : qputenv("TMPDIR", usual);
    EXPECT_THAT(PictureSources(), ElementsAre(copied));
    EXPECT_EQ(Text(), "xxxxx");
}

// It may come from a decrypted message.
TEST_F(HtmlEditor, TakesNoWebPictureWithTextOfThisProgram) {
    QMimeData dragged;
    dragged.setHtml("a <img src='https://x.test/a.png' alt='A cake'>");
    editor.Edit([&](QTextCursor& cursor) { PasteData(cursor, dragged, true, editor.Look()); });
    EXPECT_THAT(PictureSources(), IsEmpty());
    EXPECT_EQ(Text(), "a A cake");

    // Text of a browser does not.
    QDragEnterEvent enter({5, 5}, Qt::CopyAction, &dragged, Qt::LeftButton, {});
    QCoreApplication::sendEvent(editor.viewport(), &enter);
    QDropEvent fromBrowser({5, 5}, Qt::CopyAction, &dragged, Qt::LeftButton, {});
    QCoreApplication::sendEvent(editor.viewport(), &fromBrowser);
    EXPECT_THAT(PictureSources(), ElementsAre("https://x.test/a.png"));
}

TEST_F(HtmlEditor, TakesAPictureThatABrowserOffersAsAFile) {
    QImage image(4, 4, QImage::Format_RGB32);
    image.fill(Qt::red);
    for (const char* format : {"application/octet-stream", "application/octet-stream;name=\"a.png\""}) {
        QMimeData dragged;
        dragged.setHtml("<img src='https://x.test/a.png'>");
        dragged.setData(format, PictureOfImage(image)->bytes);
        Load("");
        editor.Edit([&](QTextCursor& cursor) { PasteData(cursor, dragged, true, editor.Look(), true); });
        EXPECT_THAT(PictureSources(), ElementsAre("")) << format;
    }
}

TEST_F(HtmlEditor, PastesIntoTheMiddleOfALine) {
    const std::pair<const char*, const char*> cases[] = {
        {"<b>x</b>", "a<b>x</b>b"},
        {"x<br>y", "ax<br>yb"},
        {"<ul><li>x</ul>", "a<br><ul><li>x</li></ul>b"},
        {"<i>x</i> www.x.org", "a<i>x </i><a href=\"https://www.x.org\">www.x.org</a>b"},
    };
    for (const auto& [pasted, written] : cases) {
        Load("ab");
        PlaceBefore("b");
        Paste(pasted);
        EXPECT_EQ(Body(), written);
        editor.undo();
        EXPECT_EQ(Body(), "ab");
    }
}

TEST_F(HtmlEditor, KeepsTheColumnsOfAPastedSpreadsheetApart) {
    const std::pair<const char*, const char*> cases[] = {
        {"<table cellspacing=0 border=0><colgroup span=2 width=85></colgroup><tr><td>1<td>2</table>",
         "<table cellpadding=4 cellspacing=0>"},
        {"<style>td {padding: 1px}</style><table cellspacing=0 cellpadding=0><tr><td>1<td>2</table>",
         "<table cellpadding=4 cellspacing=0>"},
        // The pieces of a newsletter's picture must touch.
        {"<table cellspacing=0 cellpadding=0><tr><td>1<td>2</table>", "<table cellpadding=0 cellspacing=0>"},
    };
    for (const auto& [html, table] : cases) {
        Load("");
        Paste(html);
        EXPECT_THAT(Body(), HasSubstr(table)) << html;
    }
}

TEST_F(HtmlEditor, UndoingWhatWasTypedLeavesWhatWasPasted) {
    for (const bool isPlain : {false, true}) {
        Load("ad<br>e");
        PlaceBefore("d");
        isPlain ? editor.InsertText("b") : Paste("b");
        Type("c");
        editor.undo();
        EXPECT_EQ(Body(), "abd<br>e");
        editor.undo();
        EXPECT_EQ(Body(), "ad<br>e");
        editor.redo();
        Type("c");
        EXPECT_EQ(Body(), "abcd<br>e");
    }
}

TEST_F(HtmlEditor, PastingNothingChangesNoSelectedParagraph) {
    Load("<ul><li>a</ul><center>b</center>c");
    const std::string before = Body();
    editor.selectAll();
    auto* data = new QMimeData;
    data->setData("application/x-unknown", "x");
    QGuiApplication::clipboard()->setMimeData(data);
    editor.paste();
    EXPECT_EQ(Body(), before);
}

TEST_F(HtmlEditor, ACorrectedAddressIsAlsoTheTarget) {
    for (const bool isSaved : {false, true}) {
        Load("");
        editor.Edit([](QTextCursor& cursor) { InsertMarkedText(cursor, "an@x.org", {}); });
        const std::string page = Page();
        if (isSaved) editor.Load([&](QTextCursor& cursor) { InsertHtml(cursor, page, {.isOwn = true}); });
        PlaceBefore("n@x.org");
        Type("n");
        EXPECT_THAT(Body(), HasSubstr("<a href=\"mailto:ann@x.org\"")) << isSaved;
        editor.moveCursor(QTextCursor::End);
        Type(".");
        EXPECT_THAT(Body(), HasSubstr("<a href=\"mailto:ann@x.org\"")) << "with a full stop";
        QTest::keyClick(&editor, Qt::Key_Backspace);
        Select("ann@x.org");
        Type("Ann");
        EXPECT_EQ(Body(), "Ann");
    }
}

TEST_F(HtmlEditor, AnAddressCanBeCompletedAtItsEnds) {
    const std::string ann = "<a href=\"mailto:ann@x.org\">ann@x.org</a>";
    for (const char* before : {"", "to ("}) {
        for (const char* pasted : {"nn@x.org", "ann@x.or"}) {
            const bool lacksFirst = *pasted == 'n';
            Load(before);
            editor.moveCursor(QTextCursor::End);
            const int start = editor.textCursor().position();
            editor.InsertText(" now");
            editor.SetCaret(start);
            auto* data = new QMimeData;
            data->setText(pasted);
            QGuiApplication::clipboard()->setMimeData(data);
            editor.paste();
            if (lacksFirst) editor.SetCaret(start);
            Type(lacksFirst ? "a" : "g");
            EXPECT_EQ(Body(), before + ann + " now");
            editor.SetCaret(start);
            Type("or ");
            EXPECT_EQ(Body(), before + ("or " + ann) + " now") << "Another word does not belong to it";
            for (const std::string between : {", ", " or "}) {
                PlaceBefore("ann@");
                Type(("bob@x.org" + between).c_str());
                EXPECT_THAT(Body(), HasSubstr("mailto:bob@x.org\">bob@x.org</a>" + between + ann));
            }
        }
    }
}

TEST_F(HtmlEditor, AnAddressStaysTheTargetWhenItsTextIsNoAddressAnyMore) {
    const auto open = [&](std::string_view page) {
        editor.Load([&](QTextCursor& cursor) { InsertHtml(cursor, page, {.isOwn = true}); });
    };
    const auto link = [](const char* text) {
        return HasSubstr("<a href=\"mailto:ann@x.org\">" + std::string(text));
    };
    const std::string ann = "<a href='mailto:ann@x.org'>ann@x.org</a>";
    open(ann);
    Type("Mail:");
    EXPECT_THAT(Body(), link("Mail:ann@x.org"));
    open(ann);
    Select("@x.org");
    QTest::keyClick(&editor, Qt::Key_Delete);
    EXPECT_THAT(Body(), link("ann"));
    Load("<a href='mailto:ann@x.org'>bob@x.org</a>y");
    editor.moveCursor(QTextCursor::End);
    Type(" ");
    EXPECT_THAT(Body(), link("bob@x.org</a>y")) << "received";
    editor.SetCaret(0);
    Type("bob@y.org, ");
    EXPECT_THAT(Body(),
                testing::StartsWith("<a href=\"mailto:bob@y.org\">bob@y.org</a>, <a href=\"mailto:ann@x"));
    open("<ul><li>" + ann + "<br><a href='mailto:bob@x.org'>bob@x.org</a></ul>");
    EXPECT_THAT(Body(), link("ann@x.org"));
    EXPECT_THAT(Body(), HasSubstr("<a href=\"mailto:bob@x.org\">bob@x.org</a>"));
}

TEST_F(HtmlEditor, WhatIsTypedAfterAPastedLinkDoesNotBelongToIt) {
    for (const char* pasted : {"<i>x</i> www.x.org", "<i>x</i> <a href='https://www.x.org'>www.x.org</a>"}) {
        Load("");
        Paste(pasted);
        Type(". y");
        EXPECT_THAT(Body(),
                    testing::MatchesRegex(R"(<i>x </i><a href="https://www.x.org"[^>]*>www.x.org</a>\. y)"));
    }
}

TEST_F(HtmlEditor, CopiesWithItsPicturesAndWithoutFormattingIntoPlainText) {
    Load("<b>a</b><img src=cid:p>");
    editor.selectAll();
    editor.copy();
    EXPECT_THAT(QGuiApplication::clipboard()->mimeData()->html().toStdString(),
                HasSubstr("src=\"data:image/jpeg;base64,"));
    RichEdit plain(false);
    plain.paste();
    EXPECT_EQ(plain.toPlainText().toStdString(), "a");
    EXPECT_FALSE(plain.GetFormatting().isBold);
    Load("");
    editor.paste();
    EXPECT_EQ(Body(), "<b>a<img src=\"cid:p\" width=8 height=4></b>");
}

TEST_F(HtmlEditor, MovesWordsAndItemsOfAList) {
    const auto move = [&](const char* target) {
        editor.cut();
        PlaceBefore(target);
        editor.paste();
        return Body();
    };
    const char* kList = "x<ul><li>a<li>b c<li>d</ul>y";
    Load(kList);
    Select("b");
    editor.copy();
    EXPECT_EQ(QGuiApplication::clipboard()->text().toStdString(), "b");
    EXPECT_EQ(move("y"), "x<br><ul><li>a</li><li>&nbsp;c</li><li>d</li></ul>by");
    Load(kList);
    Select("a");
    EXPECT_EQ(move("d"), "x<br><ul><li></li><li>b c</li><li>ad</li></ul>y");
    Load(kList);
    SelectCells("b", "d");
    EXPECT_EQ(move("a"), "x<br><ul><li>b c</li><li>a</li><li>d</li></ul>y");
    Load(kList);
    SelectCells("a", "d");
    editor.copy();
    EXPECT_THAT(QGuiApplication::clipboard()->text().toStdString(), testing::StartsWith("- a\n- b c\n"));

    // Dragging removes the text and inserts it in one step.
    for (const char* end : {" c", "z"}) {
        Load("x<ul><li>a<li>b c<li>d</ul>yz");
        SelectCells("b", end);
        editor.copy();
        editor.grab();
        QTextCursor source = editor.textCursor();
        source.beginEditBlock();
        source.removeSelectedText();
        PlaceBefore("x");
        editor.paste();
        source.endEditBlock();
        const QTextBlock rest = source.block();
        EXPECT_EQ(rest.layout()->lineAt(0).textLength(), rest.length() - 1) << "all of the rest is shown";
    }
}

TEST_F(HtmlEditor, ALineFromAboveAQuotationQuotesNothingWhereItIsPasted) {
    Load("x<br>y<blockquote>z</blockquote>");
    SelectCells("y", "z");
    editor.cut();
    PlaceBefore("x");
    editor.paste();
    EXPECT_EQ(Body(), "y<br>x<br><blockquote>z</blockquote>");

    Load("a b<br>x y<blockquote>z</blockquote>");
    SelectCells("y", "z");
    editor.copy();
    PlaceBefore("b");
    editor.paste();
    EXPECT_EQ(Body(), "a y<br>b<br>x y<br><blockquote>z</blockquote>");
    SelectCells("b", "x");
    editor.copy();
    PlaceBefore("z");
    editor.paste();
    EXPECT_EQ(Body(), "a y<br>b<br>x y<br>b<br><blockquote>z</blockquote>") << "nor becomes a part of one";
}

TEST_F(HtmlEditor, WhatIsCutAndPastedBackIsTheSame) {
    const struct {
        const char *page, *from, *to;
    } cases[] = {
        {"x<br>y<blockquote>z</blockquote>", "y", "z"},
        {"x y<blockquote>z</blockquote>", "y", "z"},
        {"<blockquote>x<br>y</blockquote>z", "x", "z"},
        {"x<br>y<ol><li>a<li>b</ol>", "y", "a"},
        {"x y<ol><li>a<li>b</ol>", "y", "a"},
        {"<ol><li>a<li>b</ol>y", "b", "y"},
        {"<ol><li>a<ul><li>b</ul><li>c</ol>y", "c", "y"},
        {"<ol><li>a b<li>c d<li>e</ol>", "b", " d"},
        {"<ul><li>a b<li>c</ul>", "a", " b"},
        {"<table><tr><td><ul><li>a b<li>c</ul><td>d</table>", "a", " b"},
    };
    for (const auto& [page, from, to] : cases) {
        Load(page);
        const std::string before = Body();
        SelectCells(from, to);
        editor.cut();
        EXPECT_NE(Body(), before);
        editor.paste();
        EXPECT_EQ(Body(), before);
    }
}

TEST_F(HtmlEditor, CorrectingTheFirstLetterKeepsTheChosenFormat) {
    const auto replaceLast = [&](const char* text) {
        QTest::keyClick(&editor, Qt::Key_Backspace);
        Type(text);
        return Body();
    };
    Load("a<br>b");
    editor.moveCursor(QTextCursor::End);
    Type(" ");
    Run(EditCommand::Bold);
    Type("x");
    EXPECT_EQ(replaceLast("c"), "a<br>b <b>c</b>");
    QTest::keyClick(&editor, Qt::Key_Backspace);
    EXPECT_EQ(replaceLast("d"), "a<br>bd");

    Load("");
    Run(EditCommand::Bold);
    Type("x");
    EXPECT_EQ(replaceLast("c"), "<b>c</b>");
}

TEST_F(HtmlEditor, TypingOverASelectionKeepsTheLookOfItsStart) {
    Load("<b>a</b><br>b<br><i>c</i>");
    editor.selectAll();
    for (const auto keys : {Qt::ALT | Qt::Key_H, Qt::CTRL | Qt::ALT | Qt::Key_1, Qt::META | Qt::Key_E})
        QTest::keyClick(&editor, keys.key(), keys.keyboardModifiers()); // types nothing
    EXPECT_TRUE(editor.textCursor().hasSelection());
    Type("xy");
    EXPECT_EQ(Body(), "<b>xy</b>");

    Load("<a href='https://x.test'>link</a> text");
    Select("link");
    Type("ab");
    EXPECT_THAT(Body(), testing::MatchesRegex(R"(<a href="https://x.test"[^>]*>ab</a> text)"));
    editor.selectAll();
    Type("xy");
    EXPECT_EQ(Body(), "xy");
}

TEST_F(HtmlEditor, TypedAddressesBecomeLinksWithAScheme) {
    Type("(www.x.org). ann@x.org a@b c");
    EXPECT_THAT(Body(), testing::MatchesRegex(R"(\(<a href="https://www.x.org"[^>]*>www.x.org</a>\). )"
                                              R"(<a href="mailto:ann@x.org"[^>]*>ann@x.org</a> a@b c)"));
    PlaceBefore("@x");
    Type("e");
    EXPECT_EQ(editor.GetLinkAtCaret().toStdString(), "mailto:anne@x.org");

    Load("word");
    Select("word");
    WhenOpen([](QWidget& dialog) {
        WindowHand(dialog).Type("txtUrl", "x.org:8080/a");
        WindowHand(dialog).Click("bOK");
    });
    QTest::keyClick(&editor, Qt::Key_K, Qt::ControlModifier);
    Type("!");
    EXPECT_THAT(Body(), testing::MatchesRegex(R"(<a href="https://x.org:8080/a"[^>]*>word</a>!)"));
}

TEST_F(HtmlEditor, WritesTheRowsOfTablesAsLinesOfText) {
    const std::pair<const char*, const char*> cases[] = {
        {"x<table><tr><td><td>Nov<td>Dec<tr><td>In<td>1<td>2<tr><td>Out<td><td>3</table>y",
         "x|\tNov\tDec|In\t1\t2|Out\t\t3|y"},
        {"<table><tr><td rowspan=2>a<td>b<br>c<td>d<tr><td>e<td>f</table>", "a\tb|c\td|\te\tf"},
        {"<blockquote><table><tr><td>a<td>b<tr><td>c<td>d</table></blockquote>", "> a\tb|> c\td"},
    };
    for (const auto& [source, text] : cases) {
        Load(source);
        EXPECT_EQ(Text(), text) << source;
    }
}

TEST_F(HtmlEditor, KeepsAPowerApartFromItsNumberInPlainText) {
    Load("10<sup>6</sup> m<sup>2</sup>, 10<sup>−<b>3</b></sup>, 1<sup>st</sup>");
    EXPECT_EQ(Text(), "10^6 m2, 10^−3, 1st");
}

// Otherwise a patch could not be applied.
TEST_F(HtmlEditor, WrapsNoPreformattedLine) {
    const std::string words = "a  b\tc " + std::string(70, 'x') + " y";
    for (const std::string style : {"", " style='white-space: pre-wrap'"}) {
        Load("<pre" + style + ">short\n" + words + "\n" + words + "</pre>");
        const std::string page = Page();
        // A saved draft is still preformatted. What is typed below it is not.
        for (const bool isSaved : {false, true}) {
            if (isSaved) editor.Load([&](QTextCursor& cursor) { InsertHtml(cursor, page, {.isOwn = true}); });
            editor.moveCursor(QTextCursor::End);
            QTest::keyClick(&editor, Qt::Key_Return);
            Type(("z " + std::string(80, 'x')).c_str());
            EXPECT_EQ(editor.Document().GetWrappedText(80).toStdString(),
                      "short\r\n" + words + "\r\n" + words + "\r\nz\r\n" + std::string(80, 'x'));
        }
    }
    Load("<p style='white-space: pre-wrap'>" + words + "</p>");
    EXPECT_EQ(editor.Document().GetWrappedText(80).count("\r\n"), 1);
}

TEST_F(HtmlEditor, TellsReadersOfPlainTextWhereLinksLead) {
    const std::string_view cases[][2] = {
        {"Register <a href='https://a.test/?b'>he<b>re </b></a>or <a href='mailto:k@a.test'>ask Kim</a>.",
         "Register here <https://a.test/?b> or ask Kim <mailto:k@a.test>."},
        {"here, <a href='https://a.test/my file'>here</a>", "here, here <https://a.test/my%20file>"},
        {"<a href='https://a.test/?b=5%&c=%20'>here</a>", "here <https://a.test/?b=5%&c=%20>"},
        {"<a href='https://a.test'>10<sup>6</sup> reasons</a>", "10^6 reasons <https://a.test>"},
        // The words contain the address.
        {"<a href='https://www.A.test/'>a.test</a> <a href='http://a.test/b'>Read www.a.test/b.</a>",
         "a.test Read www.a.test/b."},
        {"<a href='mailto:k@a.test?subject=b'>K@a.test</a>", "K@a.test"},
        {"<a href='https://b.test'>www.a.test</a>", "www.a.test <https://b.test>"},
        // The card of a newsletter is one link.
        {"<a href='https://a.test'><img src=cid:p><p>b<p>c</a><p>d", "||b||c <https://a.test>||d"},
        {"<a href='https://a.test'><img src=cid:p></a>b", "b"},
        {"<a href='#b'>a</a> <a href='tel:+44'>b</a> <a href=cid:p>c</a>", "a b c"},
        {"a<br><p>b</p>c", "a||b||c"},
        {"a<blockquote><p>b<p>c</blockquote>", "a|> b|> |> c"},
        // The author of a quotation has the address.
        {"<a href='https://a.test'>a</a><blockquote><a href='https://a.test'>b</a></blockquote>",
         "a <https://a.test>|> b"},
    };
    for (const auto& [html, text] : cases) {
        Load(html);
        EXPECT_EQ(editor.Document().GetAlternativeText(80).replace("\r\n", "|").toStdString(), text) << html;
    }
}

TEST_F(HtmlEditor, ADraftOnALightPageGetsNoColourBehindItsWords) {
    editor.Load([&](QTextCursor& cursor) {
        InsertHtml(cursor, "<body bgcolor=#ffffcc>a", {.takesBackground = true, .isOwn = true});
    });
    EXPECT_THAT(Page(), HasSubstr(" bgcolor = #ffffcc"));
    EXPECT_EQ(Body(), "a");
    // On a dark page, quoted words need the light one for which they were written.
    editor.SetBackground({Qt::darkBlue});
    editor.Edit([&](QTextCursor& cursor) {
        cursor.select(QTextCursor::Document);
        cursor.removeSelectedText();
        InsertHtml(cursor, "<body bgcolor=white><font color=#555555>b", {.isQuote = true});
    });
    EXPECT_THAT(Body(), HasSubstr("color: #555555; background-color: #ffffff"));
}

// The colour is written twice, because some readers drop that of the body.
TEST_F(HtmlEditor, ADraftOnADarkPageStaysTheSame) {
    const auto load = [&](const std::string& page) {
        editor.Load(
            [&](QTextCursor& cursor) { InsertHtml(cursor, page, {.takesBackground = true, .isOwn = true}); });
    };
    for (const std::string text : {"a", "<br>a", "<ul><li>a</ul>", "a<hr>", "<center>a",
                                   "<table bgcolor=white><tr><td>a</table>", "a<blockquote>b</blockquote>"}) {
        load("<body bgcolor=#000080 text=white>" + text);
        const std::string page = Page();
        load(page);
        EXPECT_EQ(Page(), page);
        EXPECT_THAT(page, HasSubstr("<body bgcolor = #000080"));
    }
}

TEST_F(HtmlEditor, TabMovesTheItemsOfAList) {
    Load("<ol><li>a<li>b<li>c<li>d</ol>");
    const std::string flat = Body();
    const auto press = [&](Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(&editor, key, modifiers);
        return Body();
    };
    SelectCells("a", "c");
    EXPECT_EQ(press(Qt::Key_Tab), flat) << "There is no item above";
    SelectCells("b", "d");
    EXPECT_EQ(press(Qt::Key_Tab), "<ol><li>a</li><ol><li>b</li><li>c</li></ol><li>d</li></ol>");
    EXPECT_EQ(press(Qt::Key_Tab, Qt::ShiftModifier), flat);
    PlaceBefore("d");
    press(Qt::Key_Tab);
    editor.moveCursor(QTextCursor::End);
    press(Qt::Key_Return);
    EXPECT_EQ(press(Qt::Key_Return), "<ol><li>a</li><li>b</li><li>c</li><ol><li>d</li></ol><li></li></ol>");

    const std::string inner = "<ol><li>a</li><ol><li>b</li><li>c</li><li>d</li></ol></ol>";
    Load(inner);
    PlaceBefore("c");
    EXPECT_EQ(press(Qt::Key_Tab, Qt::ShiftModifier),
              "<ol><li>a</li><ol><li>b</li></ol><li>c</li><ol><li>d</li></ol></ol>");
    EXPECT_EQ(press(Qt::Key_Tab), inner);

    Load("x<ul><li>a<li>b</ul>");
    const std::string whole = Body();
    editor.selectAll();
    EXPECT_EQ(press(Qt::Key_Tab), whole) << "The selection begins above the list";
}

TEST_F(HtmlEditor, InnerItemsStayIndentedBelowAParagraph) {
    Load("<ol><li>a<li>b<ol><li>c<li>d</ol><li>e</ol>");
    Select("b");
    editor.moveCursor(QTextCursor::EndOfBlock);
    for (int i = 0; i < 2; ++i) QTest::keyClick(&editor, Qt::Key_Return);
    Type("x");
    const std::string shown = Body();
    EXPECT_EQ(shown,
              "<ol><li>a</li><li>b</li></ol>x<br>"
              "<ol><ol><li>c</li><li>d</li></ol></ol><ol start=3><li>e</li></ol>");
    Load(shown);
    EXPECT_EQ(Body(), shown);
}

TEST_F(HtmlEditor, UndoingATabInAListLeavesTheCaretThere) {
    Load("<ul><li>a<li>b<li>c</ul>");
    PlaceBefore("b");
    QTest::keyClick(&editor, Qt::Key_Tab);
    editor.undo();
    Type("x");
    EXPECT_EQ(Body(), "<ul><li>a</li><li>xb</li><li>c</li></ul>");
}

TEST_F(HtmlEditor, EnterInterruptsAQuotation) {
    const struct {
        const char *source, *before, *text;
    } cases[] = {
        {"&gt; one two", "two", "> one |> !two"},
        {"<blockquote>one two</blockquote>", "two", "> one |!|> two"},
        {"<blockquote>one<br>two</blockquote>", "two", "> one|!|> two"},
        {"<table><tr><td>one two</table>", "two", "one |!two"},
        {"<blockquote><table><tr><td>a<td>b<tr><td>c<td><table><tr><td>one "
         "two<td>d</table>e<tr><td>f</table></blockquote>g",
         "two", "> a\tb|> c|> one |!|> two\td|> e|> f|g"},
    };
    for (const auto& [source, before, text] : cases) {
        Load(source);
        const std::string original = Body();
        PlaceBefore(before);
        QTest::keyClick(&editor, Qt::Key_Return);
        editor.undo();
        EXPECT_EQ(Body(), original);
        PlaceBefore(before);
        QTest::keyClick(&editor, Qt::Key_Return);
        Type("!");
        EXPECT_EQ(Text(), text) << source;
    }
}

TEST_F(HtmlEditor, ChangesTables) {
    const char* source = "<table><tr><td>a<td>b<td rowspan=2>c<tr><td>d<td>e</table>";
    const auto table = [&] { return editor.textCursor().currentTable(); };
    Load(source);
    editor.Edit([&](QTextCursor& cursor) {
        cursor = editor.Document().find("b");
        cursor.setPosition(editor.Document().find("c").position(), QTextCursor::KeepAnchor);
    });
    Run(EditCommand::MergeCells);
    EXPECT_THAT(Body(), HasSubstr("<td colspan=2 rowspan=2>"));

    Load(source);
    Select("a");
    Run(EditCommand::SplitCell);
    EXPECT_EQ(table()->columns(), 4);
    EXPECT_THAT(Body(), HasSubstr("<td colspan=2>d"));
    Run(EditCommand::InsertRowAbove);
    EXPECT_EQ(table()->rows(), 3);
    WriteTable(*table(), {.fill = Qt::yellow,
                          .cellBorderColor = Qt::red,
                          .border = 0,
                          .padding = 5,
                          .spacing = 0,
                          .cellBorder = 2});
    Load(Page());
    EXPECT_THAT(Body(), HasSubstr("<table bgcolor=#ffff00 cellpadding=5 cellspacing=0><tr><td border=2 "
                                  "style=\"border: 2px solid #ff0000;\">"));

    Load("<table><tr><td>a<td>b</table>");
    Select("b");
    Type("\tc");
    EXPECT_THAT(Body(), HasSubstr("<td>c</td><td><br></td>"));

    // Each of these left a hole in the table.
    for (const char* merged : {"<table><tr><td rowspan=3>a<td>b<tr><td>c<tr><td>d<tr><td>e<td>f</table>",
                               "<table><tr><td>e<td>f<tr><td>b<td rowspan=3>a<tr><td>c<tr><td>d</table>"}) {
        Load(merged);
        editor.Edit([&](QTextCursor& cursor) {
            cursor = editor.Document().find("b");
            cursor.setPosition(editor.Document().find("d").position(), QTextCursor::KeepAnchor);
        });
        Run(EditCommand::DeleteRow);
        EXPECT_EQ(Text(), "e\tf");
    }
    for (const EditCommand command : {EditCommand::DeleteRow, EditCommand::DeleteColumn}) {
        Load("<table><tr><td>a</table>b");
        Select("a");
        Run(command);
        EXPECT_EQ(Body(), "b");
    }
}

TEST_F(HtmlEditor, TypingGoesOnInTheCellAfterATableCommand) {
    using enum EditCommand;
    for (const EditCommand command :
         {InsertColumnRight, InsertColumnLeft, InsertRowBelow, InsertRowAbove, SplitCell}) {
        Load("<table><tr><td>a<td>b</table>");
        for (const char* word : {"a", "b"}) {
            editor.Edit(
                [&](QTextCursor& cursor) { cursor.setPosition(editor.Document().find(word).position()); });
            Run(command);
            Type("x");
        }
        const QString words = editor.toPlainText().removeIf([](QChar c) { return !c.isLetter(); });
        EXPECT_EQ(words.toStdString(), "axbx") << int(command);
    }
}

// Each of these crashed at once or at the next repaint, or damaged the heap.
TEST_F(HtmlEditor, ChangesTablesWhoseRowsHaveNoCellOfTheirOwn) {
    using enum EditCommand;
    using Range = std::pair<const char*, const char*>;
    const char *const wide = "<table><tr><td>a<td>b<tr><td>c<td>d<tr><td>e<td>f<tr><td>g<td>h</table>",
                      *const narrow = "<table><tr><td>a<tr><td>b<tr><td>c<tr><td>d</table>";
    const struct {
        const char* source;
        std::vector<Range> merged;
        const char* at;
        EditCommand command;
        int rows, columns;
        const char* words;
    } cases[] = {
        {"<table><tr><td><tr><td>b</table>", {}, nullptr, DeleteRow, 1, 1, "b"},
        {wide, {{"a", "b"}}, "a", DeleteRow, 3, 2, "cdefgh"},
        {wide, {{"a", "h"}}, "a", InsertColumnRight, 4, 3, "abcdefgh"},
        {wide, {{"a", "h"}}, "a", InsertColumnLeft, 4, 3, "abcdefgh"},
        {wide, {{"a", "g"}, {"b", "h"}}, "b", InsertColumnLeft, 4, 3, "acegbdfh"},
        {wide, {{"c", "h"}}, "a", InsertColumnRight, 4, 3, "abcdefgh"},
        {narrow, {{"b", "d"}}, "a", SplitCell, 4, 2, "abcd"},
    };
    const auto words = [&] {
        return editor.toPlainText().removeIf([](QChar c) { return !c.isLetter(); }).toStdString();
    };
    editor.show();
    for (const auto& each : cases) {
        Load(each.source);
        for (const auto& [from, to] : each.merged) {
            SelectCells(from, to);
            Run(MergeCells);
            PaintStrips();
        }
        const std::string original = Body();
        each.at ? PlaceBefore(each.at) : editor.SetCaret(1);
        Run(each.command);
        PaintStrips();
        const std::string changed = Body();
        const QTextTable* table = TablesAround(editor.Document(), 1).at(0);
        EXPECT_EQ(std::pair(table->rows(), table->columns()), std::pair(each.rows, each.columns)) << original;
        EXPECT_EQ(words(), each.words);
        for (const auto& [command, content] : {std::pair(Undo, original), {Redo, changed}}) {
            Run(command);
            PaintStrips();
            EXPECT_EQ(Body(), content);
        }
    }
}

TEST_F(HtmlEditor, CopiesWholeCells) {
    const char* source = "<table><tr><td>a<td>b<td>c<tr><td>d<td>e<td>f<tr><td colspan=2>g<td>h</table>";
    Load(source);
    SelectCells("e", "h");
    Run(EditCommand::Copy);
    Load("");
    Run(EditCommand::Paste);
    EXPECT_EQ(Text(), "d\te\tf|g\t\th");

    Load(source);
    SelectCells("e", "h");
    Run(EditCommand::Cut);
    EXPECT_EQ(Text(), "a\tb\tc");
}

TEST_F(HtmlEditor, AClickSelectsThePictureUnderIt) {
    Load("a<img src=cid:p width=80 height=40>b");
    editor.show();
    editor.SetCaret(1);
    const QPoint left = editor.cursorRect().center();
    for (const auto& [x, selected] : {std::pair(20, 1), {60, 1}, {82, 0}, {200, 0}}) {
        QTest::mouseClick(editor.viewport(), Qt::LeftButton, {}, left + QPoint(x, 0));
        EXPECT_EQ(editor.textCursor().selectedText().size(), selected) << x;
    }
    QTest::mouseClick(editor.viewport(), Qt::LeftButton, {}, left + QPoint(60, 0));
    QTest::keyClick(&editor, Qt::Key_Delete);
    EXPECT_EQ(Body(), "ab");
}

TEST_F(HtmlEditor, ShowsWhatIsTypedBesideAPictureThatIsHigherThanTheView) {
    Load("<img src=cid:p width=80 height=800>");
    editor.resize(400, 200);
    editor.show();
    editor.SetCaret(1);
    for (int key = 0; key < 4; ++key) {
        Type("a");
        EXPECT_NEAR(editor.cursorRect().bottom(), editor.viewport()->rect().bottom(), 2);
    }

    // Before a picture that no longer fits beside them, words are on a line of their own.
    Load("<img src=cid:p width=350 height=800>");
    Type("Hello this is a photo");
    const QTextLine words = editor.document()->begin().layout()->lineAt(0);
    ASSERT_EQ(words.textLength(), 21);
    const qreal place = words.y() + words.ascent() - editor.verticalScrollBar()->value();
    EXPECT_TRUE(place > 0 && place < editor.viewport()->height()) << place;
}

TEST_F(HtmlEditor, ADroppedPictureGoesWhereItIsDroppedAndReplacesNothing) {
    Load("a<br>b<br>c");
    editor.show();
    PlaceBefore("b");
    const QPoint secondLine = editor.cursorRect().center();
    const std::string picture = "<img src=\"cid:p\" width=8 height=4>";
    const std::pair<QPoint, std::string> cases[] = {
        {secondLine, "a<br>" + picture + "b<br>c"},
        {secondLine + QPoint(0, 100), "a" + picture + "<br>b<br>c"}, // below the text: at the caret
        {{-1, -1}, "a" + picture + "<br>b<br>c"},
    };
    for (const auto& [point, written] : cases) {
        Load("a<br>b<br>c");
        Select("a");
        ASSERT_TRUE(editor.InsertPicture(MakePicture(), point));
        EXPECT_EQ(Body(), written);
    }
}

TEST_F(HtmlEditor, AClickBelowTheTextMayOnlyGiveTheFocus) {
    editor.focusClickMovesCaret = false;
    editor.resize(400, 300);
    editor.show();
    Load("<p>one</p><p>two</p>");
    const QPoint below(50, 280);
    const auto focusByClick = [&](Qt::FocusReason reason, QPoint place) {
        QFocusEvent focus(QEvent::FocusIn, reason);
        QApplication::sendEvent(&editor, &focus);
        QTest::mouseClick(editor.viewport(), Qt::LeftButton, {}, place);
    };
    focusByClick(Qt::MouseFocusReason, below);
    EXPECT_EQ(editor.textCursor().position(), 7) << "The caret has not been placed yet";
    editor.SetCaret(1);
    focusByClick(Qt::MouseFocusReason, below);
    focusByClick(Qt::ActiveWindowFocusReason, below);
    QTest::mouseDClick(editor.viewport(), Qt::LeftButton, {}, below);
    EXPECT_EQ(editor.textCursor().position(), 1);
    EXPECT_FALSE(editor.textCursor().hasSelection());
    focusByClick(Qt::MouseFocusReason, {200, editor.cursorRect().center().y()});
    EXPECT_EQ(editor.textCursor().position(), 3);
    QTest::mouseClick(editor.viewport(), Qt::LeftButton, {}, below);
    EXPECT_EQ(editor.textCursor().position(), 7);
}

TEST_F(HtmlEditor, ShowsTheCaretAfterCutting) {
    Load(Repeated("a<br>", 200));
    editor.resize(400, 200);
    editor.show();
    editor.Edit([](QTextCursor& cursor) {
        cursor.setPosition(cursor.document()->findBlockByNumber(100).position(), QTextCursor::KeepAnchor);
    });
    Run(EditCommand::Cut);
    EXPECT_EQ(editor.textCursor().position(), 0);
    EXPECT_TRUE(editor.viewport()->rect().contains(editor.cursorRect().center()));
}

TEST_F(HtmlEditor, TheLineBesideAQuotationReachesTheLowerEdge) {
    Load("<blockquote type=cite>" + Repeated("<p>a</p>", 50) + "</blockquote>");
    editor.SetQuoteLine(Qt::red, 2);
    editor.show();
    for (int height = 100; height < 140; height += 4) {
        editor.resize(300, height);
        const QImage view = editor.viewport()->grab().toImage();
        const int left = qRound(editor.document()->documentMargin());
        EXPECT_EQ(view.pixelColor(left, view.height() - 1), QColor(Qt::red)) << height;
    }
}

TEST_F(HtmlEditor, SurvivesAnySequenceOfEdits) {
    const char* const pieces[] = {
        "a<blockquote><table border><tr><td "
        "rowspan=2>b<td>c<table><tr><td>d<td>e</table><tr><td>f</table>g</blockquote>",
        "<ol><li>a<ul><li>b</ul></ol><hr>c", "<img src=cid:p align=left>a b<br>&gt; c",
        "<table><tr><td colspan=2>a<td>x<tr><td>b<td colspan=2 rowspan=2>c<tr><td>d</table>",
        "<table><tr><td>a<td>b<tr><td><td>c<tr><td>d<td><tr><td><td></table>"};
    using enum EditCommand;
    const EditCommand commands[] = {
        Undo,           Redo,       Cut,          Copy,         Paste,
        Delete,         Uppercase,  Bold,         StandardFont, HorizontalLine,
        Bullets,        Numbers,    DeleteColumn, DeleteRow,    InsertColumnLeft,
        InsertRowBelow, MergeCells, SplitCell,    AlignCenter,  InsertColumnRight};
    const Qt::Key keys[] = {Qt::Key_Return, Qt::Key_Backspace, Qt::Key_Delete, Qt::Key_Tab, Qt::Key_X};
    QObject::connect(&editor, &RichEdit::StateChanged,
                     [&] { editor.GetFormatting(), editor.GetLinkAtCaret(), editor.GetSelText(); });
    editor.show();
    for (int seed = 0; seed < 150; ++seed) {
        std::mt19937 random(seed);
        const auto pick = [&](const auto& choices) { return choices[random() % std::size(choices)]; };
        Load(std::string(pick(pieces)) + pick(pieces));
        editor.selectAll();
        editor.copy();
        for (int step = 0; step < 12; ++step) {
            editor.Edit([&](QTextCursor& cursor) {
                cursor.setPosition(random() % editor.Document().characterCount());
                if (random() % 3 == 0)
                    cursor.setPosition(random() % editor.Document().characterCount(),
                                       QTextCursor::KeepAnchor);
            });
            if (random() % 3 == 0)
                QTest::keyClick(&editor, pick(keys));
            else if (random() % 8 == 0)
                this->Paste(pick(pieces));
            else
                Run(pick(commands));
            PaintStrips();
        }
        const QString words = editor.toPlainText().removeIf([](QChar c) { return !c.isLetter(); });
        Load(Page());
        EXPECT_EQ(editor.toPlainText().removeIf([](QChar c) { return !c.isLetter(); }), words) << seed;
    }
}

TEST_F(HtmlEditor, AFailedCalculationLeavesTheText) {
    Load("1/0");
    Select("1/0");
    bool wasTold = false;
    WhenOpen([&](QWidget& box) { wasTold = box.close(); });
    Run(EditCommand::Evaluate);
    EXPECT_TRUE(wasTold);
    EXPECT_EQ(Body(), "1/0");
}

TEST_F(HtmlEditor, TransformsText) {
    const struct {
        const char *source, *selected;
        EditCommand command;
        const char* written;
    } cases[] = {
        {"ж<b>ß</b> a", "жß", EditCommand::Uppercase, "Ж<b>SS</b> a"},
        {"Ab", "Ab", EditCommand::InvertCase, "ab"},
        {"aB", "aB", EditCommand::InvertCase, "AB"},
        {"a<i>B</i>", "aB", EditCommand::Capitalize, "A<i>b</i>"},
        {"is 2*3", nullptr, EditCommand::Evaluate, "is 6"},
        {"is 2*3=", nullptr, EditCommand::Evaluate, "is 2*3=6"},
        {"<b><font size=6>a</font></b>", "a", EditCommand::StandardFont, "a"},
        {"a", nullptr, EditCommand::Numbers, "<ol><li>a</li></ol>"},
        {"<ul><li>a</ul>", nullptr, EditCommand::Bullets, "a"},
        {"a", nullptr, EditCommand::HorizontalLine, "a<br><hr>"},
    };
    for (const auto& [source, selected, command, written] : cases) {
        Load(source);
        selected ? Select(selected) : editor.moveCursor(QTextCursor::End);
        Run(command);
        EXPECT_EQ(Body(), written) << source;
    }
}

TEST_F(HtmlEditor, ReplacesEveryMatchOnce) {
    Load("a <b>a</b> b");
    WhenOpen([](QWidget& dialog) {
        const auto fields = dialog.findChildren<QComboBox*>();
        fields[0]->setEditText("a");
        fields[1]->setEditText("aж");
        dialog.findChild<QCheckBox*>("cbPrompt")->setChecked(false);
        static_cast<QDialog&>(dialog).done(6);
    });
    Run(EditCommand::Replace);
    EXPECT_EQ(Body(), "aж <b>aж</b> b");
}

TEST_F(HtmlEditor, ReplacesOnlyWhatTheUserConfirms) {
    Load("a a a a");
    WhenOpen([](QWidget& dialog) {
        dialog.findChildren<QComboBox*>()[1]->setEditText("b");
        static_cast<QDialog&>(dialog).done(6);
        WhenOpen([](QWidget& first) {
            WindowHand(first).Click("b2");
            WhenOpen([](QWidget& second) {
                WindowHand(second).Click("b1");
                WhenOpen([](QWidget& third) { third.close(); });
            });
        });
    });
    Run(EditCommand::Replace);
    EXPECT_EQ(Body(), "a b a a");
}

TEST(HtmlDriver, WritesNoPercentSignThatATemplateWouldDrop) {
    THtmlDriver driver(nullptr, TemplatePictures("/nonexistent"));
    driver.SetContent(
        {{{"<table width=50%><tr><td><a href='https://x/a%20%D0%AF?%DATE'>%PUT=\"a\"</a>", "text/html"}},
         {}});
    EXPECT_THAT(
        driver.GetContent().parts.back().text,
        testing::AllOf(HasSubstr("\"50&#37;\""), HasSubstr("a&#37;20&#37;D0&#37;AF?%DATE\">%PUT=\"a\"<")));
}

TEST(TemplatePictures, AreKeptInTheDataFolderWhileATemplateNamesThem) {
    const TestFolder folder;
    const TemplatePictures pictures(folder / "data");
    const std::filesystem::path temporary = folder / "old.jpg";
    std::ofstream(temporary) << MakePicture(Qt::green).bytes.toStdString();

    THtmlDriver driver(nullptr, pictures);
    driver.SetContent({{{"<html><body background='" + temporary.string() +
                             "'>%SUBJ<img src='/gone.png'><img src='https://x.test/a.png'>",
                         "text/html"}},
                       {}});
    EXPECT_TRUE(driver.IsModified());
    ASSERT_TRUE(driver.InsertPictureData(MakePicture().bytes.toStdString()));
    const std::string html = driver.GetContent().parts.back().text;
    EXPECT_THAT(html, HasSubstr("%SUBJ<img src=\"/gone.png\"><img src=\"https://x.test/a.png\">"));
    EXPECT_THAT(html, HasSubstr("background=\"" + pictures.Folder().string()));
    EXPECT_THAT(html, Not(HasSubstr("font")));

    // The data folder may move.
    rename(folder / "data", folder / "moved");
    templates::SetTemplatePictureFolder(folder / "moved" / templates::kTemplatePictureFolder);
    THtmlDriver later(nullptr, TemplatePictures(folder / "moved"));
    later.SetContent({{{html, "text/html"}}, {}});
    EXPECT_THAT(later.GetContent().parts.back().text,
                HasSubstr("background=\"" + (folder / "moved" / templates::kTemplatePictureFolder).string()));
    templates::SetTemplatePictureFolder({});
    rename(folder / "moved", folder / "data");

    const auto sweep = [&](int days) {
        for (const auto& file : std::filesystem::directory_iterator(pictures.Folder()))
            last_write_time(file.path(),
                            std::filesystem::file_time_type::clock::now() - std::chrono::days(days));
        PlainFiles files;
        pictures.RemoveUnused(files, {folder / "data", folder / "data/NeverSaved.ABD"});
        return std::distance(std::filesystem::directory_iterator(pictures.Folder()), {});
    };
    const BackupSource backup = pictures.MakeBackupSource();
    const auto saved = backup.save();
    std::filesystem::remove_all(pictures.Folder());
    for (const BackupEntry& entry : *saved) EXPECT_TRUE(backup.accepts(entry.name) && backup.restore(entry));
    EXPECT_EQ(sweep(0), 2);
    std::ofstream(folder / "data/ACCOUNT.QTN") << html;
    EXPECT_EQ(sweep(2), 2);
    std::ofstream(folder / "data/ACCOUNT.QTN") << html.substr(0, html.find("<img"));
    EXPECT_EQ(sweep(2), 1);
}

}
}
