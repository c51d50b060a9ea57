#include <gtest/gtest.h>

#include "html/text/HtmlFragments.h"
#include "html/text/HtmlToText.h"
#include "html/text/TextToHtml.h"

namespace mailer::html {
namespace {

TEST(HtmlToText, KeepsEveryWordAndItsLine) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},
        {"<html><head><title>T</title><style>p{}</style></head><body>\nHello\r\n  <b>you</b> there</body>",
         "Hello you there\r\n"},
        {"<head><meta>text<style>a</style>", "text"},
        {"<p>One<p>Two<br>Three", "One\r\nTwo\r\nThree\r\n"},
        {"a<div>b</div><div></div><div><br></div>c<section>d</section>e", "a\r\nb\r\n\r\nc\r\nd\r\ne"},
        {"a<h1>b</h1>c<hr>d", "a\r\nb\r\nc\r\n\r\nd"},
        {"a<ul><li>x<li>y<ol><li>z</ol></ul>", "a\r\nx\r\ny\r\nz\r\n\r\n\r\n"},
        {"a<table><tr> <th>1</th> <td></td><td> 3 <tr><td>4<td>5</table>b", "a\r\n1\t\t3\r\n4\t5\r\nb"},
        {"<table><tr><td><p>1</p></td><td><div>2</div><td><p>3<p>4</td><td>5<tr><td>6</table>",
         "1\t2\t3\r\n4\r\n5\r\n6\r\n"},
        {"<div>a</div>-- <br>b", "a\r\n-- \r\nb"},
        {"<pre>  x\n\t<b>y</b>\r\nz</pre>a\nb", "  x\r\n\ty\r\nz\r\na b"},
        {"&lt;&amp;amp;&#65;&#x42;&x43;&nbsp;&nbsp;&#146;", "<&amp;ABC  ’"},
        {"R&D is fun; 1 < 2 &unknown; ?a&region=1 &", "R&D is fun; 1 < 2 &unknown; ?a&region=1 &"},
        {"<script>alert('</b>\")</script>x<!-- <b> -->y<a href=\"a>b\"><strike>z</a> <unclosed", "xyz"},
        {"<select><option>a<option>b</select>", "a b"},
        {"10<sup>6</sup> m<sup>2</sup>, 10<sup>−3</sup>, 1<sup>st</sup>", "10^6 m2, 10^−3, 1st"},
        {"a<p style='padding: 0px 0px 0px 0px;'>b</p>c", "a b\r\nc"},
    };
    for (const auto& [html, text] : cases) EXPECT_EQ(HtmlToPlainText(html), text) << html;
    EXPECT_EQ(HtmlToPlainText("a<div>b</div>", false), "a b\r\n");
}

TEST(HtmlToText, FindsTheDeclaredCharset) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"<meta content=\"Text/HTML; x=1; Charset = KOI8-R \" http-equiv=Content-Type>", "KOI8-R"},
        {"<meta name=a><META CHARSET='utf-8'/><meta charset=x>", "utf-8"},
        {"<meta http-equiv=content-type content=text/html; charset=big5>", "big5"},
        {"<meta name=a content='text/html; charset=x'><!-- <meta charset=y> -->charset=z", ""},
    };
    for (const auto& [html, charset] : cases) EXPECT_EQ(GetHtmlCharset(html), charset) << html;
}

TEST(HtmlToText, RecognisesDocuments) {
    for (const char* text : {"<HtMl>", "<html lang=en>", "<!DOCTYPE html>", "<!doctype\nHTML PUBLIC \"x\">"})
        EXPECT_TRUE(IsHtmlDocumentText(text)) << text;
    for (const char* text : {"", " <html>", "<html@example.org>", "<!DOCTYPE svg>", "<p>"})
        EXPECT_FALSE(IsHtmlDocumentText(text)) << text;
}

std::string BodyOf(std::string_view text, PlainTextForm form = PlainTextForm::Body) {
    const std::string html = PlainTextToHtml(text, {}, form);
    const std::size_t start = WriteViewerStyleSheet({}).size();
    return html.substr(start, html.rfind("</BODY></HTML>") - start);
}

