#pragma once

#include <cstddef>
#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "message/text/Quoting.h"
#include "store/folders/MailStore.h"
#include "templates/TemplateHelp.h"
#include "templates/TemplateState.h"
#include "templates/parser/TemplateTree.h"

namespace mailer::templates {

// The parameters of one macro call, counted from 0. Each is expanded once, when it is first read; a missing
// one is empty.
class TMacroParams {
public:
    TMacroParams(TTemplateProcessor& processor, const std::vector<TemplateParameter>& parameters)
        : processor_(processor), parameters_(parameters), values_(parameters.size()) {}

    std::size_t Count() const { return parameters_.size(); }
    const TemplateText& GetPieces(std::size_t index);
    const std::string& Get(std::size_t index) { return GetPieces(index).Text(); }
    std::optional<std::int64_t> GetNumber(std::size_t index);
    // Returns the parameter as it was written.
    std::string_view GetEncoded(std::size_t index) const;
    // Returns the parameter's text if it contains no macro.
    std::optional<std::string_view> GetConstant(std::size_t index) const;

    // Whether a parameter that was read holds text from outside.
    bool HasOutsideText() const;

private:
    TTemplateProcessor& processor_;
    const std::vector<TemplateParameter>& parameters_;
    std::vector<std::optional<TemplateText>> values_;
};

// Expands templates. It knows the macros that need no context; see AccountTemplate.h for the class that most
// callers use.
//
//     TAccountTemplate processor(help);
//     processor.SetContext(account, folder);
//     processor.SetOriginal(content, true);
//     const std::string body = processor.Process(replyTemplate);
//     const std::string to = processor.GetHeader("To");
//
// Only template text is parsed: the text given to Process, included files and quick templates. What a macro
// yields is data. The state persists from one Process to the next. One thread at a time may use an object.
class TTemplateProcessor {
public:
    // The limits of one Process. A macro that would exceed one yields an error text, and the rest goes on.
    static constexpr std::size_t kMaxIncludeDepth = 16, kMaxIncludes = 1000;
    static constexpr std::size_t kMaxIncludedBytes = 16 << 20, kMaxProducedBytes = 256 << 20;

    // `stop` ends the waits for the main thread; GetStatus then reports an error.
    explicit TTemplateProcessor(const TemplateHelp& help, std::stop_token stop = {});
    virtual ~TTemplateProcessor() = default;

    // Lines of the result end in CR LF. If the template is an HTML document, macro results are escaped.
    std::string Process(std::string_view text);
    std::string Process(const TemplateTree& tree);
    // Expands a plain-text template and passes the result of each outermost macro through `filter`, for
    // example SafePathElement.
    using ResultFilter = std::function<std::string(std::string_view)>;
    std::string Process(std::string_view text, const ResultFilter& filter);

    // Reports that the result is incomplete: the original could not be read, or the expansion was stopped.
    const Status& GetStatus() const { return status_; }

    TemplateState state;

    // Makes a message the original that is answered, or else the message whose header and attachments the
    // macros without "O" read.
    void SetOriginal(Ref<TMsgContent> content, bool isOriginal);

    std::string GetHeader(std::string_view name) const;
    // Sets a header of the message being made, for the caller. Line breaks become spaces, and an invalid name
    // is ignored.
    void SetHeader(std::string_view name, std::string_view value);

    // The value counts as data from outside.
    void SetVariable(std::string_view name, std::string value);

    // In a preview, macros that would act outside this object are only listed.
    void SetPreview(bool isPreview) { isPreview_ = isPreview; }
    bool IsPreview() const { return isPreview_; }
    const std::vector<std::string>& SkippedEffects() const { return skippedEffects_; }

    // Returns the SRC and BACKGROUND links that the HTML of the last template spelled out, without any macro.
    std::set<std::string> GetOwnLinks() const;

    // ---- For macros

    const TemplateHelp& Help() const { return help_; }
    bool IsHtml() const { return isHtml_; }
    // Returns false in a preview.
    bool MayHaveEffect(std::string_view macro);
    // Runs `request` on the main thread. It must own what it uses, because a stop ends the wait early.
    template <class Request>
    std::invoke_result_t<Request&> OnMainThread(Request request);
    // Calls `read` with a folder on the main thread. Returns an empty value if there is no such folder.
    template <class Read>
    std::invoke_result_t<Read&, const TMailFolder&> ReadFolder(const Ref<FolderHandle>& handle, Read read);

