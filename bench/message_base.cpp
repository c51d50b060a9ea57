// Changes and prints one message base, for scripts that test it:
//   message_base --key-file FILE FOLDER COMMAND
// FILE holds the 32 bytes of the master key. A missing folder is created. Commands:
//   append                      reads names of message files from standard input, one on each line, and
//                               prints "stored N" when that message is on the disk
//   list                        prints one JSON object for each message
//   read N                      prints the stored bytes
//   flag N +read|-read|+flagged|-flagged
//   delete N                    for this and `flag`, N may be a range: 1-10000
//   compact
//   check                       exits with 0 if the base is undamaged
//   repair                      does the same, and repairs it
//   measure [COUNT]             measures storing COUNT messages one by one, next to plain appends of the
//                               same bytes with as many syncs, and marking 10,000 messages as read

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
#include "core/platform/File.h"
#include "crypto/EncipheredFile.h"
#include "crypto/MasterKey.h"
#include "store/msgbase/MessageBase.h"

using namespace mailer;

namespace {

// Returns 1, so that a caller can print an error and leave with the exit status in one statement.
int Fail(const Error& error) {
    std::fprintf(stderr, "%s\n", error.text.c_str());
    return 1;
}

// Quotes a text for JSON. CleanUtf8 runs first, because mail headers can hold arbitrary bytes and
// JSON must be valid Unicode. Bytes from 0x80 up then pass unchanged.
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

// Reads lines from standard input, and knows whether another one has already arrived.
class Lines {
public:
    // Gives the next line without its newline. An empty line still returns true; false means that
    // the input has ended. A last line without a newline is delivered too, and a failed read
    // counts as the end.
    bool Next(std::string& line) {
        for (;;) {
            // Lines are taken by moving at_ forward, and the used bytes are erased only before the
            // next read. One block with thousands of names is therefore not shifted once for each
            // name.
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
            // A moved-from string has an unspecified content, so it is emptied explicitly.
            // Otherwise the next call might return the last line again.
            buffer_.clear();
            return !line.empty();
        }
    }
    // Looks only at what earlier reads brought and never blocks. Input still in the pipe, or a
    // last line without a newline, does not count, which merely makes a batch smaller.
    bool Waiting() const { return buffer_.find('\n', at_) != std::string::npos; }

private:
    std::string buffer_;
    std::size_t at_ = 0;
};

// Messages whose names have already arrived are stored together, so that they share the syncs.
int Append(TUnixMsgBase& base) {
    // Limits how many messages, each with its opened file, wait for one call of AddMessages. It
    // also limits how long the first of them waits for its confirmation.
    constexpr std::size_t kTogether = 64;
    Lines lines;
    std::vector<NewMessage> messages;
    for (std::string line; lines.Next(line);) {
        auto file = platform::File::Open(line, platform::OpenMode::Read);
        // Ends the command at once. Names already gathered for this batch get no "stored" line, so
        // a script must count only the lines that were printed.
        if (!file) return Fail(file.error());
        NewMessage message;
        message.raw = std::move(*file);
        messages.push_back(std::move(message));
        // With 100 complete names in the buffer, this stores 64 and then 36. The last name never
        // finds another one waiting, so no message is left over when the loop ends.
        if (lines.Waiting() && messages.size() < kTogether) continue;
        const auto numbers = base.AddMessages(messages);
        if (!numbers) return Fail(numbers.error());
        for (const MessageNumber number : *numbers) std::printf("stored %d\n", number);
        // Output to a pipe is buffered in blocks. Without the flush, a script that waits for the
        // confirmation before it sends the next name would wait forever.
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

// Copies the body in blocks, so its size does not matter for memory. An error in the middle gives
// status 1 although the bytes before it have already been passed to the output.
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

int Flag(TUnixMsgBase& base, const std::vector<MessageNumber>& numbers, std::string_view change) {
    const std::uint32_t flag = change.ends_with("read")      ? MessageFlag::Read
                               : change.ends_with("flagged") ? MessageFlag::Flagged
                                                             : 0;
    // The test for 0 must come first: an empty argument matches neither ending, so change[0] is
    // not looked at. A word such as "read" without a sign is refused by the second half.
    if (flag == 0 || (change[0] != '+' && change[0] != '-'))
        return Fail(Error("Flags are +read, -read, +flagged and -flagged"));
    // Makes a missing message an error before anything is changed. In a range only the first
    // number is looked up here.
    if (auto record = base.GetRecord(numbers.front()); !record) return Fail(record.error());
    MessageValues values;
    (change[0] == '+' ? values.setFlags : values.clearFlags) = flag;
    const auto changed = base.Change(numbers, values);
    return changed ? 0 : Fail(changed.error());
}

// Uses the steady clock, which does not jump when the system time is set.
double Seconds(auto work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Builds the same mail for the same id, so that runs can be compared. The sizes are spread between
// about 3,000 and 23,000 bytes without a random generator: id 0 asks for 3000, id 1 for 10919, and
// id 3 for 3000 + 23757 % 20000 = 6757. Whole lines are added, so a mail may be up to 23 bytes
// longer.
std::string SampleMail(int id) {
    std::string mail = "From: Ann <ann@example.org>\r\nTo: Bob <bob@example.org>\r\nSubject: Letter " +
                       std::to_string(id) + "\r\nMessage-ID: <" + std::to_string(id) +
                       "@example.org>\r\n\r\n";
    while (mail.size() < 3000 + static_cast<std::size_t>(id) * 7919 % 20000)
        mail += "Some more of the text.\r\n";
    return mail;
}

// Counts the syncs that storing takes.
class CountedFiles final : public StoredFiles {
public:
    explicit CountedFiles(StoredFiles& files) : files_(files) {}
    // Answers without asking files_, so the wrapped files must be enciphered ones, as those from
    // main are.
    bool Enciphered() const override { return true; }
    Result<std::unique_ptr<ByteFile>> Open(const std::filesystem::path& path,
                                           platform::OpenMode mode) override {
        auto file = files_.Open(path, mode);
        if (!file) return file;
        // The file gets a reference to the counter, so this object must outlive every file opened
        // through it. Measure declares it before the base for that reason.
        return std::unique_ptr<ByteFile>(std::make_unique<Counted>(std::move(*file), syncs));
    }
    int syncs = 0;

private:
    struct Counted final : ByteFile {
        Counted(std::unique_ptr<ByteFile> itsFile, int& counter) : file(std::move(itsFile)), syncs(counter) {}
        Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const override {
            return file->ReadAt(offset, data, size);
        }
        Status WriteAt(std::uint64_t offset, std::string_view bytes) override {
            return file->WriteAt(offset, bytes);
        }
        Result<std::uint64_t> Size() const override { return file->Size(); }
        Status Resize(std::uint64_t size) override { return file->Resize(size); }
        Status Sync() override {
            // Counts the attempt before its result is known, so a failed sync is included.
            ++syncs;
            return file->Sync();
        }
        std::unique_ptr<ByteFile> file;
        int& syncs;
    };
    StoredFiles& files_;
};

// The count must be at least 1, because mails[0] is read and the results are divided by it.
int Measure(StoredFiles& enciphered, const std::filesystem::path& folder, int count) {
    CountedFiles files(enciphered);
    std::vector<std::string> mails;
    for (int i = 0; i < count; ++i) mails.push_back(SampleMail(i));
    double stored = 0, plain = 0;
    const std::filesystem::path baseFile = folder / "measure" / "MESSAGES.EBB", plainFile = folder / "plain";
    TUnixMsgBase base(files, baseFile);
    // Stored before the clock runs, so that creating the base is not charged to the first turn.
    // The base therefore holds one message more than count.
    if (auto made = base.AddMessage(NewMessage::FromBytes(mails[0])); !made) return Fail(made.error());
    auto file = platform::File::Open(plainFile, platform::OpenMode::Create);
    if (!file) return Fail(file.error());
    // Both take turns, so that other use of the disk affects them equally.
    constexpr int kTurn = 100;
    std::uint64_t end = 0;
    for (int first = 0; first < count; first += kTurn) {
        const int last = std::min(count, first + kTurn);
        const int before = files.syncs;
        stored += Seconds([&] {
            for (int i = first; i < last; ++i)
                if (auto done = base.AddMessage(NewMessage::FromBytes(mails[static_cast<std::size_t>(i)]));
                    !done)
                    std::exit(Fail(done.error()));
        });
        // Only the syncs of this turn, which the plain appends then have to repeat.
        const int syncs = files.syncs - before;
        int syncsDone = 0;
        plain += Seconds([&] {
            for (int i = first; i < last; ++i) {
                const std::string& mail = mails[static_cast<std::size_t>(i)];
                Status done = (*file)->WriteAt(end, mail);
                end += mail.size();
                // As many as storing took, spread evenly.
                for (; done && syncsDone < syncs * (i + 1 - first) / (last - first); ++syncsDone)
                    done = (*file)->Sync();
                // A return would only leave the lambda, so the process ends here.
                if (!done) std::exit(Fail(done.error()));
            }
        });
    }
    std::printf(
        "%d messages: %.2f s, plain appends %.2f s, ratio %.2f (at most 1.1 wanted), %.3f syncs each\n",
        count, stored, plain, stored / plain, static_cast<double>(files.syncs) / count);

    std::vector<NewMessage> more;
    // Adding these messages is not timed. They are tiny, because marking them is what the next
    // figure measures.
    for (int i = 0; i < 10000; ++i) more.push_back(NewMessage::FromBytes("Subject: x\r\n\r\nx"));
    const auto numbers = base.AddMessages(more);
    if (!numbers) return Fail(numbers.error());
    const double marked = Seconds([&] {
        if (auto done = base.Change(*numbers, {.setFlags = MessageFlag::Read}); !done)
            std::exit(Fail(done.error()));
    });
    std::printf("10,000 marked as read: %.3f s\n", marked);
    // Reached only on success. After an error the files stay in the folder.
    std::filesystem::remove_all(baseFile.parent_path());
    std::filesystem::remove(plainFile);
    return 0;
}

int Check(TUnixMsgBase& base, bool repair) {
    const auto report = repair ? base.Repair() : base.Check();
    if (!report) return Fail(report.error());
    std::printf("%d messages, %zu damaged, %llu stray bytes%s\n", report->messages, report->damaged.size(),
                static_cast<unsigned long long>(report->strayBytes),
                report->indexDamaged ? ", damaged index" : "");
    // Status 2 means that damage was reported, while 1 means that the check or repair itself
    // failed.
    return report->Whole() ? 0 : 2;
}

}

int main(int argc, char** argv) {
    if (argc < 5 || std::string_view(argv[1]) != "--key-file") {
        std::fprintf(stderr, "message_base --key-file FILE FOLDER COMMAND\n");
        return 64;
    }
    std::ifstream keyFile(argv[2], std::ios::binary);
    // A file that cannot be opened yields no bytes, and so ends with the same error as one of the
    // wrong length.
    std::string keyBytes(std::istreambuf_iterator<char>(keyFile), {});
    const auto key = crypto::MasterKey::FromBytes(keyBytes);
    if (!key) return Fail(Error("The key file must hold exactly 32 bytes"));
    crypto::EncipheredFiles files(key);
    if (auto made = platform::MakeFolders(std::filesystem::absolute(argv[3])); !made)
        return Fail(made.error());
    TUnixMsgBase base(files, std::filesystem::path(argv[3]) / "MESSAGES.EBB");

    const std::string_view command = argv[4];
    MessageNumber number = 0, last = 0;
    if (argc > 5) {
        const std::string_view text = argv[5];
        // "7" gives 7 for both ends, and "1-10000" stops at the hyphen and reads the second number
        // behind it. Text that is no number leaves 0. Reading *end is allowed, since arguments end
        // with a zero byte.
        const char* end = std::from_chars(text.data(), text.data() + text.size(), number).ptr;
        last = number;
        if (*end == '-') std::from_chars(end + 1, text.data() + text.size(), last);
    }
    std::vector<MessageNumber> numbers;
    // The length of the list serves as the counter: 3-5 adds 3, 4 and 5, and stops because 6 is
    // greater than 5. A start of 0 or a reversed range such as 5-3 leaves the list empty.
    for (; number > 0 && number + static_cast<int>(numbers.size()) <= last;)
        numbers.push_back(number + static_cast<int>(numbers.size()));
    // Stays 64, the usual status for wrong usage, if no command matches or its arguments are
    // missing.
    int status = 64;
    if (command == "append") status = Append(base);
    if (command == "list") status = List(base);
    if (command == "read" && argc > 5) status = Read(base, number);
    if (command == "flag" && argc > 6 && !numbers.empty()) status = Flag(base, numbers, argv[6]);
    if (command == "delete" && argc > 5) {
        const auto deleted = base.DeleteMessages(numbers);
        // If nothing was deleted, the status is 1 without an error text.
        status = deleted ? (deleted->empty() ? 1 : 0) : Fail(deleted.error());
    }
    if (command == "compact") {
        const auto saved = base.Compress();
        status = saved ? 0 : Fail(saved.error());
    }
    if (command == "measure") status = Measure(files, argv[3], argc > 5 ? number : 5000);
    if (command == "check" || command == "repair") status = Check(base, command == "repair");
    // Goes to standard error, so that scripts can parse standard output undisturbed.
    for (const std::string& notice : TakeNotices()) std::fprintf(stderr, "%s\n", notice.c_str());
    if (status == 64) std::fprintf(stderr, "There is no such command\n");
    // Output still in the buffer may fail to be written, for example on a full disk. That must not
    // look like success.
    return std::fflush(stdout) == 0 ? status : 1;
}
