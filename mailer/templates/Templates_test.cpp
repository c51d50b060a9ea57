#include <gmock/gmock.h>

#include <fstream>

#include "addrbook/AddressBooks.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "message/content/ContentLoader.h"
#include "message/content/Secrecy.h"
#include "store/accounts/AccountValues.h"
#include "support/TestStore.h"
#include "templates/EditorTemplate.h"
#include "templates/FilterTemplate.h"
#include "templates/HeaderValues.h"
#include "templates/MessagePages.h"
#include "templates/StoredTemplates.h"
#include "templates/TextNames.h"

namespace mailer::templates {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

constexpr std::string_view kOriginal =
    "From: \"Doe, John\" <john@x.y>\r\n"
    "To: \"Lee, Ann\" <ann@x.y>, Bob B. Stone <bob@x.y>\r\n"
    "Subject: Re[2]: re: Plans\r\n"
    "Message-ID: <1@x.y>\r\n"
    "X-Ticket: 42\r\n"
    "\r\n"
    "one\ntwo\nsee http://x.y/\nfour\n-- \nJohn\n";

struct Case {
    std::string text, expected;
};

struct Templates : TestStore {
    addrbook::AddressBooks books{test.files, test.context.dataFolder, test.clock};
    TemplateHelp help{.maker = {test.clock}, .store = &store, .books = &books};

