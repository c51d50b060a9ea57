/*
 * Builds raw mail texts and gives plug-in tests a store with tags, actions, address books and
 * template help that share one set of services. Put writes a message straight into a folder, while
 * Fetch sends messages through MessageStorer on a worker thread. OnWorker keeps draining the main
 * queue until that work is done, because the work may wait for the main thread. MessagesOf and
 * BytesOf read a folder back, so a test can compare the result with the text it put in.
 */
#pragma once

#include <gmock/gmock.h>

#include <future>

#include "addrbook/AddressBooks.h"
#include "core/Log.h"
#include "net/transfer/MessageStorer.h"
#include "plugins/library/StoredMail.h"
#include "store/config/Tags.h"
#include "support/TestStore.h"
#include "support/WaitUntil.h"
#include "support/plugins/Libraries.h"
#include "templates/TemplateHelp.h"

namespace mailer::plugins {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

inline std::string Letter(const std::string& subject, const std::string& text = "Hello") {
    return "From: Bob <bob@x.y>\r\nTo: ann@x.y\r\nSubject: " + subject + "\r\n\r\n" + text + "\r\n";
}

// A part brings its own header fields and the blank line after them, so "\r\nText" is a part
// without fields. The line break before a delimiter belongs to the delimiter, so a part needs none
// at its end.
inline std::string Mixed(const std::vector<std::string>& parts, const std::string& boundary = "b") {
    std::string text =
        "From: bob@x.y\r\nTo: ann@x.y\r\nSubject: Parts\r\nContent-Type: multipart/mixed; boundary=" +
        boundary + "\r\n\r\nPreamble";
    for (const std::string& part : parts) text += "\r\n--" + boundary + "\r\n" + part;
    return text + "\r\n--" + boundary + "--\r\nEpilogue\r\n";
}

inline std::string FilePart(const std::string& name, const std::string& bytes) {
    return "Content-Type: application/octet-stream; name=\"" + name +
           "\"\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
           EncodeTransfer(TransferEncoding::Base64, bytes);
}

// A store with actions and address books. The test's thread is the main thread.
struct PluginFixture : TestStore {
    // The order counts: actions uses tags and executor, and help holds pointers to actions and
    // books, so they are built before it and destroyed after it.
    TTagManager tags{test.files, test.context.dataFolder};
    TaskExecutor executor{test.mainQueue};
    MailActions actions{store, tags, executor};
    addrbook::AddressBooks books{test.files, test.context.dataFolder, test.clock};
    templates::TemplateHelp help{
        .maker = {test.clock}, .store = &store, .actions = &actions, .books = &books};

    void SetUp() override {
        TestStore::SetUp();
        // Work queued by the set-up runs here, and its notices are dropped below, so a test sees
        // only the notices it causes itself.
        test.mainQueue.Drain();
        ann->Set(AccountProperty::FromAddress, "ann@x.y");
        TakeNotices();
    }

    // Runs work on another thread, while this one serves its requests.
    template <class Work>
    auto OnWorker(Work work) {
        // With the async policy the work starts at once on its own thread. Deferred work would
        // never become ready in the loop below.
        auto running = std::async(std::launch::async, work);
        EXPECT_TRUE(WaitUntil([&] {
            test.mainQueue.Drain();
            return running.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
        }));
        return running.get();
    }

    // No MessageStorer is involved, so hooks on arriving mail don't see this message.
    MessageNumber Put(TMailFolder& folder, const std::string& bytes, std::uint32_t flags = 0) {
        NewMessage message = NewMessage::FromBytes(bytes);
        message.flags = flags;
        return *folder.Handle()->OpenBase()->AddMessage(message);
    }

    // Stores messages as a mail check does.
    void Fetch(const std::vector<std::string>& messages) {
        // The handle is taken here, on the main thread, before the worker starts.
        OnWorker([&, inbox = Inbox().Handle()] {
            MessageStorer storer(actions, ann, inbox, {}, {});
            for (const std::string& bytes : messages) {
                // The counter goes on across calls: after a Fetch of three messages, the next one
                // starts with "id4", so ids don't repeat within a test.
                const std::string id = "id" + std::to_string(++fetched_);
                MessageStorer::Arrived arrived{fetched_, NewMessage::FromBytes(bytes), id, id};
                arrived.message.serverId = id;
                storer.Add(arrived);
            }
            EXPECT_EQ(storer.Finish().failed, 0);
        });
    }

    TMailFolder& Inbox() { return *Folders().Inbox(); }

    // Returns the messages that are not deleted. The folder may be null.
    static std::vector<Ref<TMailMessage>> MessagesOf(const TMailFolder* folder) {
        std::vector<Ref<TMailMessage>> messages;
        if (folder) {
            EXPECT_TRUE(folder->Handle()->OpenBase()->ForEach(
                {}, [&](const MessageRow& row) { return messages.push_back(row.Message()), true; }));
        }
        return messages;
    }

    static std::vector<std::string> BytesOf(const TMailFolder* folder) {
        std::vector<std::string> all;
        // A null folder gives an empty list, so the loop body, which dereferences the folder,
        // doesn't run.
        for (const auto& message : MessagesOf(folder))
            all.push_back(*ReadAll(*ReadStoredMessage(*folder->Handle(), message->record.number)->Raw()));
        return all;
    }

private:
    // Changed on the worker without a lock, as the main thread waits in OnWorker meanwhile.
    int fetched_ = 0;
};

}