    // Changes a header unless it is locked. `append` adds to an address list or a text.
    void ChangeHeader(std::string_view name, const TemplateText& value, bool append);
    bool IsAddressHeader(std::string_view name);
    std::string GetOriginalHeader(std::string_view name) const;
    const std::string& GetOriginalText();
    // Returns the source of the original's HTML part if state.keepRichText is set.
    std::string GetOriginalHtml();
    QuoteOptions GetQuoteOptions() const;

    // Expands another template text in place. Inside it, _1, _2 ... yield `arguments` if there are any.
    TemplateText Include(std::string_view text, bool isHtml, std::vector<TemplateText> arguments = {});
    const TemplateText* FindArgument(std::size_t number) const;
    // Has a signature appended at the end of the output.
    void SetSignature(std::string text, bool isHtml) { signature_ = {std::move(text), isHtml}; }

    virtual std::string QuoteText(std::string_view text) { return QuoteLines(text, GetQuoteOptions()); }
    virtual std::string ReadCookie(std::string_view fileName, std::string_view charsetName);
    // Returns the folder of attachments that are named without one.
    virtual std::filesystem::path GetFileDir() const;
    virtual std::string GetMemo() { return state.memo; }
    // Returns the character set of text files that name none; null for the default.
    virtual const Charset* GetFileCharset() const { return nullptr; }
    virtual const TUser* GetUser() const { return nullptr; }

protected:
    // Contexts handle their own names and pass the others on. `name` is in upper case, with synonyms
    // resolved.
    virtual TemplateText ExpandMacro(std::string_view name, TMacroParams& params);
    virtual std::string GetDefaultQuoteStyle() const { return {}; }
    virtual bool IsHeaderLocked(std::string_view) const { return false; }
    virtual void HeaderChanged(std::string_view) {}

    void Fail(Error error);

private:
    friend class TMacroParams;
    enum class Output { Text, Html };
    static constexpr std::size_t kMaxHeaders = 500; // different fields that are taken from a message

    std::string Run(const TemplateTree& tree, const ResultFilter* filter);
    TemplateText Evaluate(const TemplateNodes& nodes, Output output, const ResultFilter* filter = nullptr);
    TemplateText CallMacro(const TemplateNode& node);
    std::string AddSignature(TemplateText body) const;

    const TemplateHelp& help_;
    const std::stop_token stop_;
    Status status_;
    mutable std::map<std::string, std::string, LessNoCase> originalHeaders_; // decoded when first asked for
    bool isPreview_ = false;
    bool isUnknown_ = false; // no context and no plug-in has the macro that was called last
    std::vector<std::string> skippedEffects_;

    // These describe the Process that is running.
    bool isRunning_ = false, isHtml_ = false;
    std::size_t includeDepth_ = 0, includes_ = 0, includedBytes_ = 0, producedBytes_ = 0;
    using Arguments = std::vector<TemplateText>;
    std::shared_ptr<Arguments> arguments_;
    std::string ownMarkup_; // the template's HTML, with a placeholder for each macro
    struct Signature {
        std::string text;
        bool isHtml = false;
    } signature_;
};

template <class Request>
std::invoke_result_t<Request&> TTemplateProcessor::OnMainThread(Request request) {
    if (!help_.store) return request();
    auto answer = help_.store->Context().mainQueue.Call(std::move(request), stop_);
    if (answer) return std::move(*answer);
    Fail(Error(ErrorKind::Cancelled, {}));
    return {};
}

template <class Read>
std::invoke_result_t<Read&, const TMailFolder&> TTemplateProcessor::ReadFolder(
    const Ref<FolderHandle>& handle, Read read) {
    using Value = std::invoke_result_t<Read&, const TMailFolder&>;
    if (!help_.store || !handle) return Value();
    return OnMainThread([store = help_.store, handle, read] {
        const TMailFolder* folder = store->FindFolderByNumber(handle->FolderNumber());
        return folder ? std::invoke(read, *folder) : Value();
    });
}

// Returns a named text of the language table, expanded as a template.
std::string ExpandDefaultText(std::string_view name, const TemplateHelp& help);

}
