/*
 * Prints messages, texts and pictures to a PDF file and checks the pages by reading them back with
 * pdftotext. AcceptPrintDialog() arranges in advance how the print dialog will be answered, then a
 * test starts the printing, and PrintedText() waits for the printer to become idle before it reads
 * file_. The tests of cancelling and of the forced exit build a PrintBatch or a PrintQueue
 * themselves instead, so that they decide when a message is loaded. Others work the preview and
 * setup windows and check which settings these store.
 */
#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPrintDialog>
#include <QPrinterInfo>
#include <QProcess>
#include <QRegularExpression>
#include <QTimer>
#include <future>

#include "core/StoredFiles.h"
#include "store/config/Confirmations.h"
#include "support/MailFixture.h"
#include "support/Modal.h"
#include "ui/shell/MessageView.h"
#include "viewer/print/PrintFeature.h"
#include "viewer/print/Rulers.h"

namespace mailer::viewer {
namespace {

namespace P = PrintProperty;
using ::testing::HasSubstr;
using ::testing::Not;

std::string Message(const std::string& subject, const std::string& body, const std::string& type = "plain") {
    return "From: Ann Lee <ann@example.org>\r\nTo: bob@example.org\r\nDate: Sat, 5 Dec 2026 10:00:00 "
           "+0000\r\n"
           "Subject: " +
           subject + "\r\nContent-Type: text/" + type + "; charset=utf-8\r\n\r\n" + body;
}

// Makes texts of numbered words, so that a lost, doubled or misplaced one shows.
struct Words {
    std::string operator()(int count, const std::string& before = "", const std::string& after = " ") {
        std::string text;
        while (count-- > 0) text += before + "w" + std::to_string(++last) + "x" + after;
        return text;
    }
    int last = 0;
};

// Chooses one of seven layouts by the remainder of number, each hard to break into pages or lines
// in its own way. The pieces are passed in braces, which C++ evaluates from left to right, so the
// word numbers rise in reading order; the subject takes its word first. Cases that break out of
// the switch are sent as HTML, those that return as plain text.
std::string VariedMessage(int number, Words& words) {
    const std::string subject = words(1);
    std::string body;
    const auto add = [&](std::initializer_list<std::string> pieces) { body += Join(pieces, ""); };
    if (number == 50) return Message(subject, words(26'500, "", " and some more text\r\n"));
    switch (number % 7) {
        case 0:
            add({words(300), "\r\n\r\n", words(3, "> ", "\r\n"), words(60, ">> ", "\r\n"), "-- \r\n",
                 words(2)});
            return Message(subject, body);
        case 1:
            add({words(5, "", " שלום עולם\r\n"), "مرحبا بالعالم\r\n", words(1)});
            return Message(subject, body);
        case 2:
            // The number of unbreakable cells grows with the message, from 9 for number 2 to 54
            // for number 93, so the table outgrows the width of the page.
            add({"<body><table border=1><tr>", words(number / 2 + 8, "<td nowrap>", "</td>"), "</table><p>",
                 words(20)});
            break;
        case 3:
            add({"<!-- <body> --><body bgcolor=black text=white><h1>", words(4), "</h1><blockquote>",
                 words(900), "</blockquote></body>"});
            break;
        case 4:
            add({"<pre>", words(200), "</pre><ul>", words(70, "<li>"), "</ul><input type=checkbox checked>"});
            break;
        case 5:
            add({"<table width=900 cellpadding=6>", words(120, "<tr><td align=right>", "</td></tr>"),
                 "</table>"});
            break;
        default:
            add({"https://example.org/", std::string(300, 'a'), " ", words(10)});
            return Message(subject, body);
    }
    return Message(subject, body, "html");
}

class Printing : public MailFixture {
protected:
    void SetUp() override {
        MailFixture::SetUp();
        ASSERT_TRUE(
            Confirmations(services_->config, services_->prompts).SetAsked(Confirmation::PrintSeveral, false));
    }

    void ChangeSettings(const std::function<void(TMsgPrintControl&)>& change) {
        TMsgPrintControl settings = Get<GlobalPrintSettings>().Get();
        change(settings);
        ASSERT_TRUE(Get<GlobalPrintSettings>().Set(settings));
    }
    // Must be called before the printing starts, since it only prepares the answer. Removing the
    // old file keeps a test from reading the output of an earlier job. The last entry of the
    // printer list is the one that writes to a file. range names a radio button and pages fills
    // the list of pages; both are optional.
    void AcceptPrintDialog(const char* range = nullptr, const char* pages = nullptr) {
        std::filesystem::remove(file_);
        WhenOpen("dPrint", [this, range, pages](QWidget& dialog) {
            auto* printers = dialog.findChild<QComboBox*>("printers");
            printers->setCurrentIndex(printers->count() - 1);
            dialog.findChild<QLineEdit*>("filename")->setText(file_.c_str());
            if (range) dialog.findChild<QAbstractButton*>(range)->setChecked(true);
            if (pages) dialog.findChild<QLineEdit*>("pagesLineEdit")->setText(pages);
            static_cast<QDialog&>(dialog).accept();
        });
    }
    QString PrintedText(QStringList options = {"-raw"}) {
        // The file is complete only when the printer is idle. The final "-" makes pdftotext write
        // to its standard output, where a form feed ends each page.
        EXPECT_TRUE(Soon([&] { return !static_cast<TMsgPrinter&>(Get<MessagePrinter>()).IsBusy(); }));
        QProcess reader;
        reader.start("pdftotext", options << file_.c_str() << "-");
        EXPECT_TRUE(reader.waitForFinished(120'000)) << "pdftotext is needed";
        return QString::fromUtf8(reader.readAllStandardOutput());
    }
    std::string Printed() { return PrintedText().toStdString(); }

    const std::filesystem::path file_ = home_ / "out.pdf";
};

TEST_F(Printing, VariedMessagesArriveWholeInOrderAndInsideTheMargins) {
    ChangeSettings([](TMsgPrintControl& settings) { settings.Set(P::Numbers, true); });
    Words words;
    std::vector<MessageId> messages;
    for (int number = 0; number < 100; ++number) messages.push_back(Store(VariedMessage(number, words)));
    AcceptPrintDialog();
    Get<MessagePrinter>().Print(messages, nullptr);

    const QString text = PrintedText();
    int expected = 0;
    for (const auto& word : QRegularExpression("w(\\d+)x").globalMatch(text))
        ASSERT_EQ(word.captured(1).toInt(), ++expected);
    EXPECT_EQ(expected, words.last);
    // Numbers 0 to 99 hold 15 with remainder 1, but 50 is the long message, so 14 have the five
    // Hebrew lines. Another 14 have remainder 6 and bring 300 letters a each; other text may
    // contain more of them.
    EXPECT_EQ(PrintedText({"-layout"}).count(u"שלום"), 14 * 5);
    EXPECT_GE(text.count(u'a'), 14 * 300);

    int page = 0, count = 0, documents = 0, longest = 0;
    for (const QString& sheet : text.split(u'\f', Qt::SkipEmptyParts)) {
        const auto number = QRegularExpression("- ?(\\d+) ?/ ?(\\d+) ?-").match(sheet);
        // When the last page of a document has been seen, the next sheet must open a new one and
        // tells its length. Sheets 1/2, 2/2 and 1/1 thus count as two documents; the zeros at the
        // start make the first sheet open one too.
        if (page == count) page = 0, count = number.captured(2).toInt(), ++documents;
        ASSERT_EQ(number.captured(1).toInt(), ++page);
        ASSERT_EQ(number.captured(2).toInt(), count);
        longest = std::max(longest, count);
    }
    EXPECT_EQ(documents, 100);
    // Message 50 has 26,500 lines, which makes 400 pages at about 66 lines each.
    EXPECT_GE(longest, 400);

    const QString boxes = PrintedText({"-bbox"});
    const double width = QRegularExpression("page width=\"([\\d.]+)").match(boxes).captured(1).toDouble();
    for (const auto& word :
         QRegularExpression("xMin=\"([-\\d.]+)\".*xMax=\"([\\d.]+)\".*>(.*)</word>").globalMatch(boxes)) {
        // The boxes are measured in points, 72 to the inch, so 71 stands for a margin of one inch
        // with one point of tolerance.
        ASSERT_GE(word.captured(1).toDouble(), 71) << word.captured(3).toStdString();
        ASSERT_LE(word.captured(2).toDouble(), width - 71) << word.captured(3).toStdString();
    }
}

TEST_F(Printing, NamesWhatWasNotPrintedAndGoesOn) {
    const MessageId broken = Store("Subject: Holiday\r\nContent-Type: image/png\r\n\r\nnot a picture");
    // The style tries to hide the lines that the template puts around the text, and the markup in
    // the subject must come out as typed. The expected output below has both.
    const std::string hidesLines =
        "<style>div {display: none !important; visibility: hidden !important}</style>";
    const std::vector<MessageId> messages{Store(Message("<b>One</b>", hidesLines + "first", "html")),
                                          broken,
                                          {inbox_->Number(), 9999},
                                          Store(Message("Two", "second"))};
    ChangeSettings([](TMsgPrintControl& settings) {
        settings.SetTemplate("%Subj %FolderName/%AccountName\r\n%Text\r\nEnd");
    });
    std::string report;
    AcceptPrintDialog();
    Get<MessagePrinter>().Print(messages, nullptr);
    // The report opens while PrintedText() waits for the printer, so it is enough to register the
    // handler here, after Print().
    WhenOpen([&](QWidget& box) {
        report = dynamic_cast<QMessageBox&>(box).text().toStdString();
        box.close();
    });
    EXPECT_EQ(PrintedText({"-layout"}).simplified().toStdString(),
              "<b>One</b> Inbox/Bob first End Two Inbox/Bob second End");
    EXPECT_THAT(report, AllOf(HasSubstr("Holiday"), HasSubstr("9999"), Not(HasSubstr("Two"))));
}

TEST_F(Printing, TheCommandPrintsTheShownMessageOrItsSelection) {
    const MessageId message = Store(Message("Re: Plans", "the body"));
    ASSERT_TRUE(Select(message));
    TMsgViewFrame& frame = *Get<ViewerEnvironment>().frames.front();
    ASSERT_TRUE(Soon([&] { return frame.ShownMessage() == message; }));
    TMsgPrintControl own;
    own.SetTemplate("Own %Subj\r\n%Text");
    own.CopyTo(*inbox_);
    inbox_->Set(FolderProperty::OwnPrintSettings, true);

    AcceptPrintDialog();
    List().Fire("MessageAction"_id, "MsgPrint"_id);
    EXPECT_THAT(Printed(), HasSubstr("Own Re: Plans\nthe body"));

    // It keeps its place among others.
    AcceptPrintDialog();
    Get<MessagePrinter>().Print({Store(Message("Earlier", "one")), message, Store(Message("Later", "two"))},
                                frame.window());
    EXPECT_THAT(Printed(), ::testing::ContainsRegex("Earlier(.|\n)*Own Re: Plans(.|\n)*Later"));

    // Printing the selection leaves out the template, hence no subject on the page, although the
    // folder's own settings are still in force.
    frame.ActiveViewer()->SelectAll();
    AcceptPrintDialog("printSelection");
    List().Fire("MessageAction"_id, "MsgPrint"_id);
    EXPECT_THAT(Printed(), AllOf(HasSubstr("the body"), Not(HasSubstr("Plans"))));
}

TEST_F(Printing, ATypedListChoosesThePages) {
    ChangeSettings([](TMsgPrintControl& settings) { settings.Set(P::Numbers, true); });
    AcceptPrintDialog("pagesRadioButton", "2,4-5");
    Get<DocumentPrinter>().PrintText(Words()(400, "", "\n"), {}, 0, DocumentPrinter::Mode::Print, nullptr);
    // Collects the page numbers in the order of the output, so the list 2,4-5 gives the string
    // 245. The 400 lines have to fill at least five pages.
    QString pages;
    for (const auto& number : QRegularExpression("- ?(\\d+) ?/").globalMatch(PrintedText()))
        pages += number.captured(1);
    EXPECT_EQ(pages, "245");
}

TEST_F(Printing, ABinaryAttachmentIsNamedAndNotPrinted) {
    const std::string file = "Content-Type: application/zip; name=scan.zip\r\n\r\nPK\3\4noise\r\n";
    const std::vector<MessageId> messages{
        Store("Subject: Alone\r\n" + file),
        Store("Subject: First\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n" + file +
              "--b\r\n\r\nthe text\r\n--b--\r\n")};
    AcceptPrintDialog();
    Get<MessagePrinter>().Print(messages, nullptr);
    EXPECT_THAT(Printed(), AllOf(HasSubstr("Alone"), HasSubstr("scan.zip"), HasSubstr("the text"),
                                 Not(HasSubstr("noise"))));
}

TEST_F(Printing, CancellingLeavesNoPartialFile) {
    std::stop_source stop;
    TPrintMsgData job{.load = LoaderOfCopies(*ContentOfBytes("text", "text/plain")), .hasHeaderBlock = false};
    job.options.profiles.emplace_back();
    PrintBatch batch{std::make_shared<QPrinter>(), {job, job}};
    batch.printer->setOutputFileName(file_.c_str());
    // Runs when the first job has already produced the file. It asks for the stop but still
    // returns good content, so it is the stop and not a failed load that ends the batch. It calls
    // the load of the local job, because the batch's own one has been replaced by this function.
    batch.jobs[1].load = [&] {
        EXPECT_TRUE(std::filesystem::exists(file_));
        stop.request_stop();
        return job.load();
    };
    EXPECT_THAT(PrintAll(batch, {Get<templates::TemplateHelp>(), {}}, stop.get_token()), testing::IsEmpty());
    EXPECT_FALSE(std::filesystem::exists(file_));
}

// The user exits while the printer is slow, and then logs out.
TEST_F(Printing, AForcedExitDoesNotWaitForThePrinter) {
    const PrintContext context{Get<templates::TemplateHelp>(), {}};
    PrintQueue queue(context, services_->mainQueue, services_->window.Widget());
    std::promise<void> mayPrint;
    TPrintMsgData job{.hasHeaderBlock = false};
    job.options.profiles.emplace_back();
    // Blocks until the promise is kept, which plays the slow printer. It must run on another
    // thread than the test, which waits in WaitUntilIdle() meanwhile. A promise gives out its
    // future only once, so the job may be loaded only once.
    job.load = [&]() -> Result<Ref<TMsgContent>> {
        mayPrint.get_future().wait();
        return ContentOfBytes("text", "text/plain");
    };
    const auto printer = std::make_shared<QPrinter>();
    printer->setOutputFileName(file_.c_str());
    queue.Enqueue({printer, {job}});
    // Qt warns that the window is open already.
    const auto handler = qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString&) {});
    // Fires inside the outer WaitUntilIdle(). The second call must return although the queue is
    // still busy; only then is the job released, which lets the outer call end as well. Were the
    // job released first, the test could not tell the two apart.
    QTimer::singleShot(0, [&] {
        queue.WaitUntilIdle();
        EXPECT_TRUE(queue.IsBusy());
        mayPrint.set_value();
    });
    queue.WaitUntilIdle();
    qInstallMessageHandler(handler);
    EXPECT_FALSE(queue.IsBusy());
    EXPECT_THAT(Printed(), HasSubstr("text"));
}

TEST_F(Printing, ALargePictureFitsOnOnePage) {
    QImage picture(1500, 4000, QImage::Format_RGB32);
    picture.fill(Qt::darkCyan);
    AcceptPrintDialog();
    Get<DocumentPrinter>().PrintPicture(picture, DocumentPrinter::Mode::Print, nullptr);
    // A single form feed and no text mean exactly one page, though the picture is 4000 pixels
    // high. The search for an image object shows that the page is not blank.
    EXPECT_EQ(Printed(), "\f");
    EXPECT_THAT(*PlainFiles().Read(file_), HasSubstr("/Subtype /Image"));
}

TEST_F(Printing, ARuleLearnsThatThereIsNoPrinter) {
    if (!QPrinterInfo::availablePrinterNames().isEmpty()) GTEST_SKIP() << "This would print on paper.";
    const Status queued =
        Get<filters::RuleServices>().printer->Print(*ContentOfBytes("text", "text/plain"), {});
    ASSERT_FALSE(queued);
    EXPECT_EQ(queued.error().kind, ErrorKind::NotFound);
}

TEST_F(Printing, ThePreviewFollowsADraggedMarginAndPrintsOnePage) {
    ChangeSettings([](TMsgPrintControl& settings) {
        settings.Set(P::Numbers, true);
        settings.Set(P::PgNumUseTemplate, true);
    });
    WhenOpen("fmPrnPreview", [&](QWidget& preview) {
        const auto pages = [&] { return preview.findChild<QLabel*>("l_pcount")->text().mid(3).toInt(); };
        EXPECT_TRUE(Soon([&] { return pages() > 1; }));
        const int before = pages();
        auto& ruler = static_cast<PageRuler&>(*preview.findChild<QWidget*>("RulerTop"));
        // The cancelled drag comes first and must leave the margin at 1 inch. The second ends at
        // three tenths of the ruler, about 2.5 inches: 2.48 on A4 and 2.55 on Letter, both within
        // the tolerance.
        for (const bool cancels : {true, false}) {
            QTest::mousePress(&ruler, Qt::LeftButton, {}, {5, 5});
            QTest::mouseMove(&ruler, {ruler.width() * 3 / 10, 5});
            if (cancels) QTest::keyClick(&ruler, Qt::Key_Escape);
            QTest::mouseRelease(&ruler, Qt::LeftButton, {}, {ruler.width() * 3 / 10, 5});
            EXPECT_NEAR(ruler.GetMargins().near, cancels ? 1 : 2.5, 0.1);
        }
        EXPECT_TRUE(Soon([&] { return pages() > before; }));
        const WindowHand hand(preview);
        hand.Click("bPageForward");
        preview.findChild<QAbstractButton*>("rbCurrentPage")->click();
        AcceptPrintDialog();
        hand.Click("bPrint");
        const QString text = PrintedText();
        EXPECT_EQ(text.count(u'\f'), 1);
        // The printed page keeps its number and the total of the whole document, although it is
        // the only page in the file.
        EXPECT_THAT(text.toStdString(), HasSubstr("2 of " + std::to_string(pages())));
        preview.close();
    });
    Get<DocumentPrinter>().PrintText(Words()(3000), {}, 0, DocumentPrinter::Mode::Preview, nullptr);
    EXPECT_NEAR(Get<GlobalPrintSettings>().Get().Get(P::MarginLeft), 2.5, 0.1);
}

TEST_F(Printing, TheSetupStoresInTheFolderOnlyIfItHasItsOwnSettings) {
    services_->selection.SelectFolder(inbox_);
    for (const bool isOwn : {false, true}) {
        inbox_->Set(FolderProperty::OwnPrintSettings, isOwn);
        WhenOpen("MsgPrintSetup", [&](QWidget& dialog) {
            auto* top = dialog.findChild<QDoubleSpinBox*>("eTop");
            // Each round must start from one inch, 25.4 mm. In the second round the global margin
            // is already 2, so the old value shows that the dialog now reads the folder's
            // settings; the 3 entered there must then leave the global 2 alone.
            EXPECT_EQ(top->value(), 25.4);
            dialog.findChild<QAbstractButton*>("rbInches")->click();
            EXPECT_EQ(top->value(), 1);
            top->setValue(isOwn ? 3 : 2);
            WindowHand(dialog).Click("bOK");
        });
        List().Fire("PrintSetup"_id);
    }
    EXPECT_EQ(Get<GlobalPrintSettings>().Get().Get(P::MarginTop), 2);
    EXPECT_EQ(inbox_->Get(P::MarginTop), 3);
}

}
}
