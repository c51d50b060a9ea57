// Makes a reply and a forward of each message with the default templates.
//
//     make_replies < FILE-NAMES
//
// They are written beside the message as NAME.reply and NAME.forward. Prints the seconds that each reply
// took, from opening the file to the finished message. check_replies.py uses this program.

#include <chrono>
#include <fstream>
#include <iostream>

#include "core/Texts.h"
#include "store/accounts/TextNames.h"
#include "support/TestContext.h"
#include "templates/makers/TemplateMakers.h"

using namespace mailer;
using namespace mailer::templates;

namespace {

std::string Write(TMessageMakerTpl& maker, TextId templateText) {
    maker.templateText = GetLng(templateText);
    std::string bytes;
    StringOutput output(bytes);
    if (const Status status = maker.Write(output); !status) std::cerr << status.error().text << '\n';
    return bytes;
}

}

int main() {
    TestContext test;
    const auto account = MakeRef<TUser>(test.context, TUser::Role::Account, test.folder / "Ann");
    account->Set(AccountProperty::FromName, "Ann");
    account->Set(AccountProperty::FromAddress, "ann@example.org");
    const TemplateHelp help{.maker = {test.clock}};

    for (std::string file; std::getline(std::cin, file);) {
        const auto start = std::chrono::steady_clock::now();
        const auto source = std::make_shared<TMessageMakerSource>(account, file);
        TMsgReplyMaker reply(account, help, source);
        const std::string bytes = Write(reply, Text::DefaultReplyTemplate);
        std::cout << std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() << '\n';
        std::ofstream(file + ".reply", std::ios::binary) << bytes;

        TMsgForwardMaker forward(account, help, source);
        forward.SetHeader("To", "colleague@example.org");
        forward.originalParts.fileMasks = "*";
        std::ofstream(file + ".forward", std::ios::binary) << Write(forward, Text::DefaultForwardTemplate);
    }
}
