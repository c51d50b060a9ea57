/*
 * Inserts text files into an editor control and saves its selection to a file. Attach routes the
 * control's two signals to LoadText and SaveText, which show a dialog and turn the chosen file
 * type into a charset name. ReadFile and WriteFile then do the work without any user interface and
 * return errors for the callers to show. When WriteFile reports Invalid, SaveText offers UTF-8 and
 * calls it a second time with `convert` set.
 */
#include "editctl/filer/Filer.h"

#include <QFileInfo>
#include <QStringList>
#include <algorithm>
#include <span>

#include "core/Texts.h"
#include "editctl/filer/TextNames.h"
#include "editctl/view/PlainEd.h"
#include "message/charsets/Charset.h"
#include "message/charsets/CharsetNames.h"
#include "message/charsets/TextFile.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer::editctl {

namespace {

enum class Encoding { Automatic, Windows, Dos, Utf8, Utf16 };

// The order matters: the dialogs report a type by its position, TypesOf cuts the Save list out by
// index, and kUtf8SaveType counts within that list.
constexpr struct FileType {
    TextId caption;
    const char* masks;
    Encoding encoding;
} kTypes[] = {
    {NamedText::FilerText, "*.txt;*.text", Encoding::Automatic},
    {NamedText::FilerTextWindows, "*.txt;*.text", Encoding::Windows},
    {NamedText::FilerTextDos, "*.txt;*.text", Encoding::Dos},
    {NamedText::FilerTextUtf8, "*.txt;*.text;*.utf8", Encoding::Utf8},
    {NamedText::FilerTextUtf16, "*.txt;*.text", Encoding::Utf16},
    {NamedText::FilerAnyWindows, "*.*", Encoding::Windows},
    {NamedText::FilerAnyDos, "*.*", Encoding::Dos},
    {NamedText::FilerAnyUtf8, "*.*", Encoding::Utf8},
    {NamedText::FilerAnyUtf16, "*.*", Encoding::Utf16},
    {NamedText::FilerAll, "*.*", Encoding::Automatic},
};
// Counted from 1 within the Save list, which starts at the second entry of kTypes: Windows 1, Dos
// 2, Utf8 3.
constexpr int kUtf8SaveType = 3;

std::span<const FileType> TypesOf(TWMEFiler::Dialog dialog) {
    return dialog == TWMEFiler::Dialog::Save ? std::span(kTypes).subspan(1, 4)
                                             : std::span<const FileType>(kTypes);
}

std::uint32_t CodePageOf(Encoding encoding) {
    return encoding == Encoding::Dos ? DosCodePage() : LegacyCodePage();
}

// A path that does not exist passes the check, so that opening it yields the actual error.
Result<std::string> ReadBytes(const std::filesystem::path& path) {
    // Opening a pipe or a device could block.
    if (std::error_code ignored; exists(path, ignored) && !is_regular_file(path, ignored))
        return Error(ErrorKind::Refused, GetLng(NamedText::FilerNotAFile));
    // 256 MiB, or 268,435,456 bytes.
    constexpr std::uint64_t kMaxSize = std::uint64_t{256} << 20;
    const auto file = platform::File::Open(path, platform::OpenMode::Read);
    if (!file) return file.error();
    return (*file)->ReadWhole(kMaxSize);
}

}

// Captions and masks alternate, separated by "|", in the same order that CharsetOfType uses to
// look up the index.
QString TWMEFiler::BuildFilter(Dialog dialog) {
    QStringList parts;
    for (const FileType& type : TypesOf(dialog))
        parts << Lng(type.caption, CodePageOf(type.encoding)) << type.masks;
    return parts.join(u'|');
}

std::string TWMEFiler::CharsetOfType(Dialog dialog, int filterIndex) {
    // The index counts from 1. A 0 wraps around to a huge number, fails the size check below and
    // thus means detection, like an index past the end.
    const auto index = std::size_t(filterIndex - 1);
    const Encoding encoding =
        index < TypesOf(dialog).size() ? TypesOf(dialog)[index].encoding : Encoding::Automatic;
    if (encoding == Encoding::Automatic) return {};
    if (encoding == Encoding::Utf16) return std::string(kUtf16Little);
    const Charset* charset =
        encoding == Encoding::Utf8 ? nullptr : FindCharsetByCodePage(CodePageOf(encoding));
    // UTF-8 is also the fallback when no charset is found for the code page.
    return charset ? charset->Name() : std::string(kUtf8);
}

Result<std::string> TWMEFiler::ReadFile(const std::filesystem::path& path, std::string_view charset) {
    const Result<std::string> bytes = ReadBytes(path);
    if (!bytes) return bytes.error();
    constexpr char kEndOfFile = 0x1A;
    const std::string text = DecodeTextFile(*bytes, charset).text;
    // Drops the end-of-file character and whatever follows; without one, find returns npos and the
    // text stays whole. The search must follow decoding, because a 0x1A byte can be half of a
    // UTF-16 character: U+041A is stored as 1A 04.
    return text.substr(0, text.find(kEndOfFile));
}

