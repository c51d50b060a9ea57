#include "html/parser/Tokenizer.h"

#include <gtest/gtest.h>

#include "core/Product.h"

namespace mailer::html {
namespace {

// Writes the tokens as "p[a=1](text)"; raw content is in braces.
std::string Outline(std::string_view html, std::size_t sliceSize = std::string_view::npos) {
    TDTDparsing parser;
    for (; !html.empty(); html.remove_prefix(std::min(sliceSize, html.size())))
        parser.Feed(html.substr(0, sliceSize));
    parser.Finish();
    std::string outline = parser.IsSimplified() ? "simplified:" : "";
    for (const auto& [kind, node] : parser.TakeTokens()) {
        if (node == &parser.Body()) continue;
        if (kind == Token::Kind::Close) {
            outline += ')';
        } else if (node->info->tag == Tag::Text) {
            outline += node->text;
        } else {
            outline += node->info->name;
            for (const auto& [name, value] : node->attributes)
                outline += '[' + std::string(name) + '=' + std::string(value) + ']';
            outline +=
                node->info->content == TagContent::Children ? "(" : '{' + std::string(node->text) + '}';
        }
    }
    return outline;
}

std::string Repeat(std::string_view text, std::size_t count) {
    std::string repeated;
    while (count-- > 0) repeated += text;
    return repeated;
}

TEST(Tokenizer, RepairsMarkupTheSameWayInEverySlicing) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},
        {"\uFEFF<!DOCTYPE html>\n<html>\n<head>\n</head><body>1</body></html>2", "12"},
        {"<p>1<P>2", "p(1)p(2)"},
        {"<p>1<table><tr><td><p>2<td>3<tr><td>4</table>5", "p(1table(tr(td(p(2))td(3))tr(td(4)))5)"},
        {"<p>1<ul></ul>2</p>3", "p(1)ul()2div()3"},
        {"<li>1<ul><li>2</ul><li>3", "li(1ul(li(2)))li(3)"},
        {"<dl><dt>1<dd>2<dt>3", "dl(dt(1)dd(2)dt(3))"},
        {"<b><table><td>1</b>2</table>3</b>4", "b(table(td(12))3)4"},
        {"<p>1<blockquote><p>2</blockquote>", "p(1blockquote(p(2)))"},
        {"<a>1<a>2", "a(1)a(2)"},
        {"<a><h1>1</h1><p>2</p><ul></ul><table><td><a>3</table></a>", "a(h1(1)p(2)ul()table(td(a(3))))"},
        {"<p><a href=x>1<h2>2</a>3", "p(a[href=x](1))h2(a[href=x](2)3)"},
        {"<div>1<style>p{}</b></style><meta a=b><link>2</div>", "div(1style{p{}</b>}2)"},
        {"<section><div>1</section><code>2", "section(div(1))code(2)"},
        {"<h1>1</h2>2", "h1(1)2"},
        {"<o:p>1</o:p><?xml a?><br/>2</i>", "1br{}2"},
        {"1 < 2 <> 3 <", "1 < 2 <> 3 <"},
        {"1<!-- <b> -- > -->2<!--[if !x]><!-->3<!--<![endif]-->4<!-- 5", "1234"},
        {"<script>if (a<b) x = \"</div>;</script>1", "1"},
        {"<textarea>5\" <b>&amp;</textarea>1", "textarea{5\" <b>&}1"},
        {"<select><option>5\"<option>2</option><option>3</select>4",
         "select(option{5\"}option{2}option{3})4"},
        {"<img a=1 b = \"x>y\" c='&quot;' d e=\"\"/>", "img[a=1][b=x>y][c=\"][d=d][e=]{}"},
        {"<a href=/x?a=1&copy=2&amp;b='3>1", "a[href=/x?a=1&copy=2&b='3](1)"},
        {"<b style=font-family:'A B' x=1>", "b[style=font-family:'A B'][x=1]()"},
        {"<b x=\"1\" \">2<i y=\"3>4", "b[x=1][\"=\"](2i[y=3](4))"},
        {"ä😀&euro;\xFF", "ä😀€\uFFFD"},
    };
    for (const auto& [html, outline] : cases) {
        EXPECT_EQ(Outline(html), outline) << html;
        EXPECT_EQ(Outline(html, 1), outline) << html;
    }
}

TEST(Tokenizer, ReportsTheHeadAndTheAttributesOfBody) {
    TDTDparsing parser;
    EXPECT_EQ(parser.Title(), kProductName);
    parser.Feed(
        "<html dir=rtl><title>A <b>&amp;</head><meta http-equiv=Content-Type content=' text/html '>"
        "<base href=http://a/><body bgcolor=red>");
    EXPECT_EQ(parser.Title(), "A <b>&");
    EXPECT_EQ(parser.BaseHref(), "http://a/");
    EXPECT_EQ(parser.Body().FindAttr("BGCOLOR"), "red");
    EXPECT_EQ(parser.Body().FindAttr("dir"), "rtl");
    EXPECT_EQ(parser.TakeTokens().back().kind, Token::Kind::Update);
}

TEST(Tokenizer, CutsLongTextBetweenCharactersAndReferences) {
    for (const std::string_view word : {"word\r\n", "€", "&euro;"}) {
        const std::string outline = Outline("x" + Repeat(word, 40'000), 5'000);
        EXPECT_TRUE(outline == "x" + Repeat(word == "&euro;" ? "€" : word, 40'000)) << word;
    }
}

TEST(Tokenizer, KeepsTheTextBeyondItsLimits) {
    constexpr std::size_t kDepth = TDTDparsing::kMaxDepth;
    EXPECT_EQ(Outline(Repeat("<div>", 100'000) + "1<p>2</p>" + Repeat("</div>", 99'999) + "3</div>4"),
              "simplified:" + Repeat("div(", kDepth) + "1br{}2br{}" + Repeat(")", kDepth - 1) + "3)4");

    const std::string outline =
        Outline("<b>" + Repeat("<br>", TDTDparsing::kMaxNodes) + "1<td>2\n <script>x</script><p>3");
    EXPECT_TRUE(outline.starts_with("simplified:b(br{}"));
    EXPECT_TRUE(outline.ends_with("br{})div[style=white-space:pre-wrap](1 2\n3)"));
}

}
}
