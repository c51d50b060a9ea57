#include "addrbook/ui/contacts/ContactPage.h"

#include <QBuffer>
#include <QEvent>
#include <QPrintDialog>
#include <QPrinter>

#include "addrbook/ui/contacts/ContactGrid.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "html/parser/Entities.h"
#include "html/view/CupsJob.h"
#include "html/view/PrinterInfo.h"
#include "ui/base/Photos.h"
#include "ui/base/ReadableText.h"

namespace mailer::addrbook {

namespace {

std::string Escaped(std::string_view text) {
    std::vector<std::string> lines;
    for (std::string_view line : SplitLines(Trim(text))) lines.push_back(html::EscapeMarkup(line));
    return Join(lines, "<BR>");
}

// The codes of city, state, postal code and country follow that of the street.
std::string AddressBlock(const TAddressItem& contact, int street) {
    std::vector<std::string> lines;
    for (const std::string& part :
         {contact.Text(street), contact.Text(street + 1),
          contact.Text(street + 2) + " " + contact.Text(street + 3), contact.Text(street + 4)})
        if (!Trim(part).empty()) lines.emplace_back(Trim(part));
    return Join(lines, "\n");
}

// Returns the style of the font as a sheet. The view itself follows only the family and the size.
std::string StyleSheetOf(const QFont& font) {
    std::string sheet = "<STYLE>BODY {";
    if (font.bold()) sheet += "font-weight: bold;";
    if (font.italic()) sheet += "font-style: italic;";
    if (font.underline() || font.strikeOut())
        sheet += std::string("text-decoration: ") + (font.underline() ? "underline;" : "line-through;");
    return sheet + "}</STYLE>\r\n";
}

std::string ValueOf(const TAddressItem& contact, int code) {
    switch (code) {
        case Field::DisplayName:
            return contact.GetFullName();
        case Field::Birthday:
            return BirthdayText(contact).toStdString();
        case Field::WorkStreet:
        case Field::HomeStreet:
            return AddressBlock(contact, code);
        default:
            return contact.GetField(code);
    }
}

}

std::string ContactPageHtml(const TAddressItem& contact, bool withPhoto) {
    using namespace Field;
    std::string page = "<HTML><BODY>\r\n<TABLE FRAME=VOID BORDER=0 cellspacing=0>\r\n<TR VAlign=top>\r\n";
    if (withPhoto) page += "<TD><IMG SRC=photo.JPG></TD><TD>&nbsp;&nbsp;</TD>\r\n";
    page += "<TD><H3>" + Escaped(contact.DisplayName()) + "</H3>\r\n<TABLE BORDER=0 cellspacing=0>\r\n";
    for (const int code :
         {DisplayName, Handle, Birthday, Company, JobTitle, Department, Office, WorkStreet, HomeStreet,
          WorkPhone, WorkFax, Pager, HomePhone, HomeFax, Mobile, Addresses, WorkPage, HomePage, Notes}) {
        const std::string value = ValueOf(contact, code);
        if (value.empty()) continue;
        page += "<TR VAlign=top>\r\n<TD align=right nowrap><B>" + Escaped(FieldCaption(code).toStdString()) +
                "</B></TD>\r\n<TD>&nbsp;</TD>\r\n<TD align=left>" + Escaped(value) + "</TD>\r\n</TR>\r\n";
    }
    return page + "</TABLE></TD></TR></TABLE>\r\n</BODY></HTML>\r\n";
}

ContactPage::ContactPage() : photos_(kPhotoBox, [this] { ShowContact(contact_); }) {
    setObjectName("ContactPage");
    setAccessibleName(Lng(NamedText::AbContactPage));
    SetCopyShortcut(true);
    viewStyle.font = font();
    ShowContact({});
}

void ContactPage::ShowContact(Contact contact) {
    contact_ = std::move(contact);
    viewStyle.textColor =
        textColor.isValid() ? ReadableTextColor(textColor, palette()) : palette().color(QPalette::Text);
    viewStyle.backgroundColor = palette().color(QPalette::Base);
    LoadInto(*this);
}

void ContactPage::LoadInto(html::TViewerCss& view) {
    QBuffer photo;
    if (const QImage image = photos_.Find(contact_); !image.isNull()) image.save(&photo, "BMP");
    view.SetImageRequestHandler([bytes = photo.data().toStdString()](std::string_view) { return bytes; });
    view.SetUserCharSetStr("utf-8");
    view.LoadFromText(contact_ ? StyleSheetOf(view.viewStyle.font) +
                                     ContactPageHtml(*contact_.item, photo.size() > 0)
                               : "<HTML></HTML>");
}

void ContactPage::PrintPage() {
    if (!contact_) return;
    QPrinter printer(QPrinter::HighResolution);
    QPrintDialog dialog(&printer, this);
    html::ProposePrintFile(dialog);
    if (dialog.exec() != QDialog::Accepted) return;
    html::TPrinterInfoPrn target(printer);
    html::TViewerCss printed(target);
    printed.viewStyle.font = viewStyle.font;
    LoadInto(printed);
    printed.CompleteLayout();
    Succeeded(this, printed.Print());
}

void ContactPage::changeEvent(QEvent* event) {
    TViewerCss::changeEvent(event);
    if (event->type() == QEvent::PaletteChange) ShowContact(contact_);
}

}