    void SetUp() override {
        TestStore::SetUp();
        test.mainQueue.Drain();
        ann->Set(AccountProperty::FromName, "Ann Lee");
        ann->Set(AccountProperty::FromAddress, "ann@x.y");
    }
    Ref<TMsgContent> Load(std::string_view bytes) {
        Ref<TMsgContent> content = TMsgContentLoader().LoadFromMessage(ParseRFCMessage(std::string(bytes)));
        content->account = ann;
        return content;
    }
    TAccountTemplate Reply(std::string_view original = kOriginal) {
        TAccountTemplate processor(help);
        processor.SetContext(ann, Folders().Inbox()->Handle());
        processor.SetOriginal(Load(original), true);
        return processor;
    }
    void Check(std::initializer_list<Case> cases, std::string_view original = kOriginal) {
        for (const auto& [text, expected] : cases) EXPECT_EQ(Reply(original).Process(text), expected) << text;
    }
    std::string Put(const std::string& name, std::string_view bytes) {
        const std::filesystem::path file = test.folder / name;
        std::filesystem::create_directories(file.parent_path());
        std::ofstream(file, std::ios::binary) << bytes;
        return file;
    }
    void AddQuickTemplate(const std::string& handle, const std::string& text) {
        auto quick = std::make_unique<TQTemplate>();
        quick->Set(TQTemplate::kHandle, handle);
        quick->Set(TQTemplate::kText, text);
        ASSERT_TRUE(store.QuickTemplates(*ann).Add(std::move(quick)));
    }
};

TEST_F(Templates, Syntax) {
    Check({
        {"100%% 20% off, 5%-10% %", "100% 20% off, 5%-10% %"},
        {"http://x.y/my%20page/%C3%a9 %OSUBJEKT(\"%OSUBJ\")",
         "http://x.y/my%20page/%C3%a9 %OSUBJEKT(\"%OSUBJ\")"},
        {"https://x.y/No%C3%ABl/e%CC%81/%E3%82%AB/%ABle %C3%ABl",
         "https://x.y/No%C3%ABl/e%CC%81/%E3%82%AB/%ABle %C3%ABl"},
        {"<html width=100%><img src=a%20b.png>%IF:a:\"5% &lt; %XY='&lt;'\"",
         "<html width=100%><img src=a%20b.png>5% &lt; %XY=&#39;&lt;&#39;"},
        {"%!%OSUBJ%! %!x", "%OSUBJ %!x"},
        {"%OSUBJ%-\r\nx a%-\nb %%-\nc%+\nd", "Plansx ab %-\r\ncd"},
        {"%OSUBJ%- x %OSUBJ%-(x) %UPPER(a)%-b %XY%-(c)", "Plans x Plans(x) Ab %XY%-(c)"},
        {"<html>%OSUBJ%-<br>a%-</b></p>b%-c%+<br/>", "<html>Plans<br>a</b></p>b%-c<br/>"},
        {"%OSUBJ:x %OSUBJ%-x [%CURSOR%FILTERNAME%MSFREAD]", "Plans:x Plansx []"},
        {"%UPPER='it''s' %UPPER=<a>>b> %UPPER=plain, %UPPER( %LOWER(\"Q\") )", "IT'S A>B PLAIN, Q"},
        {"%PLAINTEXT=\"%OSUBJ\"", "%OSUBJ"},
        {"%TEXT(-1)%TEXT=-1\nend %UPPER=-2 to-", "John\r\nJohn\r\n\r\nend 2 TO"},
        {"%ONELINE a\n  b\n", "a b"},
        {"<html>%IF:\"<b>2</b>\"&gt;\"1\":\"%!<i>%!&lt;%OSUBJ\"", "<html><i>&lt;Plans"},
    });
}

TEST_F(Templates, Conditions) {
    Check({
        {"%IF:\"%SUBJ\":yes:no %IF:\"%OSUBJ\":yes", "no yes"},
        {"%IFN:10>9:yes:no %IF:10>9:yes:no", "yes no"},
        {"%IF:a=A:yes:no %IFCASE:a=A:yes:no %IF:a!=b:yes:no %IFN:2!>2:yes:no", "yes no yes yes"},
        {"%_op='='%IF:a:\"%_op\":no", "="},
        {"%IF:a=b:\"%_x='1'\":''[%_x]", "[]"},
        {"%IF:%OSUBJ=\"\":empty:full %IF:a=a:%OFROMFNAME:%OFROMLNAME", "full John"},
        {"%IF:a=b:x:%IF:%OSUBJ=Plans:%UPPER(y):n:.", "Y:."},
        {"%IF:a=a:%_x='1':%_x='2'[%_x] %IF:%_x=2:%_x='3':%_x='4'[%_x]", "[1] [4]"},
    });
}

TEST_F(Templates, QuoteNoHtmlThatWasDecryptedUnchecked) {
    const std::string html = "<b>a</b>", message = "Content-Type: text/html\r\n\r\n" + html,
                      field = std::string(kDecryptedField) + ": " + std::string(kSmimeName);
    const std::pair<std::string, std::string> cases[] = {
        {message, html},
        {field + "\r\n" + message, html},
        {field + std::string(kUncheckedSuffix) + "\r\n" + message, "a"},
    };
    for (const auto& [original, text] : cases) {
        TAccountTemplate processor = Reply(original);
        processor.state.keepRichText = processor.state.rawRichText = true;
        EXPECT_EQ(processor.Process("%TEXT"), text) << original;
    }
}

TEST_F(Templates, TextAfterAConditionStays) {
    for (const std::string after : {"!", "<b>", "=", ">", ":", "&", "!\r\nYour \"order\" <b>:"}) {
        Check({{"Dear %IF:\"%OSUBJ\":\"%OFROMFNAME\":\"you\"" + after, "Dear John" + after},
               {"%IF:a=b:\"x\":%IF:\"\":x:\"you\"" + after, "you" + after}});
        const std::string html = after == "&" ? "&amp; x" : after == "<b>" ? "</p><p>On" : after;
        Check({{"<html>%IF:\"%OSUBJ\":\"<i>%OFROMFNAME</i>\":\"you\"" + html, "<html>John" + html}});
    }
}

TEST_F(Templates, HeadersAndNames) {
    Check({
        {"%OFROMFNAME|%OFROMLNAME|%OTONAME(1)|%OTOFNAME(1)|%OTOADDR(5)",
         "John|Doe|Bob B. Stone|Bob B.|ann@x.y"},
        {"%TO=\"%OTO\"%TO=\"ANN@x.y, c@x.y\"%TOCOUNT %TOADDR(2)%TO=''[%TO]", "3 c@x.y[]"},
        {"%TO='%OFROMNAME <%OFROMADDR>'%CC='\"%OFROMNAME\" <a@b>'%TO|%CC",
         "\"Doe, John\" <john@x.y>|\"Doe, John\" <a@b>"},
        {"%RECOUNT|%ORECOUNT|%SUBJ=\"%OFULLSUBJ\"%SUBJ|%SINGLERE%FULLSUBJ",
         "Re[4]: |Re[3]: |Plans|Re: Plans"},
        {"%ADDHEADER(X-A,1)%ADDHEADER(x-a,2)%HEADER(X-A) %OHEADER(x-ticket) %OMSGID %OHDRSUBJ",
         "1 2 42 <1@x.y> Re[2]: re: Plans"},
        {"%FROM %ACCOUNTNAME %FOLDERNAME %FOLDERFROMADDR %FOLDERMESSAGESTOTAL(Sent)",
         "Ann Lee <ann@x.y> Ann Inbox ann@x.y 0"},
    });
}

TEST_F(Templates, FirstAndLastNames) {
    for (const auto& [name, first, last] : {std::tuple("Martin King, Jr.", "Martin", "King"),
                                            {"King, Martin", "Martin", "King"},
                                            {"van der Berg, Jan", "Jan", "van der Berg"},
                                            {"King, Martin, Ph.D.", "Martin", "King"},
                                            {"Acme Tools, Inc.", "Acme", "Tools"},
                                            {"Bob Smith, CPA, MBA", "Bob", "Smith"},
                                            {"Émile Zola, ACME GmbH", "Émile", "Zola"},
                                            {"García Márquez, Gabriel", "Gabriel", "García Márquez"},
                                            {"De Vries, J.P.", "J.P.", "De Vries"},
                                            {"De Vries, JP", "JP", "De Vries"},
                                            {"Smith, John Q. MD", "John Q.", "Smith"},
                                            {"DE VRIES, JAN", "JAN", "DE VRIES"},
                                            {"King,", "King", ""},
                                            {"Hanna Weiß via garden-list", "Hanna", "Weiß"},
                                            {"'Hanna Weiß' via Gardeners", "Hanna", "Weiß"},
                                            {"Weiß, Hanna via garden-list", "Hanna", "Weiß"},
                                            {"Clara Via Torres", "Clara Via", "Torres"}}) {
        const std::string list = '"' + std::string(name) + "\" <a@x.y>";
        EXPECT_EQ(GetAddressPart(list, AddressPart::FirstName), first) << name;
        EXPECT_EQ(GetAddressPart(list, AddressPart::LastName), last) << name;
    }
}

TEST_F(Templates, TextFunctions) {
    Check({
        {"%QUOTESTYLE=IL%QUOTES", "D> one\r\nD> two\r\nD> see http://x.y/\r\nD> four\r\n"},
        {"%TEXT(1L)|%TEXT=\"-1\"", "one\r\nsee http://x.y/\r\n|John\r\n"},
        {"%SETPATTREGEXP=\"^(t)(\\w+)$\"%REGEXPBLINDMATCH=\"%TEXT\"%SUBPATT(2) %REGEXPTEXT=\"ONE.TWO\"",
         "wo one\r\ntwo"},
        {"%SETPATTREGEXP=a%UPPER=\"%SETPATTREGEXP=b\"%REGEXPMATCH=ba", "a"},
        {"%CALC=\"2*(3+4)\" %UCFIRST=élan %RANDOMNUMBER(1) %VALIDFILECHARS('a/b.','-') %VALIDFILECHARS=con",
         "14 Élan 0 a-b- #con"},
        {"%WRAPPED(10,'aaa bbb ccc ddd')%NEWLINE(2)%ATTACHMENTS", "aaa bbb\r\nccc ddd\r\n\r\n<none>"},
    });
    Check({{"%QUOTES", "> before\r\n> after"}},
          "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nbefore\r\n--b\r\n"
          "Content-Disposition: attachment\r\n\r\nfile\r\n--b\r\n\r\nafter\r\n--b--\r\n");
    // Some servers put a notice before the text.
    Check({{"%QUOTES", "> notice\r\n> text"}},
          "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nnotice\r\n--b\r\n"
          "Content-Type: multipart/alternative; boundary=a\r\n\r\n--a\r\n\r\ntext\r\n--a\r\n"
          "Content-Type: text/html\r\n\r\n<p>text\r\n--a--\r\n--b--\r\n");
    // In some invitations, the versions of the text are one version of the whole.
    Check({{"%QUOTES", "> notice\r\n> text"}},
          "Content-Type: multipart/mixed; boundary=m\r\n\r\n--m\r\n\r\nnotice\r\n--m\r\n"
          "Content-Type: multipart/alternative; boundary=b\r\n\r\n--b\r\n"
          "Content-Type: multipart/alternative; boundary=a\r\n\r\n--a\r\n\r\ntext\r\n--a\r\n"
          "Content-Type: text/html\r\n\r\n<p>text\r\n--a--\r\n--b\r\n"
          "Content-Type: text/calendar\r\n\r\nBEGIN:VCALENDAR\r\n--b--\r\n--m--\r\n");
    EXPECT_THAT(Reply().Process("%REGEXPTEXT='('"), HasSubstr(" *** Error: "));
    Check({{"%REGEXPTEXT='(a+)+$'.", "."}}, "Subject: x\r\n\r\n" + std::string(5000, 'a') + "b");
}

TEST_F(Templates, Dates) {
    test.clock.Set(FromLocal(2026y / 3 / 5, 14h + 7min + 9s));
    Check({
        {"%DATEEN, %TIMELONGEN", "Thursday, March 5, 2026, 2:07:09 PM"},
        {"%DATE=\"dd.mm.YYYY hh:mm 'h' h\" %TIME=\"h:nn am/pm\"", "05.03.2026 14:07 h 14 2:07 pm"},
        {"%DATE('dddd d MMMM', ' De ')", "Donnerstag 5 März"},
        {"%ODATE=yyyy", "2026"},
    });
    Check({{"%ODATE=yyyy", "1999"}}, "Date: 15 Jun 1999 12:00:00 +0000\r\n\r\n");
    EXPECT_EQ(TTemplateProcessor(help).Process("[%ODATE%ORCVTIME]%OTIME=yyyy"), "[]2026");
}

TEST_F(Templates, FilesAndCookies) {
    const std::string folder = test.folder.Path();
    Put("a.txt", "%OSUBJ\n");
    Put("b.txt", std::string_view("\xFF\xFE"
                                  "b\0",
                                  4));
    Put("cookie", "\n#" + Put("other", "##a\\nb") + "\n");
    Check({
        {"%PUT='" + folder + "\\*.TXT'", "%OSUBJ\r\nb"},
        {"%INCLUDE='" + folder + "/a.txt'", "Plans\r\n"},
        {"%COOKIE='" + folder + "/cookie'", "#a\r\nb"},
        {"%ATTACH('" + folder + "/*.txt','" + folder + "/a.txt')%ATTACHMENTS(,'\\n') %ATTACHSIZE(1)",
         "a.txt\r\nb.txt 4"},
        {"%ATTACH=missing", "Cannot find file missing"},
    });
    EXPECT_THAT(Reply().Process("%PUT='/dev/zero'"), HasSubstr(" < /dev/zero ("));
}

TEST_F(Templates, QuickTemplatesAndSignatures) {
    AddQuickTemplate("hi", "Hi %_1%_2\r\n");
    AddQuickTemplate("sig", "%ISSIGNATURE%FROMNAME");
    AddQuickTemplate("rich", "<html><body><b>%_1</b></body></html>");
    Check({
        {"%QT(HI,'%OFROMFNAME','!') %QT=none", "Hi John! Cannot find a quick template \"none\""},
        {"%QT(sig)%-\na\n-- \nold", "a\r\n-- \r\nAnn Lee"},
        {"%QT=sig%TEXT='-2'end", "-- \r\nJohn\r\nend\r\n-- \r\nAnn Lee"},
        {"%QT(sig)%-\n-- \n%TEXT=1", "-- \r\none\r\n-- \r\nAnn Lee"},
        {"<html>%QT(rich,'&lt;')", "<html><b>&lt;</b>"},
        {"%QT(rich,'<x>')", "<x>"},
    });
}

TEST_F(Templates, VariablesOfTheAccountAndCommonFolders) {
    ASSERT_TRUE(TDCVariableContainer(ann).SetValue("Ticket", "%CALC(7)"));
    ASSERT_TRUE(store.Folders(store.Root()).Add(store.Folders(store.Root()).Root(), "Shared"));
    Check({{"%EXVAR(' ticket ')%EXVAR(none)", "%CALC(7)"},
           {"%FOLDER=Shared%FOLDERNAME %FROMADDR", "Shared ann@x.y"}});
}

TEST_F(Templates, TextOfAMessageIsData) {
    const std::string secret = Put("secret", "SECRET");
    const std::string attack = "%PUT='" + secret + "' %ATTACHFILE='" + secret + "' %CALC(1) %!<b>%!";
    const std::string original = "From: \"" + attack + "\" <a@b>\r\nSubject: " + attack + "\r\n\r\n" + attack;
    AddQuickTemplate("echo", "%_1");
    const std::string included = Put("included", "%OSUBJ");
    for (const std::string& text : {std::string("%OSUBJ"), std::string("%TEXT"), std::string("%OFROMNAME"),
                                    std::string("%_a=\"%TEXT\"%_a"), std::string("%QT(echo,%OSUBJ)"),
                                    std::string("%IF:a:\"%OSUBJ\""), "%INCLUDE='" + included + "'"}) {
        TAccountTemplate processor = Reply(original);
        EXPECT_EQ(processor.Process(text), attack) << text;
        EXPECT_THAT(processor.Process("<html>" + text), EndsWith("&#39; %CALC(1) %!&lt;b&gt;%!")) << text;
        EXPECT_THAT(processor.Process("%CALC=\"%OSUBJ\"%QUOTES"), Not(HasSubstr("SECRET")));
        EXPECT_TRUE(processor.state.attachments.empty());
    }
}

TEST_F(Templates, AMessageChoosesNoFileAndAddsNoHeader) {
    Put("secret", "SECRET");
    Put("public/faq", "FAQ");
    const std::string folder = test.folder / "public";
    for (const std::string subject : {"../secret", "..\\secret", "*", "faq"}) {
        TAccountTemplate processor = Reply("Subject: " + subject + "\r\n\r\n");
        const std::string text =
            processor.Process("%_f=\"" + folder + "/%LOWER(%OSUBJ)\"%PUT=%_f%ATTACH=%_f");
        EXPECT_THAT(text, Not(HasSubstr("SECRET")));
        EXPECT_EQ(processor.state.attachments.size(), subject == "faq" ? 1u : 0u) << subject;
    }

    TAccountTemplate processor = Reply(
        "Reply-To: \"/etc/passwd\" <FILE>, a@b (=?utf-8?q?=29=2C=22/x=22=3CFILE=3E=28?=)\r\n"
        "\r\n/etc/passwd <FILE>,\r\nBcc: spy@x.y");
    processor.Process(
        "%TO=\"Friends <LIST>, %OHEADER(Reply-To)\"%CC=\"%TEXT(1)\"%HDRX=\"%TEXT\"%SETHEADER(\"%TEXT\",v)");
    std::vector<std::string> addresses;
    for (const TRFCAddressItem& item : TRFCAddressList(processor.GetHeader("To")))
        addresses.push_back(item.GetAddress());
    EXPECT_THAT(addresses, ElementsAre("LIST", "a@b"));
    EXPECT_EQ(processor.GetHeader("Cc"), "");
    EXPECT_EQ(processor.GetHeader("X"), "/etc/passwd <FILE>, Bcc: spy@x.y");
    for (const auto& [name, value] : processor.state.headers) EXPECT_THAT(name, Not(HasSubstr("passwd")));
}

TEST_F(Templates, LimitsLeaveAnErrorAndGoOn) {
    const std::string loop = test.folder / "loop";
    Put("loop", "#" + loop);
    AddQuickTemplate("twice", "%QT=twice%QT=twice");
    std::string nested, doubling = "%_a='" + std::string(1 << 20, 'x') + "'";
    for (int i = 0; i < 10'000; ++i) nested += "%UPPER(";
    for (int i = 0; i < 12; ++i) doubling += "%_a='%_a%_a'";
    const std::string tooDeep = GetLng(NamedText::TemplateNestedTooDeeply),
                      tooLarge = GetLng(NamedText::TemplateTooLarge);
    for (const auto& [text, error] :
         {Case{"%COOKIE='" + loop + "'", tooDeep}, Case{"%QT(twice)", tooLarge},
          Case{nested + std::string(10'000, ')'), tooDeep}, Case{doubling + "%_a", tooLarge}}) {
        const std::string result = Reply().Process(text + ";%OSUBJ");
        EXPECT_TRUE(result.find(error) != result.npos && result.ends_with("Plans")) << text.substr(0, 30);
    }
}

TEST_F(Templates, ContactsAndFolderIdentity) {
    ASSERT_TRUE(books.DefaultBook()->AddItem({"Annie Lee", "ann@x.y"}));
    Folders().Inbox()->Set(FolderProperty::FromAddress, "list@x.y");
    Check({
        {"%ABOTOFNAME %ABOTOCITY=nowhere %ABOFROMNAME=stranger %ABOTOEMAIL(2,none)",
         "Annie nowhere stranger none"},
        {"%EMAILPRESENTINAB='ann@x.y' %FROM", "1 Ann Lee <list@x.y>"},
    });
    TTAddressItemTemplate processor(help);
    processor.SetAddressItem(books.FindItemByAddress("ann@x.y"));
    processor.SetMessage(
        MakeRef<TMailMessage>(0u, MessageRecord{.flags = MessageFlag::Flagged}, TStringContainer()));
    EXPECT_EQ(processor.Process("%ABNAME %ABHASPHOTO [%MSFREAD|%MSFFLAGGED]"), "Annie Lee 0 [|1]");
}

TEST_F(Templates, APreviewHasNoEffects) {
    std::string clipboard = "old";
    help.getClipboard = [&] { return clipboard; };
    help.setClipboard = [&](const std::string& text) { clipboard = text; };
    TTemplateProcessor processor(help);
    processor.SetPreview(true);
    EXPECT_EQ(processor.Process("%SETCLIPBOARD=new%CLIPBOARD"), "old");
    EXPECT_THAT(processor.SkippedEffects(), ElementsAre("SETCLIPBOARD"));
    processor.SetPreview(false);
    EXPECT_EQ(processor.Process("%SETCLIPBOARD=new%QCLIPBOARD"), "> new");
}

TEST_F(Templates, RulesGetSafeFileNames) {
    struct : RuleValues {
        std::string GetRuleName() const override { return "a/b"; }
        std::string GetRuleTag() const override { return ".."; }
        std::string GetUserParameter(std::string_view) const override { return parameter; }
        void SetUserParameter(std::string_view, std::string_view value) override { parameter = value; }
        std::string GetMatchResult(std::size_t) const override { return "%OSUBJ"; }
        std::string parameter;
    } rule;
    TFilterTemplate processor(help, Load(kOriginal), rule);
    EXPECT_EQ(processor.Process("/x/%FILTERNAME/%FILTERTAG/%FROMADDR", SafePathElement),
              "/x/a_b/__/john@x.y");
    EXPECT_EQ(processor.Process("%SETUSERPARAM(p,%FILTERRESULTS)%USERPARAMS(p)"), "%OSUBJ");
}

struct FakeEditor : TemplateEditor {
    Snapshot GetSnapshot() override { return snapshot; }
    void SetHeader(std::string_view name, std::string_view value) override {
        snapshot.headers[std::string(name)] = value;
    }
    void AttachFile(const std::filesystem::path& file) override { calls.push_back(file.filename()); }
    Ref<TAttach> AttachCard(const Ref<TAttach>& card) override {
        const Ref<TAttach> attached = card ? card : MakeRef<TAttach>(BodyOfBytes({}), Origin::ChosenFile);
        if (!card) attached->fileName = "card.vcf";
        calls.push_back("+" + attached->fileName);
        snapshot.attachments.push_back({attached->fileName});
        return attached;
    }
    void DetachCard(const TAttach& card, bool) override {
        calls.push_back("-" + card.fileName);
        std::erase_if(snapshot.attachments,
                      [&](const TemplateAttachment& each) { return each.name == card.fileName; });
    }
    void SetQuotePrefix(std::string_view) override {}
    void SetOption(Option option, bool isOn) override {
        calls.push_back(std::to_string(int(option)) + (isOn ? "+" : "-"));
    }
    void SetPgpMime(PgpMime) override {}
    void SetPriority(int) override {}
    void SetCharset(std::string_view) override {}
    void SetDelay(std::string_view) override {}
    void SetAccount(TUser&) override {}
    void AskForAccount(std::string_view reason) override { calls.emplace_back(reason); }
    void SetLanguage(std::string_view language) override { calls.emplace_back(language); }

    Snapshot snapshot;
    std::vector<std::string> calls;
};

TEST_F(Templates, AppliesToAnEditor) {
    FakeEditor editor;
    editor.snapshot.account = ann;
    editor.snapshot.original = Load("Subject: x\r\n\r\na\x01z");
    TEditorTemplate processor(help, editor);
    const auto applied = processor.Apply(
        "%QUOTES%CURSOR!%NOSPLIT%LANGUAGE=de%ATTACH='" + Put("f", "") + "'%MODIFYONCE=to%TO='a@b'", true);
    EXPECT_EQ(applied.text, "> az!");
    EXPECT_EQ(applied.cursor, 4u);
    EXPECT_THAT(editor.calls, ElementsAre("0-", "de", "f"));

    editor.calls.clear();
    ASSERT_TRUE(books.DefaultBook()->AddItem({"Annie Lee", "ann@x.y"}));
    processor.Apply("%ATTACHVCARD%ATTACHVCARD='annie lee'", true);
    EXPECT_EQ(processor.Apply("%ATTACHVCARD='Annie Lee'%DETACHVCARD%ATTACHMENTS", false).text,
              "Annie Lee.vcf");
    EXPECT_THAT(editor.calls, ElementsAre("+card.vcf", "+Annie Lee.vcf", "-card.vcf"));
    editor.calls.clear();
    EXPECT_EQ(processor.Apply("%ATTACHMENTS", false).text, "<none>");
    EXPECT_THAT(editor.calls, ElementsAre("-Annie Lee.vcf"));

    editor.snapshot.original->selection = {.text = "chosen"};
    EXPECT_EQ(processor.Apply("%TO='c@d'%QUOTES", false).text, "> chosen");
    EXPECT_EQ(editor.snapshot.headers["To"], "a@b");

    std::string cookies;
    for (int i = 0; i < 1000; ++i) cookies += std::to_string(i) + "\n";
    ann->Set(AccountProperty::Cookies, cookies);
    const std::string first = processor.Apply("%COOKIE %COOKIE", true).text;
    EXPECT_EQ(processor.Apply("%COOKIE %COOKIE", false).text, first);

    editor.snapshot.original =
        Load("Content-Type: text/html\r\n\r\n<body><img alt='>' SRC=/etc/passwd><img src='cid:1'>");
    processor.SetRichExtender(std::make_unique<TTemplateRichTextExtenderHtmlRtf>(true));
    const auto rich = processor.Apply("ab%QUOTES", true);
    ASSERT_EQ(rich.richParts.size(), 1u);
    EXPECT_EQ(rich.richParts[0].offset, 2u);
    EXPECT_THAT(rich.richParts[0].html, HasSubstr("SRC=\"\"><img src='cid:1'>"));
    // The user chooses HTML after the template has made a plain text.
    processor.SetRichExtender(nullptr);
    EXPECT_TRUE(processor.Apply("%QUOTES", true).richParts.empty());
    processor.SetRichExtender(std::make_unique<TTemplateRichTextExtenderHtmlRtf>(true));
    EXPECT_EQ(processor.Apply("%QUOTES", false).richParts.size(), 1u);

    // An attached page is no version of the letter.
    for (const char* original :
         {"Content-Type: multipart/mixed; boundary=m\r\n\r\n--m\r\n\r\nletter\r\n--m\r\n"
          "Content-Type: text/html; name=a.html\r\n\r\n<p>page\r\n--m--\r\n",
          "\r\nletter\r\nbegin 644 a.html\r\n#0V%T\r\n`\r\nend\r\n"}) {
        editor.snapshot.original = Load(original);
        EXPECT_THAT(processor.Apply("%QUOTES", false).text, HasSubstr("letter")) << original;
    }

    // Some programs cut the HTML version around files.
    editor.snapshot.original = Load(
        "Content-Type: multipart/alternative; boundary=a\r\n\r\n--a\r\n\r\none, two\r\n--a\r\n"
        "Content-Type: multipart/mixed; boundary=m\r\n\r\n--m\r\nContent-Type: text/html\r\n\r\n<p>one\r\n"
        "--m\r\nContent-Type: application/pdf\r\n\r\nPDF\r\n--m\r\nContent-Type: text/html\r\n\r\n"
        "<body><p>two</body>\r\n--m--\r\n--a--\r\n");
    const auto whole = processor.Apply("%QUOTES", false);
    ASSERT_EQ(whole.richParts.size(), 1u);
    EXPECT_THAT(whole.richParts[0].html, AllOf(HasSubstr("one"), HasSubstr("two")));
}

TEST_F(Templates, SavesMessages) {
    std::string bytes;
    StringOutput output(bytes);
    ASSERT_TRUE(RenderWithSaveTemplate(Load(kOriginal), output,
                                       {.templateText = "%FROMLNAME", .charset = "*"}, help));
    EXPECT_EQ(bytes, std::string("\xFF\xFE"
                                 "D\0o\0e\0",
                                 8));
    bytes.clear();
    ASSERT_TRUE(RenderWithSaveTemplate(Load(kOriginal), output, {.charset = "utf-8"}, help));
    EXPECT_THAT(bytes, HasSubstr("Subject: Re[2]: re: Plans\r\nAttachments: <none>\r\n\r\none\r\n"));

    for (const auto& [charset, expected] : {std::pair("iso-8859-1", "\xE4\xF6"), std::pair("utf-16", "äö")}) {
        bytes.clear();
        const std::string text = std::string("%CHARSET=\"") + charset + "\"ö";
        ASSERT_TRUE(RenderWithSaveTemplate(Load(kOriginal), output,
                                           {.templateText = text, .charset = "utf-8", .heading = "ä"}, help));
        EXPECT_EQ(bytes, expected);
    }
}

}
}
