/*
 * Tests forms from the value lists they use to the message that a submission produces. Products
 * and Order build samples whose accents, quotes and line breaks are hard to store, and most checks
 * write such a sample, read it back and compare. The later tests share the Submitting fixture:
 * they change its card, template, trust or recipients and then call Submit, which runs the whole
 * path from initial values to the finished message. Submit returns the message or the error as
 * text, so one search can show both what arrived and what must not appear.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "cardfile/ListStore.h"
#include "cardfile/Submission.h"
#include "core/StoredFiles.h"
#include "store/accounts/AccountValues.h"
#include "support/TestData.h"
#include "support/TestStore.h"

namespace mailer::cardfile {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Type = TCardFileParam::Type;

// Lets the samples show the separator of the list texts, a no-break space, as a visible bar.
std::string Tokens(std::string text) { return ReplaceAll(std::move(text), "|", kNbsp); }

// The first text describes the list and its fields code and price. The second holds the cells
// column by column: voilà and b are the codes, 1 and 2 the prices, so row 0 is voilà and 1.
TListData Products() {
    return TListData::FromTexts(Tokens("goods|à la carte|shop|no|0|2|code|50|60|price|70|80|"),
                                Tokens("2|2|voilà|b|1|2|"));
}

TEST(ValueList, SplitsAtTheCharacterAndSurvivesTransfer) {
    TListData list = Products();
    EXPECT_EQ(list.info, "à la carte");
    EXPECT_THAT(list.GetRow(0), ElementsAre("voilà", "1"));
    // Cells come in the order asked for, ignoring case, and an unknown column leaves an empty
    // cell. Row 1 holds b and 2, which gives 2, nothing, b.
    EXPECT_EQ(list.RowText(1, "PRICE,none,code"), Tokens("2||b|"));
    // The filter finds a part of a cell and ignores case for accented letters too. If nothing
    // matches, it returns all rows instead of none.
    EXPECT_THAT(list.FilterRows("OILÀ"), ElementsAre(0));
    EXPECT_THAT(list.FilterRows("zzz"), ElementsAre(0, 1));
    // The empty list in the middle is dropped by the transfer, so three lists go in and two come
    // out.
    EXPECT_THAT(DecodeTransferText(EncodeTransferText({list, {}, list})), ElementsAre(list, list));

    // A separator or line break inside a cell would shift all cells after it, so both become
    // blanks.
    list.fields[0].values[0] = Tokens("a|b\nc");
    EXPECT_THAT(DecodeTransferText(EncodeTransferText({list}))[0].GetRow(0), ElementsAre("a b c", "1"));
    // The texts claim counts of 999999999 but hold a single name and a single cell. The result
    // must stay small whatever the counts say.
    const TListData greedy =
        TListData::FromTexts(Tokens("x|||Yes|9|999999999|a|"), Tokens("999999999|999999999|a|"));
    EXPECT_FALSE(greedy.isReadOnly);
    EXPECT_LT(greedy.fields.size() * greedy.RowCount(), 1000u);
}

TEST(ValueList, TheStoreAddsRewritesImportsAndReportsErrors) {
    const TestFolder folder;
    PlainFiles files;
    // Each call makes a new store object, so every step sees only what the one before it left in
    // the files.
    const auto open = [&] { return TListDataIO(files, folder / ""); };
    // The second key contains brackets and an equals sign, which have a meaning of their own in an
    // INI file.
    const std::vector<TListData> two{Products(), {.key = {"[x]=", ""}}};
    ASSERT_TRUE(open().WriteLists({&two[0], 1}));
    // Taken while only the first list is stored. The import further down must bring back exactly
    // this state.
    const std::string backup = *files.Read(folder / "ListData.INI");
    ASSERT_TRUE(open().WriteLists(two));
    EXPECT_EQ(open().LoadAll(), two);
    // Rewrite replaces the whole store, unlike WriteLists: the first list is gone afterwards,
    // though it was not mentioned.
    ASSERT_TRUE(open().Rewrite({&two[1], 1}));
    EXPECT_TRUE(open().LoadList(two[0].key).IsEmpty());
    ASSERT_TRUE(open().ImportFile(backup));
    EXPECT_THAT(open().LoadAll(), ElementsAre(two[0]));
    // A path below a regular file cannot be created, which forces the write to fail.
    EXPECT_FALSE(TListDataIO(files, folder / "ListData.INI" / "below").Rewrite(two));
}

// The Cyrillic name and template do not fit into windows-1252, the charset of the page, so they
// survive only if they are written independently of it.
TCardFile Order() {
    TCardFile card{.name = "Заказ",
                   .issuer = "Ann <ann@example.org>",
                   .readers = "bob@example.org",
                   .rawHtml = "<p>Größe</p>\r\n",
                   .charset = "windows-1252",
                   .outputType = OutputType::Html,
                   .attachForm = AttachForm::Never,
                   .usesTemplate = true,
                   .confirmsReceipt = true,
                   .templateText = "Итого: %TEXT ",
                   .allowedRecipients = {"a@x.org, b@x.org", "c@x.org"},
                   .variableScope = "shop",
                   .lists = Tokens("goods|shop|")};
    // The reader collects parameters by folded name, which puts a before Maß. The round trip is
    // therefore equal only if SetParameters brings both cards into the same order.
    card.SetParameters({{.name = "Maß",
                         .type = Type::Numeric,
                         .isMandatory = true,
                         .hasMinimum = true,
                         .minimum = "1.5",
                         .defaultValue = "a \"b\" \\ ü",
                         .defaultTemplate = "%DATE\r\nü"},
                        {.name = "a",
                         .isExternal = true,
                         .hasCrossLink = true,
                         .saves = true,
                         .saveTo = "v",
                         .expression = "a+1"}});
    return card;
}

TEST(CardFile, ReadsBackWhatItWrote) {
    TCardFile card = Order();
    const std::string text = card.WritePlainMessage();
    EXPECT_THAT(text,
                testing::StartsWith(
                    "From: ann@example.org\r\nTo: bob@example.org\r\nContent-type: multipart/x-cardfile;"));
    // In windows-1252 ö is the byte F6 and ß is DF, which shows that the page was encoded in the
    // charset of the card.
    EXPECT_THAT(text, HasSubstr("format=html; charset=\"windows-1252\"\r\nContent-transfer-encoding: "
                                "quoted-printable\r\n\r\n<p>Gr=F6=DFe"));
    EXPECT_THAT(text,
                HasSubstr("; \r\n format=\"numeric\"; \r\n min=\"1.5\";\r\n mandatory=yes; \r\n default="));
    EXPECT_EQ(LoadCardFile(text)->card.parameters, card.parameters);
    EXPECT_EQ(LoadCardFile(text)->card, card);

    // The page names koi8-r itself, so the lone byte C1 must come back as it is instead of being
    // decoded by the charset of the card.
    card.rawHtml = "<META http-equiv=x content='text/html; charset=koi8-r'>\xC1";
    EXPECT_EQ(LoadCardFile(card.WritePlainMessage())->card, card);
    // Even an empty card must write at least one form part, or the reader would refuse it as it
    // does the plain letter below.
    EXPECT_EQ(LoadCardFile(TCardFile().WritePlainMessage())->card, TCardFile());
    EXPECT_FALSE(LoadCardFile("Subject: a letter\r\n\r\ntext"));
}

// Each part brings its own headers and the blank line after them. Nested calls need different
// boundaries, or the inner end would close the outer message.
std::string Multipart(const std::string& type, const std::string& boundary,
                      const std::vector<std::string>& parts) {
    std::string text = "Content-Type: multipart/" + type + "; boundary=" + boundary + "\r\n\r\n";
    for (const std::string& part : parts) text += "--" + boundary + "\r\n" + part + "\r\n";
    return text + "--" + boundary + "--\r\n";
}

TEST(CardFile, ReadsOptionsAndParametersTolerantly) {
    const TCardFile card =
        LoadCardFile(
            Multipart(
                "x-cardfile", "b",
                {"Content-Type: application/cardfile-options\r\n\r\nsign: ON\r\nEncrypt: "
                 "true\r\nTemplate:1\r\nAttach-Form: ?",
                 "Content-Type: application/x-cardfile-parameter; name=N; mandatory=yes\r\n\r\n",
                 "Content-Type: application/x-cardfile-parameter; name=n; format=NUMERIC; min=abc\r\n\r\n",
                 "Content-Type: application/x-cardfile-parameter\r\n\r\n"}))
            ->card;
    // "ON" counts as yes in any case, but "true" does not, so only signing is set. The missing
    // blank in "Template:1" does no harm.
    EXPECT_EQ(card.outputProtection, Protection{.sign = true});
    EXPECT_TRUE(card.usesTemplate);
    // N and n are one parameter. The second part replaces the attributes of the first, so
    // mandatory is lost, and the part without a name is dropped.
    EXPECT_THAT(card.parameters,
                ElementsAre(TCardFileParam{.name = "N", .type = Type::Numeric, .minimum = "abc"}));
}

TEST(CardFile, ReadsOnlyTheSignedPartOfASignedForm) {
    struct Signature : TMailSecurityObject {
        std::string GetTitle() const override { return {}; }
        SignatureState GetSignatureState() const override { return SignatureState::Valid; }
    };
    struct Verifier : SecurePartDecoder {
        // The first part of multipart/signed is the signed content. It is cut out of the raw
        // message by its offset and size, and parsed as a message of its own.
        std::optional<Answer> Open(const Request& request) override {
            const TRFCMessagePart part = request.part.GetPart(0);
            return Answer{MakeRef<Signature>(),
                          ParseRFCMessage(*ReadAll(*request.message.Raw(part.Offset(), part.Size())))};
        }
    } verifier;
    // The options part stands outside the signed one, where anybody could have put it, so its
    // recipient must not reach the form.
    const std::string text =
        Multipart("mixed", "o",
                  {"Content-Type: application/x-cardfile-options\r\n\r\nAllowed-Recipient: evil@x.org",
                   Multipart("signed", "s", {Order().WritePlainMessage(), "\r\nsignature"})});
    const Result<LoadedCardFile> loaded = LoadCardFile(text, &verifier);
    EXPECT_EQ(loaded->card.allowedRecipients, Order().allowedRecipients);
    EXPECT_EQ(loaded->signatures.size(), 1u);
    // Without a decoder the form is refused. Falling back to the unsigned options would hide that
    // the signed part was not read.
    EXPECT_FALSE(LoadCardFile(text));
}

TEST(FormValues, AreCalculatedAndChecked) {
    // Covers a field inside a comment, which must not count, both kinds of quotes around ROWNUM,
    // and a value joined from an entity and a literal section.
    const FormValues fields = ParseValuesXml(
        "<?xml version='1.0'?><f><!-- <q>9</q> --><q ROWNUM=\"1\" >1</q><q ROWNUM='2'>x</q><q "
        "ROWNUM='3'>2.5</q><t>a&amp;<![CDATA[<b>]]></t><pi>3.14159</pi></f>");
    EXPECT_EQ(fields.Get("T"), "a&<b>");
    // The column q holds 1, x and 2.5, and x counts as 0. The sum is therefore 3.5, the count 3,
    // and the maximum less the minimum is 2.5, which is cut to 2 and not rounded. Nine decimals
    // are out of range and change nothing.
    for (const auto& [expression, decimals, result] : {std::tuple("summ(q)", "", "3.5"),
                                                       {"COUNT(q)*2+1", "2", "7.00"},
                                                       {"pi", "2", "3.14"},
                                                       {"max(q)-min(q)", "0", "2"},
                                                       {"middle(none)", "", "0"},
                                                       {"pi", "9", "3.14159"}})
        EXPECT_EQ(
            CalculateField({.hasDecimals = *decimals != 0, .expression = expression, .decimals = decimals},
                           fields),
            result);
    // Neither the plus sign nor %20 is decoded.
    EXPECT_EQ(ParseValuesText("a=1+%20&b=&c=").Get("a"), "1+%20");

    TCardFileParam number{
        .type = Type::Numeric, .hasMinimum = true, .hasMaximum = true, .minimum = "10", .maximum = "20"};
    // Bounds are inclusive, so +2e1, which is 20, passes. An empty line between two numbers is an
    // error, while empty lines at the end are ignored.
    for (const auto& [value, problem] : {std::pair("", " numeric value"),
                                         {"12,5", " numeric value"},
                                         {"nan", " numeric value"},
                                         {"9.5", " minimum 10"},
                                         {"+2e1", ""},
                                         {"11\r\n\r\n12\r\n", " numeric value"},
                                         {"11\r\n\r\n\r\n", ""},
                                         {"11\r\n21\r\n", " maximum 20"}})
        EXPECT_EQ(CheckValue(number, value), problem) << value;
    // The check for an empty value comes first, so a blank is reported as missing and not as a bad
    // number.
    number.isMandatory = true;
    EXPECT_EQ(CheckValue(number, " "), " empty edit");
}

TEST(Output, HasThreeFormats) {
    const TSubmissionContext context{.values = {{"a", "ä   <b"},
                                                {.name = "f", .text = "/x", .isFile = true},
                                                {"m", "x\r\ny", true},
                                                {"n", ""},
                                                {"r", "x\r\ny\r\n"}},
                                     .charset = "windows-1252"};
    // The file f is left out. In windows-1252 ä becomes %E4, and an empty field keeps its name.
    EXPECT_EQ(context.GetRfcData(), "a=%E4+++%3Cb&m=x%0D%0Ay&n=&r=x%0D%0Ay%0D%0A");
    // The middle one of three blanks becomes a no-break space, so that the run does not collapse.
    EXPECT_THAT(context.GetXmlData(),
                testing::StartsWith(
                    Tokens("<form>\r\n<param name=\"a\" value=\"ä | &lt;b\"/>\r\n<param name=\"m\"")));
    // The value m, marked by its third member, keeps its line break in one element, whereas r is
    // split into numbered rows. The line end that closes r adds no third row.
    EXPECT_THAT(context.GetXmlElements(2),
                testing::EndsWith("  <m>x\r\ny</m>\r\n  <n xsi:nil=\"true\"></n>\r\n  <r ROWNUM=\"1\" "
                                  ">x</r>\r\n  <r ROWNUM=\"2\" >y</r>\r\n"));
}

// Runs a submission as a user would, with a stored account and a clipboard that holds a secret.
// Tests change the members first and then call Submit, as often as they need.
struct Submitting : TestStore {
    // Fills the form with its initial values, and returns the text of the message or of the error.
    std::string Submit() {
        test.context.mainQueue.Drain(); // Makes this the main thread.
        submission.account = ann;
        FormValues fields;
        for (const TCardFileParam& parameter : card.parameters) {
            const std::string value = submission.GetInitialValue(parameter.name);
            // Puts the path of the secret file into the empty field preset, as if the page had
            // filled it in. A path that gets there this way must not be enough to attach the file.
            fields.Set(parameter.name, value.empty() && parameter.name == "preset" ? secret.string() : value);
        }
        const TSubmissionContext context = submission.Collect(fields).context;
        EXPECT_TRUE(submission.SaveVariables(context));
        TCardFileOutMaker maker(ann, help, card, context, submission.isTrusted);
        std::string text;
        StringOutput output(text);
        Status done = maker.Build(recipients);
        // Writes only after a successful build. The list of attached files is taken in both cases,
        // so tests can check it after an error too.
        if (done) done = maker.Write(output);
        files = maker.attachedFiles;
        return done ? text : done.error().text;
    }

    const TestFolder folder;
    const std::filesystem::path secret = folder / "secret.txt";
    templates::TemplateHelp help{
        .maker = {test.context.clock}, .store = &store, .getClipboard = [] { return "SECRET"; }};
    TCardFile card{.name = "Order"};
    // Must come after card and help, which it is built from. Changes that a test makes to them
    // later still take effect.
    Submission submission{card, help, nullptr};
    std::string recipients = "shop@example.org";
    std::vector<std::filesystem::path> files;
};

TEST_F(Submitting, AReceivedFormGetsNothingPrivate) {
    // The temporary stream closes at the end of the statement, so the text is on disk before the
    // form is submitted.
    std::ofstream(secret) << "SECRET";
    ASSERT_TRUE(TDCVariableContainer(ann).SetValue("pin", "SECRET"));
    ASSERT_TRUE(TDCVariableContainer(ann).SetValue("bank:iban", "SECRET"));
    const std::string put = "%PUT='" + secret.string() + "'";
    // Each parameter tries another way to something private: a default path, a path set by the
    // page, a variable by its plain name, one loaded from another scope, one saved into another
    // scope, and macros in a template.
    card.SetParameters(
        {{.name = "hidden", .type = Type::FileName, .defaultValue = secret, .isExternal = true},
         {.name = "preset", .type = Type::FileName},
         {.name = "pin", .isExternal = true},
         {.name = "iban", .hasCrossLink = true, .hasOwnScope = true, .loads = true, .scope = "bank"},
         {.name = "poison",
          .defaultValue = "x",
          .hasCrossLink = true,
          .hasOwnScope = true,
          .saves = true,
          .scope = "bank",
          .saveTo = "bic"},
         {.name = "macro", .defaultTemplate = put + "%CLIPBOARD%EXVAR='pin'%UPPER='ok'"}});
    card.usesTemplate = true;
    card.templateText = "%TEXT\r\n[%Parameter(MACRO)]" + put + "%ATTACHFILE='" + secret.string() + "'";

    EXPECT_THAT(submission.FindPrivateUses(),
                testing::IsSupersetOf({"%ATTACH", "%CLIPBOARD", "%EXVAR", "%PUT", "bank:iban", "pin"}));
    const std::string refused = Submit();
    // The private values are empty, yet the harmless %UPPER still runs and the value of poison is
    // still sent. Only its saving into the scope bank is refused.
    EXPECT_THAT(refused, HasSubstr("iban=&macro=OK&pin=&poison=x\r\n[OK]"));
    EXPECT_THAT(refused, Not(HasSubstr("SECRET")));
    EXPECT_THAT(files, ElementsAre());
    EXPECT_EQ(*TDCVariableContainer(ann).GetValue("bank:bic"), "");

    // Trust opens variables and macros, but files must still be chosen.
    submission.isTrusted = true;
    card.usesTemplate = false;
    EXPECT_THAT(Submit(), testing::ContainsRegex("iban=SECRET&macro=SECRET.*SECRETSECRETOK&pin=SECRET"));
    EXPECT_THAT(files, ElementsAre());
    EXPECT_EQ(*TDCVariableContainer(ann).GetValue("bank:bic"), "x");
    // The text gives preset a path and the cell in row 1 of column c the value a. Loading this
    // file is a choice of the user, so the path is attached now.
    std::ofstream(folder / "data") << "preset=" << secret.string() << "&c&1=a";
    ASSERT_TRUE(submission.LoadDataFile(folder / "data"));
    EXPECT_THAT(Submit(), HasSubstr("secret.txt"));
    // A name that begins with & asks for cells of a table: several lines name its columns, and
    // "&c&1" is the single cell in row 1 of c.
    EXPECT_EQ(submission.GetInitialValue("&c\r\nd\r\n"), "a\r\n\r\n\r\n\r\n");
    EXPECT_EQ(submission.GetInitialValue("&c&1"), "a");
    EXPECT_EQ(submission.GetInitialValue("&c&2"), "");
}

TEST_F(Submitting, ARowThatIsBegunNeedsItsNumbers) {
    card.SetParameters({{"item"}, {"price", Type::Numeric}});
    FormValues fields;
    for (const auto& [cell, value] : {std::pair("item&1", "pear"),
                                      {"price&1", "2"},
                                      {"item&2", ""},
                                      {"price&2", ""},
                                      {"item&3", ""},
                                      {"price&3", ""}})
        fields.Set(cell, value);
    // Only row 1 is filled. The prices missing in rows 2 and 3 are no problem, because nothing in
    // those rows has been entered.
    EXPECT_TRUE(submission.Collect(fields).problems.empty());
    // One filled cell makes row 2 the last row in use, so its price is now missing. Row 3 still
    // does not count, which leaves one problem.
    fields.Set("item&2", "fig");
    EXPECT_EQ(submission.Collect(fields).problems.size(), 1u);
}

TEST_F(Submitting, ATableWithUnnamedColumnsEnds) {
    // Columns with an empty name must not keep the search for rows going for ever.
    EXPECT_EQ(submission.GetInitialValue("&\r\n&b\r\nc\r\n"), "\r\n\r\n\r\n");
}

TEST_F(Submitting, OnlyATrustedFormChangesTheSenderOrNamesAGroup) {
    ann->Set(AccountProperty::FromAddress, "ann@example.org");
    recipients += ", Friends <LIST>";
    card.usesTemplate = true;
    card.templateText = "%FROM='boss@example.org'%SETHEADER('Sender','boss@example.org')%TEXT";
    EXPECT_THAT(submission.FindPrivateUses(), ElementsAre("%FROM", "%SETHEADER"));
    // The form is still sent, but from the address of the account and without the group. The
    // macros that name another sender have no effect.
    EXPECT_THAT(Submit(), testing::AllOf(HasSubstr("ann@example.org"), Not(HasSubstr("boss")),
                                         Not(HasSubstr("Friends"))));
    submission.isTrusted = true;
    EXPECT_THAT(Submit(), testing::AllOf(HasSubstr("boss"), HasSubstr("<LIST>")));
}

TEST_F(Submitting, ATemplateErrorIsShownInsteadOfSent) {
    submission.isTrusted = card.usesTemplate = true;
    // The included file does not exist. The error must name it, and the text before the macro must
    // not go out as half a message.
    card.templateText = "Hello%INCLUDE='/none/a.txt'";
    EXPECT_THAT(Submit(), testing::AllOf(HasSubstr("/none/a.txt"), Not(HasSubstr("Hello"))));
}

TEST_F(Submitting, NothingThatShouldBeProtectedLeavesInTheClear) {
    // Writes one fixed word in place of the message, so a readable "Subject" in the output proves
    // that protection was bypassed.
    struct Engine : MessageProtector {
        Status Protect(std::shared_ptr<const ByteFile>, const TUser&, bool, bool encrypt,
                       OutputStream& output, std::stop_token) override {
            return output.Write(encrypt ? "encrypted" : "signed");
        }
    } engine;
    card.protection = card.outputProtection = {.openPgp = true, .encrypt = true};
    card.usesTemplate = submission.isTrusted = true;
    card.templateText = "%NOENCRYPTCOMPLETE%TEXT";
    // Only the engine for S/MIME is present, while the card asks for OpenPGP. This must fail
    // instead of using the other engine or sending plain text.
    help.maker.smime = &engine;
    EXPECT_THAT(Submit(), Not(HasSubstr("Subject")));
    // The form itself is also to be encrypted, and without readers there is nobody to encrypt it
    // for. With a reader added, the missing engine still stops it.
    EXPECT_THAT(card.RenderText(*ann, help.maker).error().text, HasSubstr("no recipient"));
    card.readers = "bob@example.org";
    EXPECT_FALSE(card.RenderText(*ann, help.maker));

    // With the right engine both succeed, and %NOENCRYPTCOMPLETE in the template has not switched
    // encryption off.
    help.maker.openPgp = &engine;
    EXPECT_EQ(Submit(), "encrypted");
    EXPECT_EQ(*card.RenderText(*ann, help.maker), "encrypted");
}

}
}
