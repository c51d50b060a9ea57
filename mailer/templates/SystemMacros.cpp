// The macros that describe the program and the operating system.

#include <sys/utsname.h>

#include <fstream>

#include "core/DataFiles.h"
#include "core/Product.h"
#include "core/Texts.h"
#include "store/accounts/AccountValues.h"
#include "templates/Macros.h"

namespace mailer::templates {
namespace {

std::filesystem::path DataFolderOf(const Processor& p) { return p.TTemplateProcessor::GetFileDir(); }

// Returns one of the three numbers of a kernel release such as "6.1.0-18-amd64".
std::string KernelNumber(std::size_t index) {
    utsname system{};
    if (uname(&system) != 0) return {};
    const std::string_view release = system.release;
    const auto numbers = Split(release.substr(0, release.find_first_not_of("0123456789.")), '.');
    return index < numbers.size() ? std::string(numbers[index]) : "";
}

std::string DistributionName(Processor&, Params&) {
    for (const char* path : {"/etc/os-release", "/usr/lib/os-release"}) {
        std::ifstream file(path);
        for (std::string line; std::getline(file, line);)
            if (line.starts_with("PRETTY_NAME="))
                return ReplaceAll(line.substr(line.find('=') + 1), "\"", "");
    }
    return "Linux";
}

std::string Version(Processor&, Params& a) {
    enum Kind { Name = 0, ProductVersion = 1, Legal = 2, FileVersion = 3, Description = 4, About = 5 };
    switch (EqualNoCase(a.Get(0), "COPYR") ? std::int64_t{Legal} : a.GetNumber(0).value_or(ProductVersion)) {
        case Name:
        case Description:
        case About:
            return std::string(kProductName);
        case ProductVersion:
        case FileVersion:
            return std::string(kProductVersion);
        default: // The program carries no legal text.
            return {};
    }
}

// Reads a variable of the account that the main window shows, or else of the template's own account.
std::string ExternalVariable(Processor& p, Params& a) {
    Ref<TUser> account = p.Help().getShownAccount ? p.OnMainThread(p.Help().getShownAccount) : nullptr;
    if (!account && p.Help().store && p.GetUser())
        account = p.Help().store->Accounts().FindByNumber(p.GetUser()->Number());
    return account ? TDCVariableContainer(account).GetValue(Trim(a.Get(0))).ValueOr({}) : "";
}

constexpr auto kMacros = MakeNameTable<Macro>({
    {"SOFTWARENAMETITLE", [](Processor&, Params&) { return std::string(kProductName); }},
    {"SOFTWAREVERSION", Version},
    {"PROGRAMDIR",
     [](Processor& p, Params&) { return PathMacros(DataFolderOf(p)).Expand("%PROGRAMDIR%").string(); }},
    {"MAILDIR", [](Processor& p, Params&) { return DataFolderOf(p).string(); }},
    {"MSGBASEEXTENSION",
     [](Processor& p, Params&) {
         const bool isEnciphered = p.Help().store && p.Help().store->Context().files.Enciphered();
         return std::filesystem::path(DataFiles::Messages.Name(isEnciphered)).extension().string();
     }},
    {"MSGINDEXEXTENSION",
     [](Processor&, Params& a) {
         return std::string(EndsWithNoCase(Trim(a.Get(0)), ".EBB") ? ".EBN" : ".KVN");
     }},
    {"INSERTPGPKEY",
     [](Processor& p, Params& a) {
         return p.Help().exportPgpKey ? p.Help().exportPgpKey(a.Count() ? a.Get(0) : p.GetHeader("From"))
                                      : "";
     }},
    {"WINDOWSPLATFORMNAME", DistributionName},
    {"WINDOWSMAJORVERSION", [](Processor&, Params&) { return KernelNumber(0); }},
    {"WINDOWSMINORVERSION", [](Processor&, Params&) { return KernelNumber(1); }},
    {"WINDOWSBUILDNUMBER", [](Processor&, Params&) { return KernelNumber(2); }},
    // These two have no counterpart on Linux.
    {"WINDOWSCSDVERSION", [](Processor&, Params&) { return std::string(); }},
    {"DEPSTATUSCAPTION", [](Processor&, Params&) { return std::string(); }},
});

}

std::optional<TemplateText> ExpandSystemMacro(Processor& processor, std::string_view name, Params& params) {
    // Forms from other people store values there too.
    if (name == "EXVAR") return OutsideText(ExternalVariable(processor, params));
    const std::optional<Macro> macro = kMacros.Find(name);
    if (!macro) return std::nullopt;
    return OwnText((*macro)(processor, params), params);
}

}
