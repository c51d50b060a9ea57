#include "cardfile/Submission.h"

#include "core/Ascii.h"
#include "core/StoredFiles.h"
#include "core/Unicode.h"
#include "message/charsets/Charset.h"
#include "store/accounts/Account.h"
#include "store/accounts/AccountValues.h"

namespace mailer::cardfile {

namespace {

using Type = TCardFileParam::Type;

std::string TrimSpaces(std::string text) {
    text.erase(text.find_last_not_of(' ') + 1);
    return text.erase(0, text.find_first_not_of(' '));
}

// Returns whether a name is "&column&row", which is one cell of a table and not a whole one.
bool IsCellName(std::string_view name) {
    const std::size_t end = name.rfind('&');
    return name.starts_with('&') && end != name.npos && end > 1 && name[1] != '&' &&
           ParseInteger<int>(name.substr(end + 1)).value_or(0) >= 1;
}

// Returns the character set that an XML declaration names, or the default one.
const Charset& XmlCharset(std::string_view raw) {
    const std::string_view declaration = raw.substr(0, raw.starts_with("<?xml") ? raw.find('>') : 0);
    const std::size_t at = declaration.find("encoding");
    if (at == raw.npos) return DefaultCharset();
    const std::string quoted = ReplaceAll(std::string(declaration.substr(at)), "'", "\"");
    const std::vector<std::string_view> pieces = Split(quoted, '"');
    return pieces.size() > 1 ? CharsetOf(pieces[1]) : DefaultCharset();
}

}

std::set<std::string> Submission::FindPrivateUses() const {
    std::set<std::string> uses;
    const auto tryOut = [&](const std::string& text, const TSubmissionContext* context) {
        if (!text.empty()) TSubmissionTemplate(help_, context, false, uses).Process(text);
    };
    for (const TCardFileParam& parameter : card_.parameters) {
        tryOut(parameter.defaultTemplate, nullptr);
        if (parameter.isExternal) uses.insert(parameter.name);
        if (parameter.hasCrossLink && parameter.loads) uses.insert(LoadVariableOf(parameter));
        if (parameter.hasCrossLink && parameter.saves) uses.insert(SaveVariableOf(parameter));
    }
    if (const TSubmissionContext none; card_.usesTemplate) tryOut(card_.templateText, &none);
    return uses;
}

Status Submission::LoadDataFile(const std::filesystem::path& file) {
    const Result<std::string> raw = PlainFiles().Read(file);
    if (!raw) return raw.error();
    initial_ = EndsWithNoCase(file.native(), ".xml") ? ParseValuesXml(XmlCharset(*raw).Decode(*raw))
                                                     : ParseValuesText(TextOfBytes(*raw));
    for (const TCardFileParam& parameter : card_.parameters)
        if (parameter.type == Type::FileName) AllowFile(std::string(Trim(initial_.Get(parameter.name))));
    return {};
}

std::string Submission::ExpandValueTemplate(const std::string& text) const {
    std::set<std::string> withheld;
    TSubmissionTemplate processor(help_, nullptr, isTrusted, withheld);
    processor.SetUser(account);
    if (isTrusted && contextMessage) processor.SetOriginal(contextMessage, true);
    std::string value = processor.Process(text);
    return value.erase(value.find_last_not_of("\r\n") + 1);
}

std::string Submission::ReadVariable(const std::string& name) const {
    return isTrusted ? TDCVariableContainer(account).GetValue(name).ValueOr({}) : "";
}

std::string Submission::ScopeOf(const TCardFileParam& parameter) const {
    const std::string& scope = parameter.hasOwnScope ? parameter.scope : card_.variableScope;
    return scope.empty() ? "default" : ReplaceAll(scope, ":", "_");
}

std::string Submission::LoadVariableOf(const TCardFileParam& parameter) const {
    return ScopeOf(parameter) + ':' + (parameter.loadFrom.empty() ? parameter.name : parameter.loadFrom);
}

std::string Submission::SaveVariableOf(const TCardFileParam& parameter) const {
    return ScopeOf(parameter) + ':' + (parameter.saveTo.empty() ? parameter.name : parameter.saveTo);
}

std::string Submission::GetInitialValue(const std::string& name) {
    std::string value;
    if (IsCellName(name)) return GetInitialValue(name.substr(1));
    if (name.starts_with('&')) {
        const std::vector<std::string_view> columns = SplitLines(std::string_view(name).substr(1));
        for (int row = 1, filled = 1; filled > 0; ++row) {
            filled = 0;
            for (const std::string_view column : columns) {
                // A cell whose name starts with "&" would be taken for another table, which is never empty.
                const std::string field = std::string(column) + '&' + std::to_string(row);
                const std::string cell = field.starts_with('&') ? "" : GetInitialValue(field);
                filled += !cell.empty();
                value += Join(SplitLines(cell), " ") + "\r\n";
            }
        }
        return value;
    }
    if (const TCardFileParam* parameter = card_.FindParameter(name);
        parameter && parameter->type != Type::FileName) {
        if (!parameter->defaultTemplate.empty())
            value = ExpandValueTemplate(parameter->defaultTemplate);
        else if (parameter->hasCrossLink && parameter->loads)
            value = ReadVariable(LoadVariableOf(*parameter));
        else
            value = parameter->defaultValue;
    }
    return value.empty() ? initial_.Get(name) : value;
}

void Submission::Recalculate(FormValues& fields) const {
    for (const TCardFileParam& parameter : card_.parameters)
        if (parameter.isCalculated) fields.Set(parameter.name, CalculateField(parameter, fields));
}

std::string Submission::ValueOf(const TCardFileParam& parameter, const FormValues& fields) const {
    std::string value;
    if (parameter.isExternal) {
        value = ReadVariable(parameter.name);
        if (value.empty()) value = ExpandValueTemplate(parameter.defaultTemplate);
        return value.empty() ? parameter.defaultValue : value;
    }
    if (const std::string* field = fields.Find(parameter.name)) return *field;
    for (const std::string& cell : fields.GetTableColumn(parameter.name)) value += cell + "\r\n";
    return value;
}

Submission::Outcome Submission::Collect(const FormValues& fields, const FormValues& memos) const {
    Outcome outcome;
    TSubmissionContext& context = outcome.context;
    context.charset = card_.charset;
    context.outputType = card_.outputType;
    const std::size_t filledRows = fields.CountFilledRows();
    for (const TCardFileParam& parameter : card_.parameters) {
        std::string value = TrimSpaces(ValueOf(parameter, fields));
        const bool isFile = parameter.type == Type::FileName;
        if (const std::string file(Trim(value)); isFile && !file.empty()) {
            if (chosenFiles_.contains(file)) {
                context.files.emplace_back(file);
            } else {
                context.unchosenFiles.push_back(file);
                value.clear();
            }
        }
        if (std::string problem = CheckValue(parameter, value, filledRows); !problem.empty())
            outcome.problems.push_back({parameter.name, std::move(problem)});
        context.values.push_back(
            {parameter.name, std::move(value), memos.Find(parameter.name) != nullptr, isFile});
    }
    return outcome;
}

Status Submission::SaveVariables(const TSubmissionContext& context) const {
    for (std::size_t i = 0; isTrusted && i < card_.parameters.size(); ++i) {
        const TCardFileParam& parameter = card_.parameters[i];
        if (!parameter.hasCrossLink || !parameter.saves) continue;
        if (Status saved =
                TDCVariableContainer(account).SetValue(SaveVariableOf(parameter), context.values[i].text);
            !saved)
            return saved;
    }
    return {};
}

}
