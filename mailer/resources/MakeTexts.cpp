// Generates the constants and the lookup table of all texts:
//   maketexts OUTPUT-FOLDER MODULE=TABLE... DEFINITIONS.def...
// A table has lines "NAME<tab>text" and "NUMBER<tab>NAME<tab>text". Each module gets OUTPUT-FOLDER/MODULE/
// TextNames.h, which is rewritten only when it changes. A malformed line, a duplicate, or a UI definition
// that refers to a missing text fails the build.

#include <cctype>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

namespace {

// One row of a table. `constant` is the name with its first letter in upper case, and `text` still
// has the escapes of the table, which Literal translates.
struct Entry {
    unsigned number; // 0 for a named text
    std::string name;
    std::string constant;
    std::string text;
};

// Mistakes are counted instead of ending the run, so that one build reports them together. main
// checks the count before it writes a file.
int mistakes = 0;

void Complain(const std::string& file, int line, const std::string& what) {
    std::cerr << file << ":" << line << ": error: " << what << "\n";
    ++mistakes;
}

// A tab at the very end adds no empty column: "Name<tab>" gives one column, so Read reports an
// entry without text as malformed.
std::vector<std::string> Columns(const std::string& line) {
    std::vector<std::string> columns;
    std::stringstream rest(line);
    for (std::string column; std::getline(rest, column, '\t');) columns.push_back(column);
    return columns;
}

bool IsConstantName(const std::string& name) {
    if (name.empty() || std::isdigit(static_cast<unsigned char>(name[0]))) return false;
    for (const char c : name)
        if (!std::isalnum(static_cast<unsigned char>(c)) && c != '_') return false;
    return true;
}

// The text as a C++ literal. Lines are written \r, \r\n or \n in the tables and end in \n once loaded.
std::string Literal(const std::string& text) {
    std::string literal = "\"";
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == '"')
            literal += "\\\"";
        else if (c != '\\' || i + 1 == text.size())
            literal += c == '\\' ? "\\\\" : std::string(1, c);
        else if (text.compare(i, 4, "\\r\\n") == 0)
            literal += "\\n", i += 3;
        else if (text[i + 1] == 'r' || text[i + 1] == 'n')
            literal += "\\n", ++i;
        else if (text[i + 1] == 't')
            literal += "\\t", ++i;
        else if (text[i + 1] == '\\')
            literal += "\\\\", ++i;
        else if (text.compare(i, 4, "\\u00") == 0)
            literal += "\\x" + text.substr(i + 4, 2) + "\"\"", i += 5;
        else
            literal += "\\\\";
    }
    return literal + "\"";
}

// The numbers and names of all tables.
std::set<std::string> taken;

// Named texts are looked up without regard to case.
std::string KeyOf(std::string name) {
    for (char& c : name) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    return name;
}

// Returns false if another table already has this entry's number or name.
bool Claim(const Entry& entry) {
    // A numbered text claims two keys, a named one a single key: number 17 with the constant Ok
    // takes "17" and "#Ok", the named text Ok takes "ok". Both can exist, since their constants go
    // to different namespaces. Names can't contain '#' or begin with a digit, as Read checks that
    // first, so the kinds of keys don't collide.
    if (entry.number != 0)
        return taken.insert(std::to_string(entry.number)).second && taken.insert("#" + entry.constant).second;
    return taken.insert(KeyOf(entry.name)).second;
}

// Checks each "str(NAME)" and "str(LNUMBER)" of a UI definition.
void CheckDefinition(const std::string& path) {
    constexpr std::string_view kStart = "str(";
    std::ifstream file(path);
    if (!file) Complain(path, 0, "the definition is missing");
    int lineNumber = 0;
    for (std::string line; std::getline(file, line);) {
        ++lineNumber;
        for (std::size_t at = line.find(kStart); at != line.npos; at = line.find(kStart, at + 1)) {
            const std::size_t start = at + kStart.size();
            // Without a closing parenthesis the count is huge and substr stops at the end of the
            // line, so the rest of the line is looked up as the name.
            const std::string name = line.substr(start, line.find(')', start) - start);
            // "L120" is looked up as number "120", while "Later" and a lone "L" are names. Numbers
            // are stored without leading zeros, so "L0120" isn't found.
            const bool isNumber =
                name.size() > 1 && name[0] == 'L' && name.find_first_not_of("0123456789", 1) == name.npos;
            if (!taken.contains(isNumber ? name.substr(1) : KeyOf(name)))
                Complain(path, lineNumber, "there is no text " + name);
        }
    }
}

