#pragma once

#include <filesystem>
#include <set>

#include "cardfile/CardFile.h"
#include "templates/AccountTemplate.h"
#include "templates/makers/TemplateMakers.h"

// The texts and the message that a filled-in form produces.
namespace mailer::cardfile {

std::string UrlEncodeFormValue(std::string_view bytes);
std::string XmlEscapeText(std::string_view text);

// The checked values of one submission.
struct TSubmissionContext {
    struct Value {
        std::string name, text;
        bool isMemo = false, isFile = false;
    };

    std::vector<Value> values; // In the order of the parameters.
    std::vector<std::filesystem::path> files;
    std::vector<std::string> unchosenFiles; // Named by the form, but not by the user, and so not attached.
    std::string charset;
    OutputType outputType = OutputType::Rfc1866;

    std::string GetRfcData() const;
    std::string GetXmlData() const;
    std::string GetXmlElements(std::size_t indent) const;
    std::string GetOutputText() const { return outputType == OutputType::Xml ? GetXmlData() : GetRfcData(); }
};

// Expands the templates of a form. An untrusted form gets only the macros that read and change nothing
// outside the message being made.
class TSubmissionTemplate final : public templates::TAccountTemplate {
public:
    // `context` is null for default values. `withheld` receives the names of the macros that were refused.
    TSubmissionTemplate(const templates::TemplateHelp& help, const TSubmissionContext* context,
                        bool isTrusted, std::set<std::string>& withheld, std::stop_token stop = {});

protected:
    templates::TemplateText ExpandMacro(std::string_view name, templates::TMacroParams& params) override;

private:
    std::optional<std::string> ExpandSubmissionMacro(std::string_view name,
                                                     templates::TMacroParams& params) const;
    std::optional<templates::TemplateText> ExpandHarmlessMacro(std::string_view name,
                                                               templates::TMacroParams& params);

    const TSubmissionContext* const context_;
    const bool isTrusted_;
    std::set<std::string>& withheld_;
};

// Makes the output message of a submission. Both arguments must outlive it.
class TCardFileOutMaker final : public templates::TMessageMakerTpl {
public:
    TCardFileOutMaker(Ref<TUser> account, const templates::TemplateHelp& help, const TCardFile& card,
                      const TSubmissionContext& context, bool isTrusted, std::stop_token stop = {});

    // Runs the template. Afterwards the header fields, the options and `attachedFiles` are final, and
    // MakeFile either protects the message as the form demands or fails.
    Status Build(std::string_view recipients);

    std::vector<std::filesystem::path> attachedFiles;

protected:
    std::unique_ptr<templates::TAccountTemplate> CreateProcessor() override;
    Status BuildBody(std::string text, const templates::TAccountTemplate& processor) override;

private:
    const templates::TemplateHelp& templateHelp_;
    const TCardFile& card_;
    const TSubmissionContext& context_;
    const bool isTrusted_;
    const std::stop_token stopToken_;
    std::set<std::string> withheld_;
};

// Stores a finished message in the account's Outbox and returns its number when it is on disk. Any thread.
Result<MessageNumber> PutSubmissionIntoOutbox(const templates::TemplateHelp& help, Ref<TUser> account,
                                              std::shared_ptr<ByteFile> message,
                                              const templates::MessageOptions& options,
                                              std::stop_token stop = {});

}
