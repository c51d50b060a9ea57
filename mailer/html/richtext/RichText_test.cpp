#include <gtest/gtest.h>

#include <QTextCursor>
#include <QTextDocument>
#include <QTextFrame>

#include "html/richtext/RichTextToHtml.h"
#include "html/richtext/TextQueries.h"

namespace mailer::html {
namespace {

struct RichText : testing::Test {
    RichText() {
        page.baseFontFace = "ms sans serif";
        page.baseFontSize = 8;
        document.setDefaultFont(QFont(page.baseFontFace, page.baseFontSize));
    }

    std::string Content() const {
        const std::string html = RichViewToHtml(document, page);
        const std::size_t start = html.find('\n', html.find("<body")) + 1;
        return html.substr(start, html.rfind("</body>") - start);
    }

    RichTextPage page;
    QTextDocument document;
};

TEST_F(RichText, ClosesEveryTagItOpens) {
    const std::pair<const char*, const char*> cases[] = {
        {"<p>a &lt;<br>b</p><p>&nbsp;c</p>", "a &lt;<br>b<br>&nbsp;c"},
        {"<font color=red>a<b>b<font color=blue>c</font></b>d",
         "<span style=\" color: #ff0000;\">a<b>b<span style=\" color: #0000ff;\">c</span></b>d</span>"},
        {"<span style='background:#010203;font-size:12pt'><i>a</i></span><u>b</u>",
         "<span style=\" font-size: 12pt; background-color: #010203;\"><i>a</i></span><u>b</u>"},
        {"<p><b>a</b></p><p align=center>b</p><p align=center>c</p><p>d</p>",
         "<b>a<br></b>\r\n<div align=center>\r\nb<br>c<br></div>\r\n<div align=left>\r\nd</div>\r\n"},
        {"<ol type=a><li><b>a</b><ul type=disc><li>b</ul><li>c</ol><p>d</p><hr><p>e</p>",
         "<ol type=a><li><b>a</b></li>\r\n<ul><li>b</li>\r\n</ul><li>c</li>\r\n</ol>d<br><hr>e"},
        {"<ul type=disc><li align=right>a</ul>", "<ul><li style=\"text-align: right;\">a</li>\r\n</ul>"},
        {"<b>a<a href=\"x?&quot;&amp;\" style='color:red;text-decoration:none'>b</a></b>",
         "<b>a</b><a href=\"x?&quot;&amp;\" style=\" color: #ff0000; text-decoration: none; font-weight: "
         "bold;\">b</a>"},
        {"<a href='javascript:x' style='color:black;text-decoration:none'>a</a><img src='javascript:x'>"
         "<img src='a\"b' width=5>",
         "a<img src=\"a&quot;b\" width=5>"},
        {"<table width=50% border=2 bordercolor=red bgcolor=blue><tr><td colspan=2 bgcolor=lime>a<tr><td "
         "width=30><td><b>b</table>",
         "<table width=\"50%\" border=2 bordercolor=#ff0000 bgcolor=#0000ff cellpadding=0>\r\n<tr>\r\n<td "
         "colspan=2 "
         "bgcolor= #00ff00>\r\n"
         "a</td>\r\n</tr>\r\n<tr>\r\n<td "
         "width=30>\r\n<br></td>\r\n<td>\r\n<b>b</b></td>\r\n</tr>\r\n</table>\r\n"},
    };
    for (const auto& [source, html] : cases) {
        document.setDefaultStyleSheet("p { margin: 0 }");
        document.setHtml(source);
        EXPECT_EQ(Content(), html) << source;
    }
}

TEST_F(RichText, EscapesFontNamesAndKeepsSpaces) {
    QTextCharFormat format;
    format.setFontFamilies({"A';\"><b"});
    QTextCursor(&document).insertText(QString::fromUtf8(" a  b\0c", 7), format);
    EXPECT_EQ(Content(), "<span style=\" font-family:'A\\';&quot;&gt;&lt;b';\">&nbsp;a &nbsp;b c</span>");
}

TEST_F(RichText, NamesTheBaseFontOncePerPageAndTable) {
    page.writesBaseFont = true;
    document.setHtml("<b>a</b><table><tr><td>b</table>");
    const std::string html = RichViewToHtml(document, page);
    EXPECT_NE(html.find("<body style=\" font-family:'ms sans serif'; font-size: 8pt;\">\r\n<b>a"), html.npos)
        << html;
    EXPECT_NE(html.find(" style=\"font-size: 8pt;\">\r\n<tr>\r\n<td>\r\nb</td>"), html.npos) << html;
}

TEST_F(RichText, WritesThePageInItsCharset) {
    document.setPlainText("äж😀");
    EXPECT_EQ(RichViewToHtml(document, page), "<html><head>\r\n</head>\r\n<body>\r\näж😀</body></html>\r\n");

    QTextFrameFormat format = document.rootFrame()->frameFormat();
    format.setBackground(QColor(0xAB, 0, 1));
    document.rootFrame()->setFrameFormat(format);
    EXPECT_NE(RichViewToHtml(document, page).find("<body bgcolor = #ab0001>"), std::string::npos);

    page.title = "</title>";
    page.charset = "koi8-r";
    page.backgroundImage = "a)\".png";
    page.isBackgroundTiled = false;
    page.imageAddress = [](const QString& name, QSize) { return "cid:" + name; };
    EXPECT_EQ(RichViewToHtml(document, page),
              "<html><head><title>&lt;/title&gt;</title>\r\n"
              "<META http-equiv=Content-Type content=\"text/html; charset=koi8-r\">\r\n</head>\r\n"
              "<body style=\" background-color: #ab0001; background-image: url(cid:a%29%22.png); "
              "background-position: "
              "center center; background-attachment: fixed; background-repeat: no-repeat;\">\r\n"
              "&auml;ж&#128512;</body></html>\r\n");
}

TEST_F(RichText, BringsADarkPageAlsoWhereTheBodyLosesIt) {
    document.setHtml("<font color=white>a</font>");
    page.color = Qt::darkBlue;
    EXPECT_EQ(Content(),
              "<div style=\"background-color: #000080;\">\r\n"
              "<span style=\" color: #ffffff;\">a</span></div>\r\n");
    page.color = QColor(0xFF, 0xFF, 0xCC);
    EXPECT_EQ(Content(), "<span style=\" color: #ffffff;\">a</span>");
}

TEST_F(RichText, AnswersTextQueries) {
    document.setHtml("<p>one</p><p>two <img src=a>th<b>ree</b>, four<br>five</p>");
    QTextCursor caret(&document);
    caret.setPosition(12);
    EXPECT_EQ(GetWordAtCaret(caret).toStdString(), "three");
}

}
}
