// Measures a book of 20,000 contacts with photos: address_book [COUNT]. Each figure is given as elapsed time
// and processor time. The book is loaded by a process of its own, so that its memory can be seen.

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <ctime>

#include "addrbook/AddressBooks.h"
#include "addrbook/Import.h"
#include "addrbook/formats/VCardWriter.h"
#include "crypto/EncipheredFile.h"
#include "crypto/Hash.h"
#include "support/PeakMemory.h"

using namespace mailer;
using namespace mailer::addrbook;

namespace {

template <class Work>
void Measure(const char* name, Work work) {
    const auto start = std::chrono::steady_clock::now();
    const std::clock_t processorStart = std::clock();
    // A result that tests false aborts the process. The measurements run in a child, so main then
    // sees a status other than 0 and returns 1.
    if (!work()) std::abort();
    std::printf("%-28s %9.2f ms, processor %9.2f ms\n", name,
                std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count(),
                1000.0 * static_cast<double>(std::clock() - processorStart) / CLOCKS_PER_SEC);
}

void Import(AddressBooks& books, int count) {
    VCardWriter writer;
    for (int i = 0; i < count; ++i) {
        const std::string number = std::to_string(i);
        TAddressItem contact;
        // Odd indexes get the name with umlauts. The count is even, so the last contact has it
        // too: Zoë Müller19999 of 20,000.
        contact.SetFullName((i % 2 ? "Zoë Müller" : "Ann Smith") + number);
        contact.AddAddress("person" + number + "@example.org");
        for (int code : {Field::Company, Field::WorkStreet, Field::WorkCity, Field::WorkPhone, Field::Mobile})
            contact.SetField(code, "Some text of field " + number);
        contact.photo.pending = crypto::RandomBytes(6000);
        writer.Write(contact);
    }
    const std::string cards = writer.Take();
    StringInput input(cards);
    Measure("import vCards", [&] { return ImportVCards(input, *books.DefaultBook()); });
}

void Use(AddressBooks& books, int count) {
    // Import ran in another process that left through _exit, so this finds only what had reached
    // the folder by then. A count that differs aborts.
    Measure("load", [&] { return std::ssize(books.DefaultBook()->Contents()->Contacts()) == count; });
    std::printf("%-28s %9.1f MB\n", "peak memory", PeakMegabytes());
    const std::string last = "zoë müller" + std::to_string(count - 1);
    int position = -1, found = 0;
    Measure("complete the last contact",
            [&] { return books.CompleteFromBooks(nullptr, last, {}, 1, position); });
    Measure("suggest the last contact", [&] {
        books.SearchContacts(nullptr, last, {}, [&](const std::string&) { return ++found; });
        return found;
    });
    Measure("add one contact", [&] { return books.AddAddressToBook(nullptr, "New <new@example.org>"); });
}

}

int main(int argc, char** argv) {
    // Rounds down to an even number, 7 to 6, so that the last contact has the name that Use looks
    // for.
    const int count = argc > 1 ? std::atoi(argv[1]) / 2 * 2 : 20'000;
    const auto folder = platform::PrivateFolder::Make("velora-bench");
    // The key is made before the fork, so both children hold the same one and the second can read
    // what the first wrote.
    crypto::EncipheredFiles files(crypto::MasterKey::Random());
    for (const auto step : {Import, Use}) {
        if (fork() == 0) {
            AddressBooks books(files, folder->Path(), platform::SystemClock());
            step(books, count);
            // _exit does not flush stdio, so the figures would be lost without this. It runs no
            // destructors either, which leaves the folder object to the parent.
            std::fflush(stdout);
            _exit(0);
        }
        // Waiting here keeps the steps in order. If fork failed, there is no child to wait for,
        // wait returns -1 and the program ends with 1.
        if (int status = 0; wait(&status) < 0 || status != 0) return 1;
    }
}