TEST(TextToHtml, WritesParagraphsQuotesAndTheSignature) {
    EXPECT_EQ(BodyOf(" a  <b>\tä"), "<P class=norm>\u00A0a \u00A0&lt;b&gt; ä<BR>\r\n</P>");
    EXPECT_EQ(BodyOf("a\n> b\n> c\n>>d\n\ne"),
              "<P class=norm>a<BR>\r\n</P>"
              "<QUOTES PREFIX=\"&gt;\u00A0\" class=Odd><SPAN class=QOdd>b<BR>\r\nc<BR>\r\n</QUOTES>"
              "<QUOTES PREFIX=\"&gt;&gt;\" class=Even><SPAN class=QEven>d<BR>\r\n</QUOTES>"
              "<P class=norm><BR>e<BR>\r\n</P>");
    EXPECT_EQ(
        BodyOf("\n- --\n-- \n> Ann"),
        "<P class=norm><BR>- --<BR>\r\n</P><ADDRESS class=Addr>--\u00A0<BR>\r\n&gt; Ann<BR>\r\n</ADDRESS>");
    EXPECT_EQ(
        BodyOf("www.example.org/A?b&c"),
        "<P class=norm><A class=HR HREF=\"http://www.example.org/A?b&amp;c\">www.example.org/A?b&amp;c</A>"
        "<BR>\r\n</P>");
}

TEST(TextToHtml, WritesTheHeaderBlock) {
    EXPECT_EQ(BodyOf("To:a@b.org\nreferences:\n 1@b.org\n\nx: y", PlainTextForm::HeaderAndBody),
              "<PRE class=\"RFCheader\"><B>To:</B><A class=HR HREF=\"mailto:a@b.org\">a@b.org</A>\r\n"
              "<B>references:</B>\r\n\u00A0<A class=HR HREF=\"mid:1@b.org\">1@b.org</A>\r\n"
              "<BR></PRE>\r\n<P class=norm>x: y<BR>\r\n</P>");
    EXPECT_EQ(BodyOf("a\n\nb", PlainTextForm::Source), "<PRE class=\"RFCheader\">a\r\n<BR>b\r\n</PRE>");
}

TEST(TextToHtml, WritesTheStyleSheet) {
    PlainTextLook look;
    look.normal = {.face = "A\"</STYLE>", .size = 11, .color = MakeColor(1, 2, 171), .isBold = true};
    EXPECT_TRUE(WriteViewerStyleSheet(look).starts_with(
        "<HTML><HEAD><STYLE type=\"text/css\">P {margin: 0; font-family:\"A/STYLE>\"; font-size: 11pt; "
        "color: #0102AB}\r\nP.norm {font-style: normal;font-weight: bold;text-decoration: none "
        "}\r\nPRE.RFCheader {"));
}

TEST(HtmlFragments, EditsSource) {
    EXPECT_EQ(StripTags("<b>ж😀</b> 1 < 2"), "ж😀 1 < 2");
    EXPECT_EQ(MapOutsideMarkers("<i>a%!<b>%!<i>b%!<i>c", StripTags, true), "a%!<b>%!bc");
    EXPECT_EQ(MapOutsideMarkers("%!<b>%!", StripTags, false), "<b>");
}

TEST(HtmlFragments, CutsAndWrapsTheBody) {
    EXPECT_EQ(ExtractBody("<html><BODY a='>'>\r\n <P>one<body>two</body>three</Body></html>"),
              "one<body>two</body>three");
    EXPECT_EQ(ExtractBody(" text"), " text");
    const std::string raw =
        "<meta http-equiv=Content-Type content=\"text/html; charset=koi8-r\"><body>\r\n\xC4</body>";
    EXPECT_EQ(BodyToHtml(raw, "", "utf-8"), "д");
    EXPECT_EQ(BodyToHtml(raw, "windows-1252", "utf-8"), "Ä");
    EXPECT_TRUE(BodyToQuotedHtml("\xC4", "", "windows-1251")
                    .ends_with("0px\">\r\nД\r\n</BLOCKQUOTE></table></table></table>"));
}

}
}
