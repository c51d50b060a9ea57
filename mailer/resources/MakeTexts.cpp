// Makes the constants and tables of the language texts from the files beside this one:
//   maketexts OUTPUT-FOLDER LANGUAGE-TEXTS NAMED-TEXTS...
// A line that is no entry, or an entry that stands twice, ends the build.

#include <cctype>
#include <cstdio>
#include <fstream>
#include <iostream>
#include <set>
#include <sstream>
#include <string>
#include <vector>

namespace {

struct Entry {
    unsigned number;
    std::string name;
    std::string constant;
    std::string text;
};

int mistakes = 0;

void Complain(const std::string& file, int line, const std::string& what) {
    std::cerr << file << ":" << line << ": error: " << what << "\n";
    ++mistakes;
}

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

void Read(const std::string& path, bool numbered, std::vector<Entry>& entries) {
    std::set<std::string> constants;
    std::set<unsigned> numbers;
    for (const Entry& entry : entries) constants.insert(entry.constant);
    std::ifstream file(path);
    if (!file) Complain(path, 0, "the table is missing");
    int lineNumber = 0;
    for (std::string line; std::getline(file, line);) {
        ++lineNumber;
        if (line.empty() || line[0] == '#') continue;
        const std::vector<std::string> columns = Columns(line);
        if (columns.size() != (numbered ? 3u : 2u)) {
            Complain(path, lineNumber,
                     numbered ? "expected number, name and text" : "expected name and text");
            continue;
        }
        Entry entry;
        entry.number = numbered ? static_cast<unsigned>(std::strtoul(columns[0].c_str(), nullptr, 10))
                                : static_cast<unsigned>(entries.size());
        entry.name = columns[numbered ? 1 : 0];
        entry.text = columns.back();
        entry.constant = entry.name;
        entry.constant[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(entry.constant[0])));
        if (!IsConstantName(entry.constant))
            Complain(path, lineNumber, "'" + entry.name + "' can't name a constant");
        if (!constants.insert(entry.constant).second)
            Complain(path, lineNumber, "the name " + entry.name + " stands twice");
        if (numbered && (entry.number == 0 || entry.number > 65535 || !numbers.insert(entry.number).second))
            Complain(path, lineNumber, "the number " + columns[0] + " is wrong or stands twice");
        entries.push_back(entry);
    }
}

void WriteEnum(std::ostream& out, const char* name, const std::vector<Entry>& entries) {
    out << "enum class " << name << " : std::uint16_t {\n";
    for (const Entry& entry : entries) out << "    " << entry.constant << " = " << entry.number << ",\n";
    out << "};\n\n";
}

void WriteTable(std::ostream& out, const char* name, const std::vector<Entry>& entries) {
    out << "const TextEntry " << name << "[] = {\n";
    for (const Entry& entry : entries)
        out << "    {" << entry.number << ", \"" << entry.name << "\", " << Literal(entry.text) << "},\n";
    out << "};\nconst std::size_t " << name << "Count = " << entries.size() << ";\n\n";
}

}

int main(int argc, char** argv) {
    if (argc < 4) return 2;
    std::vector<Entry> numbered, named;
    Read(argv[2], true, numbered);
    for (int i = 3; i < argc; ++i) Read(argv[i], false, named);
    if (mistakes) return 1;
    const std::string folder = argv[1];
    std::ofstream header(folder + "/TextNames.h");
    header << "#pragma once\n\n#include <cstdint>\n\nnamespace mailer {\n\n";
    WriteEnum(header, "Text", numbered);
    WriteEnum(header, "NamedText", named);
    header << "}\n";
    std::ofstream tables(folder + "/TextTables.cpp");
    tables << "#include \"core/TextTable.h\"\n\nnamespace mailer::detail {\n\n";
    WriteTable(tables, "kNumberedTexts", numbered);
    WriteTable(tables, "kNamedTexts", named);
    tables << "}\n";
    return header.flush() && tables.flush() ? 0 : 1;
}
