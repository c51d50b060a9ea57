#include "smime/ui/CertificateDialogs.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTableWidget>
#include <algorithm>

#include "addrbook/formats/Fields.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "core/StoredFiles.h"
#include "crypto/Hash.h"
#include "smime/Certificates.h"
#include "smime/ui/TextNames.h"
#include "store/config/Settings.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/PageDialog.h"
#include "ui/pages/Rows.h"
#include "ui/shell/Services.h"

namespace mailer::smime {

namespace {

using addrbook::Named;
using addrbook::Succeeded;
using addrbook::ToQt;
namespace Field = addrbook::Field;

constexpr int kUaEdrpouField = 39;
constexpr char kUaEdrpou[] = "1.2.804.2.1.1.1.11.1.4.2.1", kGender[] = "id-pda-gender";

// In the order in which they are searched for a common name.
constexpr struct AttributeType {
    const char* name;
    TextId caption;
} kTypes[] = {{"name", NamedText::SmAttrName},
              {"surname", NamedText::SmAttrSurname},
              {"givenName", NamedText::SmAttrGivenName},
              {"organizationName", NamedText::SmAttrOrganization},
              {"organizationalUnitName", NamedText::SmAttrUnit},
              {"emailAddress", NamedText::SmAttrEmail},
              {"title", NamedText::SmAttrTitle},
              {"commonName", NamedText::SmAttrCommonName},
              {"initials", NamedText::SmAttrInitials},
              {"unstructuredAddress", NamedText::SmAttrAddress},
              {"localityName", NamedText::SmAttrLocality},
              {"stateOrProvinceName", NamedText::SmAttrState},
              {"countryName", NamedText::SmAttrCountry},
              {kGender, NamedText::SmAttrGender},
              {kUaEdrpou, NamedText::SmAttrEdrpou},
              {"serialNumber", NamedText::SmAttrSerial}};

constexpr struct {
    int field;
    const char* type;
} kFields[] = {{Field::HomeStreet, "unstructuredAddress"},
               {Field::HomeCity, "localityName"},
               {Field::HomeState, "stateOrProvinceName"},
               {Field::HomeCountry, "countryName"},
               {Field::Company, "organizationName"},
               {Field::WorkStreet, "unstructuredAddress"},
               {Field::WorkCity, "localityName"},
               {Field::WorkState, "stateOrProvinceName"},
               {Field::WorkCountry, "countryName"},
               {Field::JobTitle, "title"},
               {Field::Department, "organizationalUnitName"},
               {Field::Office, "unstructuredAddress"},
               {kUaEdrpouField, kUaEdrpou},
               {Field::DisplayName, "name"},
               {Field::FirstName, "givenName"},
               {Field::LastName, "surname"},
               {Field::MiddleName, "initials"}};

void AddRow(QTableWidget& table, const NameAttribute& attribute) {
    auto* types = new QComboBox;
    for (const AttributeType& type : kTypes) types->addItem(Lng(type.caption), type.name);
    types->setCurrentIndex(types->findData(ToQt(attribute.type)));
    const int row = table.rowCount();
    table.insertRow(row);
    table.setCellWidget(row, 0, types);
    table.setItem(row, 1, new QTableWidgetItem(ToQt(attribute.value)));
}

constexpr Property<std::int32_t> kDestination{1, "Destination"};
constexpr Property<std::string> kAddress{2, "Address"};
constexpr Property<bool> kWithPublicKey{3, "WithPublicKey"};
constexpr PageRow kRequestRows[] = {
    rows::Radio("rbClipboard", NamedText::SmToClipboard, kDestination, RequestTarget::Clipboard),
    rows::Radio("rbFile", NamedText::SmToFile, kDestination, RequestTarget::File),
    rows::Radio("rbMail", NamedText::SmToMail, kDestination, RequestTarget::Mail),
    {.kind = PageRow::Text,
     .name = "eAddress",
     .caption = NamedText::SmRequestAddress,
     .property = PropertyInfo(kAddress),
     .missing = NamedText::SmNeedsAddress,
     .dependsOn = "rbMail"},
    rows::Check("cbPublicKey", NamedText::SmWithPublicKey, kWithPublicKey),
};

// Returns nothing after a cancel or an error, which is shown.
std::optional<std::string> LoadPublicKey(Services& services, QWidget* owner) {
    TOpenDialog dialog;
    dialog.title = Lng(NamedText::SmLoadPublicKey);
    dialog.fileName = QStringLiteral("pubkey-for-encyrption");
    dialog.initialDir = ToQt(services.settings.Get<"Last save public key path">());
    if (!dialog.Execute(owner)) return std::nullopt;
    const std::filesystem::path file = dialog.fileName.toStdString();
    const Result<std::string> bytes = PlainFiles().Read(file);
    const Result<std::string> key = bytes ? ReadPublicKey(*bytes) : bytes.error();
    if (!key) {
        ShowError(owner, Error(key.error().kind, GetLng(NamedText::SmPublicKeyNotLoaded), key.error().text));
        return std::nullopt;
    }
    services.settings.Set<"Last save public key path">(file.parent_path().string());
    return *key;
}

}

std::optional<QString> AskForText(QWidget* owner, const QString& caption, TextId prompt, bool isSecret) {
    OkCancelDialog dialog(owner, "TextQuestion", caption);
    auto* field = Named<QLineEdit>("eValue");
    field->setEchoMode(isSecret ? QLineEdit::Password : QLineEdit::Normal);
    field->setAccessibleName(Lng(prompt));
    field->setMinimumWidth(field->fontMetrics().averageCharWidth() * 48);
    dialog.Add(addrbook::MakeNote("lPrompt", Lng(prompt)));
    dialog.Add(field);
    field->setFocus();
    return dialog.Run() ? std::optional(field->text()) : std::nullopt;
}

std::vector<NameAttribute> NameAttributesOf(const addrbook::TAddressItem& contact) {
    constexpr std::size_t kSerialBytes = 4;
    std::vector<NameAttribute> name;
    for (const auto& [field, type] : kFields)
        if (const std::string text = Join(SplitLines(Trim(contact.GetField(field))), ", "); !text.empty())
            name.push_back({type, text});
    if (const addrbook::Gender gender = contact.GetGender();
        gender == addrbook::Gender::Male || gender == addrbook::Gender::Female)
        name.push_back({kGender, gender == addrbook::Gender::Male ? "M" : "F"});
    for (const std::string& address : contact.Addresses()) name.push_back({"emailAddress", address});
    for (const AttributeType& type : kTypes)
        if (const auto found = std::ranges::find(name, std::string(type.name), &NameAttribute::type);
            found != name.end()) {
            name.push_back({"commonName", found->value});
            break;
        }
    name.push_back({"serialNumber", crypto::LowerHex(crypto::RandomBytes(kSerialBytes))});
    return name;
}

bool EditNameAttributes(QWidget* owner, const std::vector<NameAttribute>& name,
                        const std::function<bool(QWidget*, const std::vector<NameAttribute>&)>& use) {
    OkCancelDialog dialog(owner, "TX509NameAttrSelForm", Lng(NamedText::SmGenerateCaption));
    auto* table = Named<QTableWidget>("lvAttributes", 0, 2);
    table->setAccessibleName(dialog.windowTitle());
    table->setHorizontalHeaderLabels({Lng(NamedText::SmAttribute), Lng(NamedText::SmValue)});
    table->horizontalHeader()->setStretchLastSection(true);
    table->verticalHeader()->hide();
    table->setShowGrid(false);
    table->setTabKeyNavigation(false);
    table->setEditTriggers(QAbstractItemView::AllEditTriggers);
    for (const NameAttribute& attribute : name) AddRow(*table, attribute);
    table->resizeColumnToContents(0);
    dialog.Add(addrbook::MakeNote("lNote", Lng(NamedText::SmGenerateNote)));
    dialog.Add(table, 1);
    dialog.AddButton("bAdd", Lng(NamedText::SmAddAttribute), [table] {
        AddRow(*table, {"emailAddress", {}});
        table->setCurrentCell(table->rowCount() - 1, 1);
    });
    dialog.canAccept = [&] {
        dialog.OkButton().setFocus(); // This ends the editing of a cell.
        std::vector<NameAttribute> edited;
        for (int row = 0; row < table->rowCount(); ++row)
            if (const QString value = table->item(row, 1)->text().trimmed(); !value.isEmpty())
                edited.push_back({static_cast<QComboBox*>(table->cellWidget(row, 0))
                                      ->currentData()
                                      .toString()
                                      .toStdString(),
                                  value.toStdString()});
        if (!std::ranges::count(edited, std::string("emailAddress"), &NameAttribute::type))
            return Succeeded(&dialog, Error(GetLng(NamedText::SmNeedsEmail)));
        return use(&dialog, edited);
    };
    dialog.resize(560, 400);
    return dialog.Run();
}

std::optional<std::string> AskHowToExport(QWidget* owner, const QString& caption, const std::string& list,
                                          bool hasKeys) {
    OkCancelDialog dialog(owner, "ExportCertificates", caption);
    auto* text = Named<QPlainTextEdit>("mCertificates", ToQt(list));
    text->setReadOnly(true);
    text->setAccessibleName(caption);
    auto* withKeys = Named<QCheckBox>("cbPrivateKeys", Lng(NamedText::SmWithKeys));
    auto *password = Named<QLineEdit>("ePassword"), *repeated = Named<QLineEdit>("eRepeat");
    auto* secret = new QWidget;
    auto* form = new QFormLayout(secret);
    form->addRow(Lng(NamedText::SmPassword), password);
    form->addRow(Lng(NamedText::SmRepeat), repeated);
    for (QLineEdit* field : {password, repeated}) field->setEchoMode(QLineEdit::Password);
    dialog.Add(text, 1);
    dialog.Add(withKeys);
    dialog.Add(secret);
    withKeys->setEnabled(hasKeys);
    secret->setEnabled(false);
    QObject::connect(withKeys, &QCheckBox::toggled, secret, &QWidget::setEnabled);
    dialog.OkButton().setText(Lng(NamedText::SmExportButton));
    dialog.canAccept = [&] {
        return !withKeys->isChecked() ||
               (!password->text().isEmpty() && password->text() == repeated->text()) ||
               Succeeded(&dialog, Error(GetLng(NamedText::SmNeedsPassword)));
    };
    dialog.resize(640, 340);
    if (!dialog.Run()) return std::nullopt;
    return withKeys->isChecked() ? password->text().toStdString() : "";
}

std::optional<RequestTarget> AskWhereToSendRequest(Services& services, QWidget* owner) {
    TDataContainer values;
    PageDialog dialog("TSendCSRForm", Lng(NamedText::SmRequestCaption), values, services.secrets, owner);
    dialog.AddPage("RequestPage", kRequestRows);
    if (!dialog.Run()) return std::nullopt;
    const auto kind = static_cast<RequestTarget::Kind>(values.Get(kDestination));
    const std::optional<std::string> key =
        values.Get(kWithPublicKey) ? LoadPublicKey(services, owner) : std::string();
    if (!key) return std::nullopt;
    if (kind != RequestTarget::File) return RequestTarget{kind, values.Get(kAddress), *key};
    TSaveDialog file;
    file.filter = Lng(NamedText::SmRequestFilter);
    file.fileName = QStringLiteral("request.csr");
    file.initialDir = ToQt(services.settings.Get<"Last request export path">());
    if (!file.Execute(owner)) return std::nullopt;
    const std::filesystem::path path = file.fileName.toStdString();
    services.settings.Set<"Last request export path">(path.parent_path().string());
    return RequestTarget{kind, path, *key};
}

}