// An existing file's encoding wins over `charset` unless its bytes fit both. The new content is
// built completely in memory before ReplaceTextFile is called, so the error returns leave the file
// as it was.
Status TWMEFiler::WriteFile(const std::filesystem::path& path, std::string_view text,
                            std::string_view charset, WriteOptions options) {
    Result<std::string> bytes = options.append ? ReadBytes(path) : std::string();
    if (!bytes) return bytes.error();
    DecodedText present = DecodeTextFile(*bytes);
    // The bytes alone do not tell one 8-bit charset from another, and ASCII fits all of them.
    const bool isAscii = std::ranges::all_of(*bytes, [](char c) { return c > 0; });
    const bool isEightBit =
        !present.charset.starts_with("utf-") && !present.charset.starts_with(kUtf16Little);
    // Decodes again with the chosen charset when the file is empty, when it is ASCII, or when both
    // sides are 8-bit. Choosing UTF-16 does not change an ASCII file, where two-byte characters
    // would not match the rest, and choosing UTF-8 does not change an 8-bit one: a file holding E4
    // gets another E4 for "ä".
    if (bytes->empty() || (charset != kUtf16Little && (isAscii || (isEightBit && charset != kUtf8))))
        present = DecodeTextFile(*bytes, charset);

    PlainFiles files;
    // The last argument is true only for UTF-16 text that starts a file, where the mark FF FE
    // belongs; appended text must not repeat it. The old bytes are kept as they are, not encoded
    // again.
    if (const auto added = EncodeTextFile(text, present.charset, bytes->empty() && charset == kUtf16Little))
        return ReplaceTextFile(files, path, *bytes + *added);
    // Converting rewrites the old content from its decoded text, so it is done only if that text
    // is complete. Otherwise the Invalid error is returned again.
    if (options.convert && present.isComplete) return ReplaceTextFile(files, path, present.text.append(text));
    return Error(ErrorKind::Invalid, FormatText(NamedText::FilerWouldLose, present.charset));
}

QString TWMEFiler::LoadText(QWidget* owner) {
    TOpenDialog dialog;
    dialog.title = Lng(NamedText::FilerRead);
    dialog.filter = BuildFilter(Dialog::Open);
    if (!dialog.Execute(owner)) return {};
    const std::string path = dialog.fileName.toStdString();
    const Result<std::string> text = ReadFile(path, CharsetOfType(Dialog::Open, dialog.filterIndex));
    if (text) return QString::fromStdString(*text);
    // Names the path in the message and keeps the original error text as the detail.
    ShowError(owner, Error(text.error().kind, FormatText(Text::ErrorReadingFile, path), text.error().text));
    return {};
}

void TWMEFiler::SaveText(QWidget* owner, const QString& text) {
    TSaveDialog dialog;
    dialog.title = Lng(NamedText::FilerSave);
    dialog.filter = BuildFilter(Dialog::Save);
    dialog.filterIndex = kUtf8SaveType;
    // The question below replaces the dialog's own, since it also offers to append.
    dialog.confirmsOverwrite = false;
    if (text.isEmpty() || !dialog.Execute(owner)) return;
    // The suffix is added before the check for an existing file, so that "notes" asks about
    // "notes.txt" if that is what would be written. An existing file without a suffix keeps its
    // name.
    if (const QFileInfo file(dialog.fileName); file.suffix().isEmpty() && !file.exists())
        dialog.fileName += ".txt";
    const std::string path = dialog.fileName.toStdString(),
                      charset = CharsetOfType(Dialog::Save, dialog.filterIndex);

    WriteOptions options;
    if (QFileInfo(dialog.fileName).isFile()) {
        const Answer answer = ShowConfirmation(owner, {.caption = dialog.title.toStdString(),
                                                       .text = FormatText(NamedText::FilerExists, path),
                                                       .buttons = Buttons::OverwriteAppendCancel,
                                                       .icon = PromptIcon::Question});
        if (answer == Answer::Cancel) return;
        options.append = answer == Answer::Yes;
    }
    Status written = WriteFile(path, text.toStdString(), charset, options);
    // Nothing has been written at this point, so the second attempt starts from the same file and
    // keeps the choice to append.
    if (!written && written.error().kind == ErrorKind::Invalid) {
        options.convert = ShowConfirmation(owner, {.text = written.error().text + "\r\r" +
                                                           GetLng(NamedText::FilerOfferUtf8),
                                                   .buttons = Buttons::OkCancel,
                                                   .icon = PromptIcon::Warning}) == Answer::Ok;
        if (!options.convert) return;
        written = WriteFile(path, text.toStdString(), charset, options);
    }
    if (!written)
        ShowError(owner, Error(written.error().kind, FormatText(NamedText::FilerWriteFailed, path),
                               written.error().text));
}

void TWMEFiler::Attach(TPlainEdW& control) {
    // Passing the control as context ends the connection with it, so the captured reference cannot
    // dangle. An empty text is not inserted, which leaves the control unchanged after a cancelled
    // dialog.
    QObject::connect(&control, &TPlainEdW::BlockRead, [&control] {
        if (const QString text = LoadText(&control); !text.isEmpty()) control.InsertText(text);
    });
    QObject::connect(&control, &TPlainEdW::BlockWrite,
                     [&control] { SaveText(&control, control.GetSelText()); });
}

}
