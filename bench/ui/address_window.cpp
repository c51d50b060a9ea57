// Opens the address book window on a book with 20,000 contacts.

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <cstdio>

#include "addrbook/Import.h"
#include "addrbook/ui/contacts/AddrWindow.h"
#include "support/Program.h"

using namespace mailer;
using namespace mailer::addrbook;

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    const TestFolder home;
    Program program(home);
    if (!program.Started()) return 1;
    // The context belongs to the running program, so `program` must outlive the window below.
    BookContext& context = *program.Run().GetServices().interfaces.Find<BookContext>();
    std::vector<TAddressItem> contacts(20'000);
    for (int i = 0; TAddressItem & contact : contacts) {
        // 7919 has no common factor with 20,000, so each number from 0 to 19,999 occurs once, but
        // out of order: 0, 7919, 15838, 3757 and so on. The window therefore gets contacts that
        // aren't sorted yet.
        const std::string number = std::to_string(i++ * 7919 % 20'000);
        contact.SetFullName("Anna" + number + " Müller");
        contact.AddAddress("anna" + number + "@example.org");
    }
    if (!ImportContacts(std::move(contacts), *context.books.DefaultBook())) return 1;

    QElapsedTimer timer;
    timer.start();
    TAddrWindow window(context);
    window.show();
    // Renders the window at once, without an event loop, so the time includes layout and painting.
    window.grab();
    std::printf("20,000 contacts on screen after %lld ms\n", timer.elapsed());
}
