// One message base by hand, for scripts that test it:
//   message_base --key-file FILE FOLDER COMMAND
// FILE holds the 32 bytes of the master key. The folder is made when it is missing. Commands:
//   append                      reads names of message files from standard input, one a line, and prints
//                               "stored N" when that message is safe on the disk
//   list                        one JSON object a message
//   read N                      the stored bytes
//   flag N +read|-read|+flagged|-flagged
//   delete N
//   compact
//   check                       exit status 0 when the base is whole

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <iterator>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/Unicode.h"
#include "crypto/EncipheredFile.h"
#include "crypto/MasterKey.h"
#include "platform/File.h"
#include "store/msgbase/MessageBase.h"

using namespace mailer;

namespace {

int Fail(const Error& error) {
    std::fprintf(stderr, "%s\n", error.text.c_str());
    return 1;
}

std::string Json(std::string_view text) {
    std::string quoted = "\"";
    for (char c : CleanUtf8(text)) {
        if (c == '"' || c == '\\') {
            quoted += '\\';
            quoted += c;
        } else if (static_cast<unsigned char>(c) < 0x20) {
            char escaped[8];
            std::snprintf(escaped, sizeof escaped, "\\u%04x", static_cast<unsigned>(c));
            quoted += escaped;
        } else {
            quoted += c;
        }
    }
    return quoted + '"';
}

// Lines from standard input; knows whether another one is there already.
class Lines {
public:
    bool Next(std::string& line) {
        for (;;) {
            if (const std::size_t end = buffer_.find('\n', at_); end != std::string::npos) {
                line = buffer_.substr(at_, end - at_);
                at_ = end + 1;
                return true;
            }
            buffer_.erase(0, at_);
            at_ = 0;
            char block[65536];
            const ssize_t got = ::read(0, block, sizeof block);
            if (got > 0) {
                buffer_.append(block, static_cast<std::size_t>(got));
                continue;
            }
            line = std::move(buffer_);
            buffer_.clear();
            return !line.empty();
        }
    }
    bool Waiting() const { return buffer_.find('\n', at_) != std::string::npos; }

private:
    std::string buffer_;
    std::size_t at_ = 0;
};

// Messages whose names are there already are handed over together: they share the syncs.
int Append(TUnixMsgBase& base) {
    constexpr std::size_t kTogether = 64;
    Lines lines;
    std::vector<NewMessage> messages;
    for (std::string line; lines.Next(line);) {
        auto file = platform::File::Open(line, platform::OpenMode::Read);
        if (!file) return Fail(file.error());
        NewMessage message;
        message.raw = std::move(*file);
        messages.push_back(std::move(message));
        if (lines.Waiting() && messages.size() < kTogether) continue;
        const auto numbers = base.AddMessages(messages);
        if (!numbers) return Fail(numbers.error());
        for (const MessageNumber number : *numbers) std::printf("stored %d\n", number);
        std::fflush(stdout);
        messages.clear();
    }
    return 0;
}

int List(TUnixMsgBase& base) {
    const auto walked = base.ForEach({}, [](const MessageRow& row) {
        const MessageRecord& record = row.Record();
        const std::string name = row.Display(MessageField::RawSenderName);
        const std::string address(row.Text(MessageField::SenderAddress));
        const std::string line =
            "{\"number\":" + std::to_string(record.number) + ",\"size\":" + std::to_string(record.size) +
            ",\"flags\":" + std::to_string(record.flags) + ",\"date\":" + std::to_string(record.date) +
            ",\"subject\":" + Json(row.Display(MessageField::RawSubject)) +
            ",\"from\":" + Json(name.empty() || name == address ? address : name + " <" + address + ">") +
            ",\"messageId\":" + Json(row.Text(MessageField::MessageId)) + "}\n";
        std::fwrite(line.data(), 1, line.size(), stdout);
        return true;
    });
    return walked ? 0 : Fail(walked.error());
}

int Read(TUnixMsgBase& base, MessageNumber number) {
    const auto body = base.FindBody(number);
    if (!body) return Fail(body.error());
    const auto stream = body->Stream();
    char block[65536];
    for (;;) {
        const auto got = stream->Read(block, sizeof block);
        if (!got) return Fail(got.error());
        if (*got == 0) return 0;
        std::fwrite(block, 1, *got, stdout);
    }
}

int Flag(TUnixMsgBase& base, MessageNumber number, std::string_view change) {
    const std::uint32_t flag = change.ends_with("read")      ? MessageFlag::Read
                               : change.ends_with("flagged") ? MessageFlag::Flagged
                                                             : 0;
    if (flag == 0 || (change[0] != '+' && change[0] != '-'))
        return Fail(Error("Flags are +read, -read, +flagged and -flagged"));
    if (auto record = base.GetRecord(number); !record) return Fail(record.error());
    MessageValues values;
    (change[0] == '+' ? values.setFlags : values.clearFlags) = flag;
    const auto changed = base.Change({&number, 1}, values);
    return changed ? 0 : Fail(changed.error());
}

int Check(TUnixMsgBase& base) {
    const auto report = base.Check();
    if (!report) return Fail(report.error());
    std::printf("%d messages, %zu damaged, %llu stray bytes\n", report->messages, report->damaged.size(),
                static_cast<unsigned long long>(report->strayBytes));
    return report->Whole() ? 0 : 2;
}

}

int main(int argc, char** argv) {
    if (argc < 5 || std::string_view(argv[1]) != "--key-file") {
        std::fprintf(stderr, "message_base --key-file FILE FOLDER COMMAND\n");
        return 64;
    }
    std::ifstream keyFile(argv[2], std::ios::binary);
    std::string keyBytes(std::istreambuf_iterator<char>(keyFile), {});
    const auto key = crypto::MasterKey::FromBytes(keyBytes);
    if (!key) return Fail(Error("The key file must hold exactly 32 bytes"));
    crypto::EncipheredFiles files(key);
    if (auto made = platform::MakeFolders(std::filesystem::absolute(argv[3])); !made)
        return Fail(made.error());
    TUnixMsgBase base(files, std::filesystem::path(argv[3]) / "MESSAGES.EBB");

    const std::string_view command = argv[4];
    MessageNumber number = 0;
    if (argc > 5) std::from_chars(argv[5], argv[5] + std::string_view(argv[5]).size(), number);
    int status = 64;
    if (command == "append") status = Append(base);
    if (command == "list") status = List(base);
    if (command == "read" && argc > 5) status = Read(base, number);
    if (command == "flag" && argc > 6) status = Flag(base, number, argv[6]);
    if (command == "delete" && argc > 5) {
        const auto deleted = base.DeleteMessages({&number, 1});
        status = deleted ? (deleted->empty() ? 1 : 0) : Fail(deleted.error());
    }
    if (command == "compact") {
        const auto saved = base.Compress();
        status = saved ? 0 : Fail(saved.error());
    }
    if (command == "check") status = Check(base);
    for (const std::string& notice : TakeNotices()) std::fprintf(stderr, "%s\n", notice.c_str());
    if (status == 64) std::fprintf(stderr, "There is no such command\n");
    return std::fflush(stdout) == 0 ? status : 1;
}
