#include "addrbook/ui/contacts/BookFiles.h"

#include <QCheckBox>
#include <QClipboard>
#include <QDir>
#include <QFileInfo>
#include <QFormLayout>
#include <QGuiApplication>
#include <QInputDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <algorithm>
#include <array>

#include "addrbook/Export.h"
#include "addrbook/Import.h"
#include "addrbook/formats/CertificateStore.h"
#include "addrbook/formats/Csv.h"
#include "addrbook/formats/Ldif.h"
#include "addrbook/ui/contacts/ContactGrid.h"
#include "addrbook/ui/contacts/FilterGrid.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "core/CountText.h"
#include "core/Log.h"
#include "core/SwitchParameters.h"
#include "store/config/Settings.h"
#include "ui/base/Clipboard.h"
#include "ui/base/TextNames.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/CommandLine.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Services.h"

namespace mailer::addrbook {

namespace fs = std::filesystem;

namespace {

using namespace NamedText;

constexpr TextId kFilters[] = {AbVCardFilter, AbLdifFilter, AbCsvFilter};
constexpr std::size_t kMaxCsvColumns = 256;
constexpr char kLdifType[] = "text/x-ldif";

// The fields that a column of a table can fill, in the order in which they are offered.
std::vector<std::pair<int, QString>> ImportableFields() {
    using namespace Field;
    std::vector<std::pair<int, QString>> fields{{DisplayName, FieldCaption(DisplayName)},
                                                {FirstName, Lng(AbFirstName).remove(u'&')},
                                                {MiddleName, Lng(AbMiddleName).remove(u'&')},
                                                {LastName, Lng(AbLastName).remove(u'&')}};
    for (int code : {Email, Handle, Birthday, NamePrefix, NameSuffix})
        fields.emplace_back(code, FieldCaption(code));
    for (int code = HomeStreet; code <= Notes; ++code) fields.emplace_back(code, FieldCaption(code));
    return fields;
}

// Asks which field each column of a table fills.
class TImportAddrForm final : public OkCancelDialog {
public:
    TImportAddrForm(QWidget* owner, const std::vector<CsvRow>& rows)
        : OkCancelDialog(owner, "ImportAddrForm", Lng(AbImportFormCaption)), rows_(rows) {
        QStringList captions{Lng(AbSkipColumn)};
        for (const auto& [code, caption] : fields_) captions += caption;
        grid_ = new TFilterGrid({{Lng(AbColumnTitle), Lng(AbFieldTitle), Lng(AbImportTitle)},
                                 {captions, {Lng(AbYes), Lng(AbNo)}},
                                 true});
        std::vector<std::string> lines;
        for (std::size_t i = 0; i < std::min(rows[0].size(), kMaxCsvColumns); ++i) {
            const std::string& title = rows[0][i];
            const auto named = FieldOfCsvTitle(title);
            const auto code = title.find('@') != title.npos ? Field::Email : named;
            const auto at =
                std::ranges::find_if(fields_, [&](const auto& field) { return field.first == code; });
            const std::string sample = rows.size() > 1 && i < rows[1].size() ? " (" + rows[1][i] + ")" : "";
            lines.push_back(static_cast<char>('0' + (at == fields_.end() ? 0 : at - fields_.begin() + 1)) +
                            ("0" + title + sample));
            if (named) hasTitles_->setChecked(true);
        }
        grid_->LoadRows(std::move(lines));
        Content().addWidget(grid_, 1);
        Content().addWidget(hasTitles_);
        resize(640, 480);
    }