void Read(const std::string& path, std::vector<Entry>& entries) {
    std::ifstream file(path);
    if (!file) Complain(path, 0, "the table is missing");
    int lineNumber = 0;
    for (std::string line; std::getline(file, line);) {
        ++lineNumber;
        if (line.empty() || line[0] == '#') continue;
        const std::vector<std::string> columns = Columns(line);
        // The first character decides the kind of the line, which works because a name can't begin
        // with a digit.
        const bool numbered = std::isdigit(static_cast<unsigned char>(line[0]));
        if (columns.size() != (numbered ? 3u : 2u)) {
            Complain(path, lineNumber,
                     numbered ? "expected number, name and text" : "expected name and text");
            continue;
        }
        Entry entry;
        entry.number = numbered ? static_cast<unsigned>(std::strtoul(columns[0].c_str(), nullptr, 10)) : 0;
        entry.name = columns[numbered ? 1 : 0];
        entry.text = columns.back();
        entry.constant = entry.name;
        // For an empty name, index 0 is the terminator, which toupper leaves at zero;
        // IsConstantName then refuses the name.
        entry.constant[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(entry.constant[0])));
        // Claim comes last in the chain, so a rejected entry doesn't occupy a name or number and
        // cause further complaints.
        if (!IsConstantName(entry.constant))
            Complain(path, lineNumber, "'" + entry.name + "' can't name a constant");
        else if (numbered && (entry.number == 0 || entry.number > 65535))
            Complain(path, lineNumber, "the number " + columns[0] + " is out of range");
        else if (!Claim(entry))
            Complain(path, lineNumber, "the name or number of " + entry.name + " is already in use");
        // Rejected entries are added too, which has no effect as main stops before writing.
        entries.push_back(entry);
    }
}

std::string Header(const std::vector<Entry>& entries) {
    // A table may mix both kinds of texts, so they are collected separately and each kind gets its
    // own namespace.
    std::ostringstream numbered, named;
    for (const Entry& entry : entries) {
        if (entry.number != 0)
            numbered << "inline constexpr TextId " << entry.constant << "{" << entry.number << "};\n";
        else
            named << "inline constexpr TextId " << entry.constant << "{\"" << entry.name << "\"};\n";
    }
    return "#pragma once\n\n#include \"core/base/TextId.h\"\n\nnamespace mailer::Text {\n" + numbered.str() +
           "}\n\nnamespace mailer::NamedText {\n" + named.str() + "}\n";
}

bool WriteIfChanged(const std::filesystem::path& path, const std::string& content) {
    std::ostringstream old;
    // A file that doesn't exist yet reads as empty and therefore differs from the content.
    old << std::ifstream(path).rdbuf();
    // Leaving an equal file alone keeps its time stamp, so the build needn't recompile what
    // includes it.
    if (old.str() == content) return true;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream file(path);
    // Flushing before the test lets a full disk show up as a failure here.
    return static_cast<bool>(file << content << std::flush);
}

}

// Exits with 2 for too few arguments and with 1 for mistakes or a file that can't be written. The
// tables are read in a first pass over the arguments because CheckDefinition looks names up in
// `taken`, so the order on the command line doesn't matter to it.
int main(int argc, char** argv) {
    if (argc < 3) return 2;
    std::map<std::string, std::vector<Entry>> modules;
    for (int i = 2; i < argc; ++i) {
        const std::string argument = argv[i];
        const std::size_t equals = argument.find('=');
        if (equals == argument.npos) continue;
        // A module that is named more than once collects the entries of its tables in one header.
        Read(argument.substr(equals + 1), modules[argument.substr(0, equals)]);
    }
    for (int i = 2; i < argc; ++i)
        if (std::string_view(argv[i]).ends_with(".def")) CheckDefinition(argv[i]);
    if (mistakes) return 1;
    const std::filesystem::path folder = argv[1];
    std::ostringstream table;
    table << "#include \"core/base/TextTable.h\"\n\nnamespace mailer::detail {\n\nconst TextEntry kTexts[] = "
             "{\n";
    // The map sorts the modules by name, which keeps the generated table independent of the order
    // in which they were given.
    for (const auto& [module, entries] : modules) {
        if (!WriteIfChanged(folder / module / "TextNames.h", Header(entries))) return 1;
        for (const Entry& entry : entries)
            table << "    {" << entry.number << ", \"" << entry.name << "\", " << Literal(entry.text)
                  << "},\n";
    }
    table << "};\nconst std::size_t kTextCount = sizeof kTexts / sizeof *kTexts;\n\n}\n";
    return WriteIfChanged(folder / "TextTable.cpp", table.str()) ? 0 : 1;
}
