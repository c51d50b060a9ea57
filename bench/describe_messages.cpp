// Reads names of message files, one on each line, and describes each in one line of JSON. With -q it
// prints only the total and the seconds that parsing and decoding took.

#include <iostream>

#include "support/DescribeMessage.h"

int main(int count, char** arguments) {
    using namespace mailer;
    const bool quiet = count > 1 && std::string_view(arguments[1]) == "-q";
    std::ios::sync_with_stdio(false);
    bench::Totals totals;
    for (std::string path; std::getline(std::cin, path);) {
        if (path.empty()) continue;
        if (quiet) {
            bench::MeasureFile(path, totals);
            continue;
        }
        const Result<TRFCMessage> message = bench::ParseFile(path);
        std::cout << "{\"file\":" << bench::JsonText(path) << ',';
        if (message)
            std::cout << bench::JsonMembers(bench::DescribeMessage(message->Root()));
        else
            std::cout << "\"error\":" << bench::JsonText(message.error().text);
        std::cout << "}\n";
    }
    if (quiet)
        std::cout << totals.files << " files, " << totals.leaves << " leaves, " << totals.bytes << " bytes, "
                  << totals.seconds << " s\n";
}
