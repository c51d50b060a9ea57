#pragma once

#include <filesystem>
#include <set>

#include "cardfile/FormValues.h"
#include "cardfile/Output.h"

namespace mailer::cardfile {

// One filling-in of a form, without its window. It decides what the form may see of the user's data: files
// only if the user chose them, and variables, the context message and most macros only if it is trusted.
// Main thread only.
class Submission {
public:
    // The card file must outlive this object.
    Submission(const TCardFile& card, const templates::TemplateHelp& help, Ref<TUser> itsAccount)
        : account(std::move(itsAccount)), card_(card), help_(help) {}

    Ref<TUser> account;
    bool isTrusted = false;
    Ref<TMsgContent> contextMessage; // The message that default-value templates read; may be null.

    // Returns the variables and macros that the form would need trust for.
    std::set<std::string> FindPrivateUses() const;

    // Reads initial values. The files that they name count as chosen by the user.
    Status LoadDataFile(const std::filesystem::path& file);
    void AllowFile(std::string path) { chosenFiles_.insert(std::move(path)); }

    // Returns the value with which a field starts. A name of the form "&column CR LF column CR LF" asks for
    // the cells of a table, one on each line.
    std::string GetInitialValue(const std::string& name);

    // Evaluates the calculated parameters in the order of their names, and sets them in `fields`.
    void Recalculate(FormValues& fields) const;

    struct Problem {
        std::string parameter, text;
    };
    struct Outcome {
        TSubmissionContext context;
        std::vector<Problem> problems;
    };
    // Determines and checks the value of every parameter. `memos` names the fields with several lines.
    Outcome Collect(const FormValues& fields, const FormValues& memos = {}) const;
    // Writes the values of cross-linked parameters to their variables.
    Status SaveVariables(const TSubmissionContext& context) const;

private:
    std::string ExpandValueTemplate(const std::string& text) const;
    std::string ReadVariable(const std::string& name) const;
    std::string ScopeOf(const TCardFileParam& parameter) const;
    std::string LoadVariableOf(const TCardFileParam& parameter) const;
    std::string SaveVariableOf(const TCardFileParam& parameter) const;
    std::string ValueOf(const TCardFileParam& parameter, const FormValues& fields) const;

    const TCardFile& card_;
    const templates::TemplateHelp& help_;
    FormValues initial_;
    std::set<std::string> chosenFiles_;
};

}
