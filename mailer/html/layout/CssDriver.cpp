#include "html/layout/CssDriver.h"

#include "core/Unicode.h"
#include "html/css/StyledDocument.h"
#include "html/layout/BoxLayout.h"
#include "html/layout/TreeBuilder.h"
#include "message/charsets/Charset.h"

namespace mailer::html {
namespace {

constexpr std::size_t kSliceBytes = 8 * 1024;
// A stopped document has at least this much HTML and text.
constexpr std::size_t kLeastBytes = 256 * 1024;
constexpr int kLeastLength = 100'000;

// Old mail programs label everything as Western and mark text in other scripts only with LANG.
std::optional<std::string> RecodeForLanguage(const Charset& western, std::string_view text,
                                             std::string_view language) {
    struct Row {
        std::string_view language, charset;
    };
    constexpr Row kCharsets[] = {{"ru", "windows-1251"}, {"ua", "windows-1251"}, {"gr", "windows-1253"},
                                 {"he", "windows-1255"}, {"ar", "windows-1256"}, {"cz", "windows-1250"},
                                 {"zh", "gb2312"}};
    for (const Row& row : kCharsets) {
        if (!EqualNoCase(Trim(language), row.language)) continue;
        if (const auto rawText = western.Encode(text)) return CharsetOf(row.charset).Decode(*rawText);
    }
    return std::nullopt;
}

// Takes the bytes over if they need no conversion, because copying a long document takes a while.
std::string TakeText(std::string& rawHtml, const Charset& charset) {
    constexpr std::uint32_t kUtf8 = 65001;
    const bool isText =
        charset.CodePage() == kUtf8 && IsValidUtf8(rawHtml) && !rawHtml.starts_with("\xEF\xBB\xBF");
    return isText ? std::move(rawHtml) : charset.Decode(rawHtml);
}

}

TCssDriver::TCssDriver(LayoutHost& host) : TCssDriver(host, "", Utf8Charset(), {}) { Stop(); }

TCssDriver::TCssDriver(LayoutHost& host, std::string rawHtml, const Charset& charset, Setup setup)
    : host_(host),
      setup_(std::move(setup)),
      html_(TakeText(rawHtml, charset)),
      source_(std::make_unique<StyledDocument>(setup_.defaultStyleSheet)) {
    constexpr std::uint32_t kWindowsWestern = 1252, kIsoWestern = 28591;
    const bool isWestern = charset.CodePage() == kWindowsWestern || charset.CodePage() == kIsoWestern;
    if (isWestern && html_.size() != rawHtml.size()) westernCharset_ = &CharsetOf("windows-1252");
    document_.body = std::make_unique<TFormatBox>(FormatKind::Body, source_->Body());
}

TCssDriver::~TCssDriver() = default;

bool TCssDriver::Step() {
    if (builder_) return builder_->Step();
    const std::string_view slice = std::string_view(html_).substr(parsed_, kSliceBytes);
    parsed_ += slice.size();
    slice.empty() ? StartBuilding() : source_->Feed(slice);
    return true;
}

bool TCssDriver::Stop() {
    while (!builder_ && parsed_ < kLeastBytes) Step();
    const bool isParsed = parsed_ >= html_.size();
    if (!builder_) StartBuilding();
    while (builder_->Step()) {
        if (document_.Length() < kLeastLength) continue;
        builder_->Stop();
        return false;
    }
    return isParsed;
}

// Building starts only now, so that every element has its final style and all its children.
void TCssDriver::StartBuilding() {
    source_->Finish();
    std::string().swap(html_);
    // Reserved memory costs nothing until it is used, whereas growing would briefly hold the text twice.
    document_.text.reserve(parsed_);
    document_.lines.clear();
    document_.maxWordLength = setup_.options.maxWordLength;
    TreeBuilder::Recoder recoder;
    if (westernCharset_) recoder = std::bind_front(RecodeForLanguage, std::cref(*westernCharset_));
    builder_ = std::make_unique<TreeBuilder>(*source_, document_, host_, setup_.options,
                                             setup_.printedBorderWidth, std::move(recoder));
}

void TCssDriver::Layout(Size window) { LayOutDocument(document_, host_, setup_.options, window); }

int TCssDriver::PreferredWidth() { return MeasureDocument(document_, host_, setup_.options).max; }

const TDTDparsing& TCssDriver::Parser() const { return source_->Parser(); }

}