    std::vector<TAddressItem> Contacts() const {
        std::vector<std::optional<int>> codes;
        for (const std::string& line : grid_->GetRows())
            codes.push_back(line[0] == '0' || line[1] != '0' ? std::nullopt
                                                             : std::optional(fields_[line[0] - '1'].first));
        std::vector<TAddressItem> contacts;
        for (std::size_t i = hasTitles_->isChecked(); i < rows_.size(); ++i)
            contacts.push_back(ContactOfCsvRow(rows_[i], codes));
        return contacts;
    }

private:
    const std::vector<CsvRow>& rows_;
    const std::vector<std::pair<int, QString>> fields_ = ImportableFields();
    QCheckBox* const hasTitles_ = Named<QCheckBox>("cbTitles", Lng(AbFirstLineHasTitles));
    TFilterGrid* grid_;
};

Result<ImportReport> Import(QWidget* owner, TAddressBook& book, EntryId group, const std::string& password,
                            const std::function<Result<ImportReport>(const ImportOptions&)>& read) {
    Result<ImportReport> report = ImportReport();
    const Status done = RunWithProgress(owner, Text::ImportingAddresses, [&](const WorkControl& control) {
        constexpr std::size_t kReportStep = 100;
        report = read({password, [&](std::size_t count) {
                           if (count % kReportStep == 0)
                               control.showStatus(FormatText(Text::ItemsImported, FormatCount(count)));
                           return !control.stop.stop_requested();
                       }});
        if (!report || group == kNoEntry) return StatusOf(report);
        return book.Edit([&](BookEdit& edit) {
            edit.AddMembers(group, report->contacts);
            return Status();
        });
    });
    return done ? report : done.error();
}

Result<ImportReport> ImportStream(QWidget* owner, ContactFormat format, const fs::path& path,
                                  TAddressBook& book, EntryId group, const std::string& password = {}) {
    return Import(owner, book, group, password, [&](ImportOptions options) -> Result<ImportReport> {
        auto file = PlainFiles().Open(path, platform::OpenMode::Read);
        if (!file) return file.error();
        std::error_code unknown;
        if (const auto time = fs::last_write_time(path, unknown); !unknown)
            options.written = std::chrono::floor<std::chrono::seconds>(std::chrono::file_clock::to_sys(time));
        FileInput input(std::move(*file));
        return (format == ContactFormat::VCard ? ImportVCards : ImportLdif)(input, book, options);
    });
}

Result<ImportReport> ImportTable(QWidget* owner, const fs::path& path, TAddressBook& book, EntryId group) {
    auto bytes = PlainFiles().Read(path);
    if (!bytes) return bytes.error();
    const std::vector<CsvRow> rows = ParseCsv(std::move(*bytes));
    if (rows.empty()) return ImportReport();
    TImportAddrForm form(owner, rows);
    if (form.exec() != QDialog::Accepted) return Error(ErrorKind::Cancelled, {});
    return Import(owner, book, group, {}, [&, contacts = form.Contacts()](const ImportOptions& options) {
        return ImportContacts(contacts, book, options);
    });
}

// Returns the password for private keys, which is empty if they stay in the book; nothing for Cancel.
std::optional<std::string> AskAboutKeys(QWidget* owner, const std::vector<Contact>& contacts) {
    const auto hasKey = [](const Contact& each) {
        return each->Text(Field::CertificateSerials).find('P') != std::string::npos;
    };
    if (std::ranges::none_of(contacts, hasKey)) return "";
    OkCancelDialog dialog(owner, "ExportKeys", Lng(AbExportingCaption));
    auto* form = new QFormLayout;
    dialog.Content().addWidget(MakeNote("lNote", Lng(AbExportKeysNote)));
    dialog.Content().addLayout(form);
    auto *password = Named<QLineEdit>("ePassword"), *repeated = Named<QLineEdit>("eRepeat");
    for (QLineEdit* field : {password, repeated}) field->setEchoMode(QLineEdit::Password);
    form->addRow(Lng(AbPassword), password);
    form->addRow(Lng(AbRepeatPassword), repeated);
    dialog.canAccept = [&] {
        return password->text() == repeated->text() || Succeeded(&dialog, Error(GetLng(AbPasswordsDiffer)));
    };
    return dialog.exec() == QDialog::Accepted ? std::optional(password->text().toStdString()) : std::nullopt;
}

// Returns whether an LDIF file holds a certificate store that needs a password.
bool HasProtectedKeys(QWidget* owner, const fs::path& path) {
    const auto search = [&](const WorkControl& control) -> Status {
        auto file = PlainFiles().Open(path, platform::OpenMode::Read);
        if (!file) return file.error();
        FileInput input(std::move(*file));
        LdifReader reader(input);
        for (std::optional<TLDAPItem> entry; !control.stop.stop_requested() && (entry = reader.Next());)
            for (const std::string& store : entry->RawValues("userPKCS12"))
                if (!CertificateStore::Read(store)) return {};
        return Error(ErrorKind::NotFound, {});
    };
    return bool(RunWithProgress(owner, Text::ImportingAddresses, search));
}

// The file is replaced only by a complete export.
Status ExportFile(QWidget* owner, ContactFormat format, const fs::path& path,
                  const std::vector<Contact>& contacts, const std::vector<Group>& groups,
                  const std::string& keyPassword) {
    Result<std::size_t> leftOut = std::size_t{0};
    const Status done = RunWithProgress(owner, AbExportingCaption, [&](const WorkControl& control) -> Status {
        std::string text;
        StringOutput output(text);
        const Status made = format == ContactFormat::VCard ? ExportVCards(output, contacts)
                            : format == ContactFormat::Csv
                                ? ExportCsv(output, contacts)
                                : StatusOf(leftOut = ExportLdif(output, contacts, groups, keyPassword));
        if (control.stop.stop_requested()) return Error(ErrorKind::Cancelled, {});
        return made ? PlainFiles().Replace(path, text, platform::Previous::Drop) : made;
    });
    if (done && *leftOut > 0) TellUser(FormatText(AbStoresLeftOut, *leftOut));
    // In a vCard file a group would come back as one contact.
    if (done && format != ContactFormat::Ldif && !groups.empty())
        ShowMessage(owner, ToQt(FormatText(AbGroupsLeftOut, groups.size())), PromptIcon::Warning);
    return done;
}

struct TLdifImpExData {
    std::string output, book, group;
    std::vector<std::string> inputs;
    bool deletesInputs = false, namesLdif = false;

