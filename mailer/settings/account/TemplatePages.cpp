/*
 * Builds the account settings pages for message templates and cookies. Each page pairs a constant
 * table of rows with a set-up function that runs on the built page, finds rows by their string
 * names and may return a store hook. The template pages share SetUpTemplate, which puts an editor
 * frame into the "pnTemplate" row and moves its text to the draft when the store hook runs. A row
 * renamed in a table must be renamed in the set-up functions too.
 */
#include <QComboBox>
#include <QFile>
#include <QFileInfo>
#include <QLayout>
#include <QPlainTextEdit>

#include "core/Unicode.h"
#include "settings/account/AccountPages.h"
#include "settings/account/CharsetCombo.h"
#include "settings/account/TextNames.h"
#include "store/accounts/TextNames.h"
#include "templates/ui/TemplateFrame.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/Rows.h"
#include "ui/shell/LastFolder.h"
#include "ui/shell/Services.h"
#include "ui/shell/TemplateWindows.h"

namespace mailer {

using namespace AccountProperty;
using namespace rows;

namespace {

constexpr PageRow kEditor = Plain(PageRow::Custom, "pnTemplate", {});
constexpr PageRow kRestore = Button("bRestore", NamedText::AcctRestoreDefaultTemplate);

constexpr PageRow kTemplates[] = {
    Plain(PageRow::Note, "lTemplates", NamedText::AcctTemplatesSupplyText),
    Button("bQuick", NamedText::AcctEditQuickTemplates),
};
constexpr PageRow kNew[] = {
    kEditor,
    kRestore,
    Plain(PageRow::Combo, "cbCharset", NamedText::AcctUseCharacterSet),
    Check("cbRRQ", NamedText::AcctReceiptRequest, AskReturnReceipt),
    Check("cbRCR", NamedText::AcctReadingConfirmation, AskReadingConfirmation),
};
constexpr TextId kQuoteKinds[] = {Text::None,
                                  NamedText::AcctInitials,
                                  NamedText::AcctFirstName,
                                  NamedText::AcctLastName,
                                  NamedText::AcctFirstInitial,
                                  NamedText::AcctFullName};
constexpr PageRow kReply[] = {
    kEditor,
    kRestore,
    Combo("cbQuote", NamedText::AcctSenderInformationUsed, QuoteSenderInfo, kQuoteKinds),
    CheckNot("cbReplyNumbering", NamedText::AcctUseReplyNumbering, DoNotNumberReplies),
    Check("cbNoFromInReply", NamedText::AcctDoNotUseFrom, NoFromInReplies),
};
constexpr PageRow kForward[] = {
    kEditor,
    kRestore,
    Check("cbMimeFwd", NamedText::AcctForwardMessagesAs, ForwardAsAttachment),
};
// The position counts: AcctIgnore stands at index 3, and the "cbRCRPrompt" row below uses that 3
// to apply to the other actions but not to this one. Moving an entry means changing `when` as
// well.
constexpr TextId kActions[] = {NamedText::AcctPutInOutbox, NamedText::AcctSendImmediately,
                               NamedText::AcctEdit, NamedText::AcctIgnore};
constexpr PageRow kConfirm[] = {
    kEditor,
    kRestore,
    Combo("rgRCRaction", NamedText::AcctAction, ReadingConfirmationAction, kActions),
    {.kind = PageRow::Check,
     .name = "cbRCRPrompt",
     .caption = NamedText::AcctPromptBeforeAction,
     .property = PropertyInfo(AskBeforeReadingConfirmation),
     .dependsOn = "rgRCRaction",
     .when = 3,
     .unless = true},
};
constexpr PageRow kSave[] = {kEditor, kRestore};
constexpr PageRow kQuickReply[] = {kEditor};
constexpr PageRow kCookies[] = {
    Heading("lCookies", NamedText::AcctCookieLines),
    Bound(PageRow::Memo, "eCookies", {}, Cookies),
    Button("bAddCookies", NamedText::AcctAddFromFile),
    SameLine(Button("bClearCookies", NamedText::AcctClearCookies)),
};

// The button is hidden when the program has no QuickTemplateWindows. That also keeps the click
// handler, which uses `windows` directly, from running with a null pointer.
PageHooks SetUpOverview(PageContext& context, SettingsPage& page) {
    auto* windows = context.interfaces.Find<QuickTemplateWindows>();
    page.SetShown("bQuick", windows != nullptr);
    OnClick(page, "bQuick", [&, windows] { windows->EditQuickTemplates(*context.draft.account, &page); });
    return {};
}

// A named constant, since a reference template parameter needs an object with static storage. Its
// false value makes SetUpTemplate leave "bRestore" alone, a row that kQuickReply does not have.
constexpr TextId kNoDefault;

// As template arguments, the property and the default text need no captures, so each page gets a
// plain function with the same signature as SetUpNew.
template <const Property<std::string>& property, const TextId& standard = kNoDefault>
PageHooks SetUpTemplate(PageContext& context, SettingsPage& page) {
    auto* frames = context.interfaces.Find<templates::TemplateFrames>();
    // Without frames no store hook is returned, so this function leaves the stored template as it
    // is.
    if (!frames) return {};
    auto& panel = page.Get<QWidget>("pnTemplate");
    templates::TFr_Template* frame = frames->CreateFrame(&panel);
    frame->setObjectName("TplFrame");
    panel.layout()->addWidget(frame);
    QWidget::setTabOrder(&panel, frame);
    frame->SetAccount(context.draft.account);
    frame->SetText(context.draft.settings.Get(property));
    // Restoring changes just the text in the frame. The draft gets it later through the store
    // hook, like text typed by hand.
    if (standard) OnClick(page, "bRestore", [frame] { frame->SetText(GetLng(standard)); });
    return {.store = [&context, frame] { context.draft.Set(property, frame->GetText()); }};
}

PageHooks SetUpNew(PageContext& context, SettingsPage& page) {
    auto& box = page.Get<QComboBox>("cbCharset");
    FillCharsetCombo(box, context.program, context.draft.settings.Get(AccountProperty::Charset));
    // Connected after FillCharsetCombo, so that filling the box does not write to the draft.
    // Unlike the template text, a new charset goes into the draft at once.
    QObject::connect(&box, &QComboBox::currentIndexChanged, &page,
                     [&] { context.draft.Set(AccountProperty::Charset, ChosenCharset(box)); });
    return SetUpTemplate<NewMessageTemplate, Text::DefaultNewMessageTemplate>(context, page);
}

void ImportCookies(QPlainTextEdit& lines, Services* services) {
    TOpenDialog dialog;
    dialog.title = Lng(Text::ImportCookies);
    dialog.defaultExtension = "txt";
    dialog.allowMultiSelect = true;
    const bool isChosen = services
                              ? ExecuteInLastFolder<"Last cookies path">(services->settings, dialog, &lines)
                              : dialog.Execute(&lines);
    if (!isChosen) return;
    // A file that cannot be read shows its error, and the loop goes on with the next one.
    // appendPlainText starts a new paragraph and the trimming drops line ends at the edges, so a
    // file with "a", "b" and a final line end adds two lines and no blank one.
    for (const QString& file : dialog.files) {
        if (const auto bytes = PlainFiles().Read(file.toStdString()))
            lines.appendPlainText(QString::fromStdString(TextOfBytes(*bytes)).trimmed());
        else
            ShowError(&lines, bytes.error());
    }
}

// No store hook is needed, because kCookies binds the memo to the Cookies property. Import and
// clear change the memo alone.
PageHooks SetUpCookies(PageContext& context, SettingsPage& page) {
    auto& lines = page.Get<QPlainTextEdit>("eCookies");
    OnClick(page, "bAddCookies", [&lines, services = context.services] { ImportCookies(lines, services); });
    OnClick(page, "bClearCookies", [&] {
        const Prompt question{.text = GetLng(Text::OKToDeleteAllCookie),
                              .buttons = Buttons::OkCancel,
                              .icon = PromptIcon::Question,
                              .preset = Answer::Cancel};
        if (ShowConfirmation(&page, question) == Answer::Ok) lines.clear();
    });
    return {};
}

}

std::vector<AccountPage> GetTemplatePages() {
    std::vector<AccountPage> pages = {
        {.name = "tsTemplates",
         .title = Text::Templates,
         .glyph = "document_new_from_template",
         .rows = kTemplates,
         .setUp = SetUpOverview,
         .id = AccountEditor::Page::Templates},
        {"tsNewMsg", Text::NewMessage, "mail_message_new", kNew, SetUpNew},
        {"tsReply", Text::Reply, "mail_reply_sender", kReply,
         SetUpTemplate<ReplyTemplate, Text::DefaultReplyTemplate>},
        {"tsForward", Text::Forward, "mail_forward", kForward,
         SetUpTemplate<ForwardTemplate, Text::DefaultForwardTemplate>},
        {"tsConfirm", Text::ReadingConfirmation, "mail_mark_read", kConfirm,
         SetUpTemplate<ConfirmationTemplate, Text::DefaultConfirmationTemplate>},
        {"tsSaveTpl", Text::SaveMessage, "document_save", kSave,
         SetUpTemplate<SaveTemplate, Text::DefaultSaveTemplate>},
        {"tsQRSend", Text::QuickReplySend, "mail_reply_sender", kQuickReply,
         SetUpTemplate<QuickReplySendTemplate>},
        {"tsQREdit", Text::QuickReplyEdit, "mail_reply_sender", kQuickReply,
         SetUpTemplate<QuickReplyTemplate>},
        {"tsCookies", Text::Cookies, "format_text_blockquote", kCookies, SetUpCookies},
    };
    // The first entry must stay "tsTemplates", the parent of the others. Starting at 1 keeps it
    // from becoming its own parent.
    for (AccountPage& page : std::span(pages).subspan(1)) page.parentTitle = Text::Templates;
    return pages;
}

}