    explicit TLdifImpExData(std::string_view parameters) {
        for (const auto& [key, value] : ParseSwitchParameters(parameters)) {
            const auto is = [&key = key](std::initializer_list<std::string_view> names) {
                return std::ranges::find(names, key) != names.end();
            };
            if (is({"DIR", "D", "OUT", "O"})) output = Trim(value);
            if (is({"IN", "I", "FILE", "INFILE"})) inputs.push_back(value);
            if (is({"AB", "B", "BOOK", "ADDRBOOK", "ADDRESSBOOK"})) book = value;
            if (is({"G", "AG", "GROUP"})) group = value;
            deletesInputs |= is({"DEL", "DELETE", "W"});
            namesLdif |= is({"LDIF"});
        }
    }
};

void RunLdifJob(BookContext& context, const TLdifImpExData& job, bool imports) {
    CommandLine* const line = context.services.interfaces.Find<CommandLine>();
    const auto resolve = [&](const std::string& name) {
        return line ? line->ResolvePath(name) : fs::absolute(name);
    };
    const auto fail = [&](const Error& error) { line ? line->Fail(error) : TellUser(error.text); };
    QWidget* owner = &context.services.window.Widget();
    BookPtr book = context.books.FindBook(job.book);
    // Another book would get the contacts, or be exported in its place.
    if (!book && !Trim(job.book).empty()) return fail(Error(FormatText(AbNoSuchBook, job.book)));
    if (!book) book = context.CurrentBook();
    const Group group = job.book.empty() ? context.books.FindGroup(job.group)
                                         : Group{book, book->Contents()->FindGroupByName(job.group)};
    if (!group && !Trim(job.group).empty()) return fail(Error(FormatText(AbNoSuchGroup, job.group)));
    if (group) book = group.book;
    if (!imports) {
        const std::string path = job.output.empty() && !job.inputs.empty() ? job.inputs[0] : job.output;
        if (path.empty()) return;
        const Status done = ExportFile(owner, ContactFormat::Ldif, resolve(path),
                                       ContactsOf(book, group ? group->id : kNoEntry),
                                       group ? std::vector{group} : GroupsOf(book), {});
        if (!done) fail(done.error());
        return;
    }
    for (const std::string& input : job.inputs) {
        const QFileInfo pattern(resolve(input));
        // A name without wildcards is opened even if there is no such file, so that this is reported.
        for (const QFileInfo& file : pattern.isFile() || input.find_first_of("*?") == input.npos
                                         ? QFileInfoList{pattern}
                                         : pattern.dir().entryInfoList({pattern.fileName()}, QDir::Files)) {
            const auto report = ImportStream(owner, ContactFormat::Ldif, file.filesystemFilePath(), *book,
                                             group ? group->id : kNoEntry);
            if (!report)
                fail(report.error());
            else if (report->failed + report->failedCertificates > 0)
                fail(Error(file.fileName().toStdString() + ": " + report->ToText()));
            else if (job.deletesInputs && report->read > 0)
                QFile::remove(file.filePath());
        }
    }
}

}

void ImportFile(QWidget* owner, ContactFormat format, const fs::path& file, const BookPtr& book,
                EntryId group) {
    std::string password;
    if (format == ContactFormat::Ldif && HasProtectedKeys(owner, file)) {
        bool isGiven = false;
        password = QInputDialog::getText(owner, Lng(Text::ImportingAddresses), Lng(AbFilePassword),
                                         QLineEdit::Password, {}, &isGiven)
                       .toStdString();
        if (!isGiven) return;
    }
    const auto report = format == ContactFormat::Csv
                            ? ImportTable(owner, file, *book, group)
                            : ImportStream(owner, format, file, *book, group, password);
    if (Succeeded(owner, StatusOf(report))) ShowMessage(owner, ToQt(report->ToText()));
}

void ChooseAndImport(BookContext& context, QWidget* owner, ContactFormat format, const BookPtr& book,
                     EntryId group) {
    Settings& settings = context.services.settings;
    TOpenDialog dialog;
    dialog.filter = Lng(kFilters[int(format)]);
    dialog.initialDir = ToQt(settings.Get<"Last address import path">());
    dialog.allowMultiSelect = true;
    if (!dialog.Execute(owner)) return;
    settings.Set<"Last address import path">(QFileInfo(dialog.fileName).path().toStdString());
    for (const QString& file : dialog.files) ImportFile(owner, format, file.toStdString(), book, group);
}

void ChooseAndExport(BookContext& context, QWidget* owner, ContactFormat format,
                     const std::vector<Contact>& contacts, const std::vector<Group>& groups) {
    TSaveDialog dialog;
    dialog.defaultExtension = std::array{"vcf", "ldif", "csv"}[std::size_t(format)];
    dialog.filter = Lng(kFilters[int(format)]);
    dialog.initialDir = ToQt(context.services.settings.Get<"Last address import path">());
    if (!dialog.Execute(owner)) return;
    const auto password = format == ContactFormat::Ldif ? AskAboutKeys(owner, contacts) : "";
    if (password)
        Succeeded(owner,
                  ExportFile(owner, format, dialog.fileName.toStdString(), contacts, groups, *password));
}

void CopyToClipboard(QWidget* owner, const std::vector<Contact>& contacts) {
    std::string text;
    const Status made = RunWithProgress(owner, AbExportingCaption, [&](const WorkControl&) {
        StringOutput output(text);
        return StatusOf(ExportLdif(output, contacts));
    });
    if (!Succeeded(owner, made)) return;
    auto* data = new QMimeData;
    data->setData(kLdifType, QByteArray::fromStdString(text));
    data->setText(ToQt(Join(RecipientsOf(contacts), ", ")));
    QGuiApplication::clipboard()->setMimeData(data);
}

void PasteFromClipboard(QWidget* owner, const BookPtr& book, EntryId group) {
    const QMimeData* data = ReadClipboard();
    std::string text = data ? data->data(kLdifType).toStdString() : "";
    // Other programs offer LDIF as plain text.
    if (data && text.empty()) text = data->text().toStdString();
    if (!StartsWithNoCase(Trim(text), "dn:") && !StartsWithNoCase(Trim(text), "version:"))
        return ShowMessage(owner, Lng(NothingToPaste));
    const auto report = Import(owner, *book, group, {}, [&](const ImportOptions& options) {
        const auto file = std::make_shared<MemoryFile>(std::move(text));
        FileInput input(file);
        return ImportLdif(input, *book, options);
    });
    if (Succeeded(owner, StatusOf(report)) && report->failed + report->failedCertificates > 0)
        ShowMessage(owner, ToQt(report->ToText()));
}

bool RunLdifSwitch(BookContext& context, std::string_view line) {
    for (const std::string_view name : {"/LDIFIMPORT", "/LDIFEXPORT", "/IMPORT", "/EXPORT"}) {
        if (!StartsWithNoCase(line, name)) continue;
        const TLdifImpExData job(line.substr(name.size()));
        if (!name.starts_with("/LDIF") && !job.namesLdif) return false;
        RunLdifJob(context, job, name.ends_with("IMPORT"));
        return true;
    }
    return false;
}

}
