/*
 * Tests the plug-in host from both sides. Some tests load copies of a small test library, send
 * them events or mail, and read from GetInfo what the plug-in noted. Others act as the plug-in
 * themselves and call the interfaces that the bridge hands out, where GET fetches an object and
 * checks for kOk. The rest check plain functions and binary layouts without a store. Loading reads
 * a saved list, so a test has to list its libraries before it calls LoadPlugins, and settings
 * saved by one PluginList are seen by the next.
 */
#include <fstream>
#include <sstream>

#include "PluginFixture.h"
#include "plugins/Bridge.h"
#include "plugins/Macros.h"
#include "plugins/MessageData.h"
#include "plugins/Spam.h"
#include "plugins/library/EntryPoints.h"
#include "plugins/library/Streams.h"

namespace mailer::plugins {
namespace {

using namespace kvx;

// Members are built from top to bottom: the bridge takes the environment, list, events and windows
// above it, and the spam filter takes the list. They are destroyed in reverse, so the bridge goes
// before what it was made from.
struct Host : PluginFixture {
    Environment environment{help};
    BridgeWindows windows;
    PluginList plugins{test.context};
    PluginEvents events{environment, plugins};
    const Held<IKVXCoreBridge> bridge = MakePluginBridge(environment, plugins, events, windows);
    AntiSpam antiSpam{plugins, help};

    void SetUp() override {
        PluginFixture::SetUp();
        // Blocking work goes to a worker while the main queue is served, so it can still make
        // requests to the main thread.
        environment.runBlocking = [this](const auto& work) { OnWorker(work); };
        // From here on, messages stored by Fetch pass through the spam filter. Those stored by Put
        // don't.
        antiSpam.RegisterStoreHook(actions.Arrivals());
    }
    // The libraries are unloaded while the bridge and the events still exist, as the members are
    // destroyed only after this.
    void TearDown() override { plugins.Unload(); }

    // Copies the same library under a name of its own, so that a notice shows which plug-in it is
    // about.
    std::filesystem::path Library(const char* name) {
        return CopyTestLibrary("TestPlugin", test.folder / name);
    }
    void Load(const std::vector<ListedPlugin>& listed) {
        ListPlugins(test.context, listed);
        plugins.LoadPlugins(bridge.get());
    }
    // Passes the current plug-ins along, because saving an empty list would drop them. Options
    // left out of the argument return to their defaults.
    void SetOptions(const SpamOptions& options) {
        ASSERT_TRUE(plugins.SavePluginSettings(options, plugins.GetPlugins()));
    }
    // Asks the last plug-in in the list, so there must be one. The test library notes an event as
    // its number and a semicolon, such as "6;" for kFolderChanged.
    std::string Seen() { return plugins.GetPlugins().back()->GetInfo(); }
    // Takes the first message that isn't deleted, and at() throws if the folder has none. The span
    // points to a local, which is fine because OnWorker returns only after the work has ended.
    Status Mark(TMailFolder& folder, bool isSpam) {
        const MessageRef first{folder.Number(), MessagesOf(&folder).at(0)->record.number};
        return OnWorker([&] { return antiSpam.FeedSpam({&first, 1}, isSpam); });
    }
};

// Calls a method whose last argument returns an interface.
#define GET(type, object, method, ...)                                                     \
    [&] {                                                                                  \
        Held<type> got;                                                                    \
        EXPECT_EQ((object)->method(__VA_ARGS__ __VA_OPT__(, ) got.Put()), kOk) << #method; \
        return got;                                                                        \
    }()

// Gives "(none)" for any code but kOk, which includes a text too long for the 200 units. The text
// is built from the returned length, not from a terminator.
template <class I>
std::string WideText(const Held<I>& object, Int id) {
    Wide text[200];
    Int length = 0;
    return object->GetWideString(id, text, 200, &length) == kOk ? Utf8Of({text, std::size_t(length)})
                                                                : "(none)";
}

Held<IStream> StreamOf(std::string bytes) {
    return ReadingStream(std::make_shared<MemoryFile>(std::move(bytes)));
}

// ---- Loading

TEST_F(Host, AFailingPluginIsNamedAndKeptWhileTheOthersWork) {
    // Two bytes are no loadable library, so this entry must fail while the others are still tried.
    std::ofstream(test.folder / "foreign.KVX") << "MZ";
    // The saved form of the data differs from what a plug-in gets. ":AQI=" is a colon and Base64
    // for the bytes 1 and 2, "::kept" stands for ":kept", and "throw" is taken as it is.
    Load({{test.folder / "foreign.KVX", "::kept"},
          {Library("throws.KVX"), "throw"},
          {Library("good.KVX"), ":AQI="}});
    EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr("foreign.KVX"), HasSubstr("throws.KVX")));
    EXPECT_EQ(plugins.FindWith(TJoxPlugin::ScoresSpam).size(), 1u);
    // Saves the list together with the options, including the two entries that failed, so that the
    // second PluginList below finds all three with their data.
    SetOptions({.junkScore = 12});
    plugins.Unload();

    PluginList next(test.context);
    next.LoadPlugins(bridge.get());
    std::vector<std::string> data;
    for (const auto& plugin : next.GetPlugins()) data.push_back(plugin->GetConfigData());
    EXPECT_THAT(data, ElementsAre(":kept", "throw", "\1\2"));
    EXPECT_EQ(next.GetOptions().junkScore, 12);
    using enum TJoxPlugin::Capability;
    for (const auto capability : {ScoresSpam, HasMacros, Learns, TakesBridge})
        EXPECT_TRUE(next.GetPlugins().back()->Has(capability)) << capability;
}

// The outer LoadWatched is still open for crash.KVX when the list is loaded inside it. The list
// therefore finds the trace, names the plug-in in a notice and loads only good.KVX.
TEST_F(Host, APluginThatCrashedTheLastStartIsLeftOut) {
    const auto path = Library("crash.KVX");
    // A load that is still under way leaves the same trace as a crash.
    EXPECT_TRUE(LoadWatched(test.context.dataFolder, path,
                            [&] { return Load({{path}, {Library("good.KVX")}}), Status(); }));
    EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr("crash.KVX")));
    EXPECT_EQ(plugins.FindWith(TJoxPlugin::ScoresSpam).size(), 1u);
}

TEST_F(Host, APluginThatCrashedAfterItsStartIsLeftOutToo) {
    // The functions look up the plug-in when they are called, so they can be built before anything
    // is loaded.
    const std::pair<const char*, std::function<void()>> calls[] = {
        {"start", [&] { plugins.GetPlugins().front()->MainWindowLoaded(); }},
        {"event", [&] { events.NotifyPlugins(kMainWindowCreated); }},
        {"score", [&] { Fetch({Letter("Hello")}); }},
        {"learn", [&] { plugins.GetPlugins().front()->FeedSpam(1, true, nullptr); }},
        {"save", [&] { plugins.GetPlugins().front()->GetConfigData(); }},
        {"macro", [&] { plugins.GetPlugins().front()->ExecMacro("HELLO", nullptr, nullptr); }},
        {"end", [&] { plugins.Unload(); }}};
    for (const auto& [name, call] : calls) {
        // A file name for each case keeps the trace of one crash from affecting the next case.
        const auto path = Library((name + std::string(".KVX")).c_str());
        const std::string data = std::string("crash in ") + name;
        // The statement runs in a child process, so the crash doesn't end the test program. Only
        // what the child wrote to disk remains, and that is what the next load has to notice. Any
        // exit code but 3 fails the case.
        EXPECT_EXIT((Load({{path, data}}), call()), testing::ExitedWithCode(3), "") << name;
        Load({{path, data}});
        EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr(path.filename().string())));
        // The same call must now return in this process, since the entry is still listed but its
        // library is left out.
        call();
        plugins.Unload();
    }
}

TEST_F(Host, ANewVersionMayBeCopiedOverALoadedPlugin) {
    const auto path = Library("good.KVX");
    Load({{path}});
    // Overwrites the file while the plug-in is in use. Version and event handling must go on
    // working with the code that was loaded before.
    std::ofstream(path) << "new";
    EXPECT_EQ(plugins.GetPlugins().front()->GetVersion(), "2.5");
    events.NotifyPlugins(kFolderChanged);
    EXPECT_EQ(Seen(), "6;");
    std::stringstream modules; // As a crash report lists them.
    // Linux lists the mapped files here. The plug-in's own file name has to appear among them,
    // however the host loads it.
    modules << std::ifstream("/proc/self/maps").rdbuf();
    EXPECT_THAT(modules.str(), HasSubstr("good.KVX"));
}

TEST_F(Host, RemovingAllKeepsABackup) {
    ListPlugins(test.context, {{Library("good.KVX")}});
    // With true, the list is emptied and its old text goes to KVXPlugin.bak. The plain load
    // further down then finds no plug-ins, which shows that the removal was saved.
    plugins.LoadPlugins(bridge.get(), true);
    EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr("KVXPlugin.bak")));
    EXPECT_THAT(*test.files.Read(test.context.dataFolder / "KVXPlugin.bak"), HasSubstr("good.KVX"));
    plugins.LoadPlugins(bridge.get());
    EXPECT_THAT(plugins.GetPlugins(), IsEmpty());
}

TEST_F(Host, ListenersEndWithTheLastCallIntoTheirLibrary) {
    Load({{Library("good.KVX")}});
    // This copy keeps the plug-in alive after the list lets go of it.
    Plugins running = plugins.GetPlugins();
    ASSERT_TRUE(plugins.SavePluginSettings({}, {}));
    // The plug-in is no longer listed but still referenced, so its listener gets this event and
    // notes "6;".
    events.NotifyPlugins(kFolderChanged);
    EXPECT_EQ(running.front()->GetInfo(), "6;");
    // The last reference goes here, and the listener must go with it. Otherwise the next event
    // would call into an unloaded library.
    running.clear();
    EXPECT_FALSE(events.HasListeners());
    events.NotifyPlugins(kFolderChanged);
}

TEST(EntryPoints, AreCompleteAndCallable) {
    const auto table = LibEntryPoints();
    std::map<std::uint32_t, void (*)()> byId;
    for (const EntryPoint& entry : table) byId[entry.id] = entry.function;
    // Two entries with the same id would share one place in the map and make it smaller than 86.
    ASSERT_EQ(byId.size(), 86u);
    // Three positions are checked besides the ids, so the order of the table matters too.
    EXPECT_EQ(std::tuple(table[29].id, table[36].id, table[69].id),
              std::tuple(0x7D24223Cu, 0x428E0C23u, 0xE79BEBE4u));

    const char* rest = "'it''s' over";
    // Reads the quoted text and moves rest past the closing quote. The doubled quote becomes one,
    // so the result is "it's" and rest is " over". The next call turns the result into capitals,
    // which gives "IT'S over".
    char* quoted = reinterpret_cast<char* (*)(const char**, char)>(byId[0x37DB4CC1])(&rest, '\'');
    EXPECT_EQ(std::string(reinterpret_cast<char* (*)(char*)>(byId[0x07235906])(quoted)) + rest, "IT'S over");
    reinterpret_cast<void (*)(char*)>(byId[0xDC5A6813])(quoted);

    const char* error = nullptr;
    int at = 0, groups[6];
    const auto compile =
        reinterpret_cast<void* (*)(const char*, int, const char**, int*, const void*)>(byId[0x35893CB5]);
    const auto execute =
        reinterpret_cast<int (*)(void*, void*, const char*, int, int, int, int*, int)>(byId[0x37AED625]);
    void* pattern = compile("b(?P<n>c+)", 1, &error, &at, nullptr);
    // In "aBCcd" the whole match covers 1 to 4 and the group 2 to 4, so the result is 2 for two
    // pairs of offsets. The capital B matches because of the option 1 given to compile.
    EXPECT_EQ(execute(pattern, nullptr, "aBCcd", 5, 0, 0, groups, 6), 2);
    EXPECT_EQ(std::vector(groups, groups + 4), (std::vector{1, 4, 2, 4}));
    EXPECT_EQ(execute(pattern, nullptr, "ad", 2, 0, 0, groups, 6), -1);
    reinterpret_cast<void (*)(void*)>(byId[0xC0358D77])(pattern);
    // The open parenthesis is never closed, so there is no pattern to free, only an error text.
    EXPECT_TRUE(!compile("(", 0, &error, &at, nullptr) && error);
}

// ---- Macros, events and spam

TEST_F(Host, MacrosReadTheTemplateAndYieldData) {
    Load({{Library("good.KVX")}});
    // The reference wrapper makes the macro use this list itself instead of a copy.
    help.expandPluginMacro = std::bind_front(ExpandPluginMacro, std::cref(plugins));
    templates::TTemplateProcessor processor(help);
    processor.SetHeader("Subject", "%DATE");
    // The "%DATE" from the subject stays as it is, because what a plug-in returns isn't expanded
    // again. EXPAND finds the macro in other letter case and passes no argument, hence "Hello ,
    // about". An unknown macro is left in the text.
    EXPECT_EQ(processor.Process("%Greet('Bob')|%EXPAND('GREET')|%UNKNOWN|"),
              "Hello Bob, about %DATE|Hello , about %DATE|%UNKNOWN|");
}

TEST_F(Host, OnlyTheAnswerOneVetoesTheRules) {
    Load({{Library("good.KVX")}});
    const Ref<FolderHandle> inbox = Inbox().Handle();
    EXPECT_TRUE(events.BeforeFiltering({inbox, Put(Inbox(), Letter("other"))}));
    const filters::RulePlugins::Event vetoed{
        .folder = inbox, .number = Put(Inbox(), Letter("veto")), .skipped = true};
    EXPECT_FALSE(events.BeforeFiltering(vetoed));
    events.AfterFiltering(vetoed);
    // Put stored the message without flags, so the flag was set during the two events.
    EXPECT_TRUE(MessagesOf(&Inbox()).back()->record.Is(kFlagged));
    // Two questions before filtering and one report after it, which also tells the plug-in that
    // the rules were skipped.
    EXPECT_EQ(Seen(), "8;8;9 skipped;");
}

// A score of -1 means no opinion and is left out, and 250 is cut to 100. The average is thus (30 +
// 100) / 2 = 65. If no score remains, there is no result, rather than 0.
TEST(SpamScores, AreCombined) {
    const Int scores[] = {30, -1, 250};
    EXPECT_EQ(CombineScores(scores, SpamOptions::Average), 65);
    EXPECT_EQ(CombineScores(scores, SpamOptions::Maximum), 100);
    EXPECT_EQ(CombineScores(scores, SpamOptions::Minimum), 30);
    EXPECT_EQ(CombineScores({scores + 1, 1}, SpamOptions::Average), std::nullopt);
}

TEST_F(Host, SpamIsDeletedOrMovedAndCanBeRescuedUnread) {
    Put(Folder("Other"), Letter("first"));
    // No plug-in is loaded yet, so marking has to fail with a text for the user and leave the
    // message where it is.
    EXPECT_THAT(Mark(Folder("Other"), true).error().text, HasSubstr("No plug-ins with learning"));
    Load({{Library("good.KVX")}});
    SetOptions({.deleteScore = 70, .deletes = true, .movesJunk = true});
    // The word in the subject must reach the deletion score, while the word in the text only leads
    // to the Junk folder, where the message counts as read. The third message stays in the Inbox.
    Fetch({Letter("pills"), Letter("offer", "pills"), Letter("plain")});
    TMailFolder& junk = *Folders().Standard(StandardFolder::Junk);
    EXPECT_THAT(BytesOf(&Inbox()), ElementsAre(Letter("plain")));
    EXPECT_THAT(BytesOf(&junk), ElementsAre(Letter("offer", "pills")));
    EXPECT_FALSE(MessagesOf(&junk).front()->record.Unread());

    // A message taken out of Junk returns to the Inbox as unread, behind "plain".
    EXPECT_TRUE(Mark(junk, false));
    EXPECT_TRUE(MessagesOf(&Inbox()).at(1)->record.Unread());
    // The plug-in learns from this message too, but it isn't in a Junk folder and so stays where
    // it is.
    EXPECT_TRUE(Mark(Folder("Other"), false));
    EXPECT_EQ(BytesOf(&Folder("Other")).size(), 1u);

    // The other options fall back to their defaults here. Spam now goes to the Junk folder at the
    // root of the store instead of the account's own.
    SetOptions({.globalJunkFolder = true});
    EXPECT_TRUE(Mark(Folder("Other"), true));
    TMailFolder* common = store.Folders(store.Root()).Standard(StandardFolder::Junk);
    ASSERT_THAT(BytesOf(common), ElementsAre(Letter("first")));
    // The common folder lies outside the account, yet the message has to find its way to the
    // account's Inbox.
    EXPECT_TRUE(Mark(*common, false));
    EXPECT_EQ(BytesOf(&Inbox()).back(), Letter("first"));
    // Only the four successful marks appear, in their order. The failed one at the start left no
    // entry.
    EXPECT_EQ(Seen(), "ham offer;ham first;spam first;ham first;");
}

TEST(MessageItems, StayWithinTheBuffer) {
    const std::string bytes =
        Mixed({"\r\nText", FilePart("a.bin", "1"), "Content-Type: message/rfc822\r\n\r\n" + Letter("x")});
    Int handle = 0;
    // Asks for the size with a null buffer first, then reads into one of that size or of the limit
    // if it is smaller. The message must not write past a short buffer.
    const auto read = [&](Int item, Int limit = 1000) {
        std::string buffer(std::size_t(std::min(MessageHandle::Read(handle, item, nullptr, 0), limit)), '?');
        MessageHandle::Read(handle, item, buffer.data(), Int(buffer.size()));
        return buffer;
    };
    {
        const MessageHandle message(ParseRFCMessage(bytes));
        handle = message.Get();
        EXPECT_EQ(read(kItemRawMessage), bytes);
        EXPECT_EQ(read(kItemRawMessage, 4), "From");
        EXPECT_EQ(read(kItemHeader), bytes.substr(0, bytes.find("Preamble")));
        // Names are separated by a null, with one more at the end: 6 + 7 + 1 = 14 bytes. The
        // embedded message has no name and gets "01.EML". The literal is split because "\001"
        // would be read as a single octal escape.
        EXPECT_EQ(read(kItemFileNames), std::string("a.bin\0"
                                                    "01.EML\0\0",
                                                    14));
        // Four bytes hold two UTF-16 units, low byte first, so only "Pa" of "Parts" fits.
        EXPECT_EQ(read(kItemWideSubject, 4), std::string("P\0a\0", 4));
        EXPECT_EQ(read(kItemDate), "");
        EXPECT_EQ(read(kHeaderTo), "ann@x.y");
    }
    // The handle ended with its object, so its number must be refused and not lead to the old
    // message.
    EXPECT_EQ(MessageHandle::Read(handle, kItemText, nullptr, 0), -1);
}

// ---- The objects

// Libraries that were built elsewhere depend on these slots.
TEST(Interfaces, KeepTheirSlots) {
    // Relies on how GCC and Clang store a pointer to a virtual method: its first word holds the
    // byte offset in the table, in some ABIs plus 1, which the division drops. With 8-byte
    // pointers, 169 / 8 gives slot 21.
    const auto slotOf = [](auto method) {
        std::uintptr_t offset = 0;
        std::memcpy(&offset, &method, sizeof offset);
        return offset / sizeof(void*);
    };
    EXPECT_THAT(
        (std::vector{slotOf(&IKVXDataProvider::SetInterface), slotOf(&IKVXMessage::GetSize),
                     slotOf(&IKVXMessageList::ChangeFlags), slotOf(&IKVXMessageStructure::GetZonedDate),
                     slotOf(&IKVXFolder::FindFolderForPath), slotOf(&IKVXAccount::GetOwnContact),
                     slotOf(&IKVXAddressList::GetStructure), slotOf(&IKVXAddressBook::EndUpdate),
                     slotOf(&IKVXAddrBookGroup::HasSubgroups), slotOf(&IKVXAddrBookContact::Delete),
                     slotOf(&IKVXCoreBridge::CreateAddressBook), slotOf(&IKVXMenu::Unsubscribe)}),
        ElementsAre(21, 28, 24, 36, 32, 29, 26, 22, 17, 18, 32, 29));
}

TEST_F(Host, ProvidersKeepValuesAndReferences) {
    const auto data = GET(IKVXDataProvider, bridge, CreateDataProvider),
               copy = GET(IKVXDataProvider, bridge, CreateDataProvider);
    const auto strings = GET(IKVXStringProvider, bridge, CreateStringProvider);
    Wide buffer[4];
    Int number = 0;
    // The text has five wide characters, so a buffer of 4 is too small and the call reports 5. The
    // literal is split before the "e", which would otherwise count as a digit of the hex escape.
    data->SetString(1,
                    "gr\xC3\xBC\xC3\x9F"
                    "e");
    EXPECT_EQ(data->GetWideString(1, buffer, 4, &number), kBufferTooSmall);
    EXPECT_EQ(number, 5);
    EXPECT_EQ(data->GetInteger(2, &number), kInvalidArgument);
    // Any true value is kept as -1, which is what the check after loading reads.
    data->SetBoolean(2, 7);
    data->SetInterface(3, strings.get());
    // A string provider is no data provider, so Assign refuses it. Copying from a real one also
    // carries over the reference under 3, to the very same object.
    EXPECT_EQ(copy->Assign(strings.get()), kInvalidArgument);
    EXPECT_EQ(copy->Assign(data.get()), kOk);
    EXPECT_EQ(GET(IUnknown, copy, GetInterface, 3).get(), strings.get());

    const auto file = std::make_shared<MemoryFile>();
    const auto loaded = GET(IKVXDataProvider, bridge, CreateDataProvider);
    // The copy still holds an interface under 3, and saving has to succeed all the same.
    EXPECT_EQ(copy->SaveToStream(WritingStream(file).get()), kOk);
    EXPECT_EQ(loaded->LoadFromStream(ReadingStream(file).get()), kOk);
    EXPECT_TRUE(loaded->GetBoolean(2, &number) == kOk && number == -1);

    const auto preferences = GET(IKVXDataProvider, bridge, GetPrefs);
    EXPECT_EQ(preferences->GetInteger(kDeletesSpam, &number), kInvalidArgument);
    EXPECT_TRUE(preferences->GetInteger(kJunkScore, &number) == kOk && number == 60);
    // A plug-in may read the preferences but not change them.
    EXPECT_EQ(preferences->SetInteger(kJunkScore, 1), kNotImplemented);
    EXPECT_EQ(bridge->Subscribe(kCommandRun, nullptr, 0), kInvalidArgument);
}

// A plug-in's filter and comparer.
struct BySubject final : Implements<IKVXMessageFilter> {
    Int Match(IKVXMessage* message) override { return WideText(Held(message), kSubject) != "hidden"; }
};
// Lives on the stack, so the reference counts are fixed and Release deletes nothing. It must
// outlive the calls that use it. As it answers each query with kNoInterface, it also serves below
// as an object that isn't a message.
struct Descending final : IKVXComparer {
    virtual ~Descending() = default;
    Code QueryInterface(const Guid&, void**) override { return kNoInterface; }
    std::uint32_t AddRef() override { return 1; }
    std::uint32_t Release() override { return 1; }
    // The arguments are swapped to reverse the order: for "b" and "c" it compares "c" with "b",
    // gets a positive number, and "b" goes after "c".
    Int Compare(IUnknown* a, IUnknown* b) override {
        return WideText(Held(static_cast<IKVXMessage*>(b)), kSubject)
            .compare(WideText(Held(static_cast<IKVXMessage*>(a)), kSubject));
    }
};

TEST_F(Host, PluginsWalkFoldersAndChangeMail) {
    for (const char* subject : {"b", "hidden", "=?utf-8?q?c?="}) Put(Inbox(), Letter(subject));
    Put(Inbox(), Letter("a"), kParked);
    const auto account = GET(IKVXAccount, bridge, FindAccount, u"ann");
    const auto inbox = GET(IKVXFolder, account, FindFolder, u"Inbox");
    EXPECT_EQ(WideText(inbox, kFolderPath), "\\\\Ann\\Inbox");
    // Asking twice for the same thing must give the same object, so that plug-ins can compare
    // pointers.
    EXPECT_EQ(GET(IKVXAccount, inbox, GetAccount).get(), account.get());
    Held<IKVXFolder> none;
    // Having no parent is a normal answer, not an error, unlike an index beyond the subfolders.
    EXPECT_EQ(inbox->GetParent(none.Put()), kFalse);
    EXPECT_EQ(inbox->GetSubfolder(0, none.Put()), kInvalidArgument);
    // The last argument creates what is missing on the path, here both New and Deep.
    const auto deep = GET(IKVXFolder, bridge, FindFolderByPath, u"\\\\Ann\\Inbox\\New\\Deep", 1);
    EXPECT_EQ(GET(IKVXFolder, inbox, FindFolder, u"New\\Deep").get(), deep.get());

    const auto list = GET(IKVXMessageList, inbox, GetMessages, MakeObject<BySubject>().get());
    Descending descending;
    ASSERT_EQ(list->Sort(&descending), kOk);
    // The filter left three messages, sorted as c, b, a, so 3 is already past the last index.
    EXPECT_EQ(list->Move(0, 3), kInvalidArgument);
    EXPECT_EQ(list->Add(reinterpret_cast<IKVXMessage*>(&descending)), kInvalidArgument);
    const auto first = GET(IKVXMessage, list, GetItem, 0);
    EXPECT_EQ(WideText(first, kSubject), "c");
    EXPECT_EQ(first->SetWideString(kMemo, u"noted"), kOk);
    // A memo may be changed, but the subject belongs to the stored text. The copy made next takes
    // the memo along.
    EXPECT_EQ(first->SetWideString(kSubject, u"other"), kAccessDenied);
    EXPECT_EQ(first->CopyTo(deep.get()), kOk);
    EXPECT_EQ(first->CopyToPath(u"\\\\Ann\\Nowhere"), kInvalidArgument);
    EXPECT_EQ(MessagesOf(&Folder("Inbox\\New\\Deep")).at(0)->Memo(), "noted");

    EXPECT_EQ(first->Forward(u"FYI", u" ", 1), kOk);
    EXPECT_EQ(account->SendMessage(u"Hi", u"eve@x.y", 0), kOk);
    const auto queued = MessagesOf(Folders().Outbox());
    ASSERT_EQ(queued.size(), 2u);
    EXPECT_TRUE(queued[0]->record.Is(kParked) && !queued[1]->record.Is(kParked));

    // Moves "c" and "b" to the Trash but leaves the parked "a", both in the list and in the
    // folder. "hidden" was never in the list.
    EXPECT_EQ(list->DeleteAll(0, 0), kOk);
    EXPECT_EQ(list->GetCount(), 1);
    EXPECT_THAT(BytesOf(&Inbox()), ElementsAre(Letter("hidden"), Letter("a")));
    EXPECT_EQ(BytesOf(Folders().Trash()).size(), 2u);
}

TEST_F(Host, PluginsReadTheStructureOfAMessage) {
    const std::string inner = Letter("inner");
    const std::string bytes =
        Mixed({FilePart("a.bin", "data"), "Content-Type: message/rfc822\r\n\r\n" + inner});
    const auto top = GET(IKVXMessageStructure, bridge, CreateMessageStructure);
    ASSERT_EQ(top->SetStream(StreamOf(bytes).get()), kOk);
    Held<IKVXMessage> message;
    // This structure came from a stream, so no stored message belongs to it.
    EXPECT_EQ(top->GetMessage(message.Put()), kFalse);
    EXPECT_EQ(top->GetSubtypeHash(), kvx::KeywordHash("mixed"));

    const auto part = GET(IKVXMessagePart, top, GetPart, 0);
    const auto file = std::make_shared<MemoryFile>();
    const auto output = WritingStream(file);
    EXPECT_EQ(WideText(part, kPartFileName), "a.bin");
    EXPECT_EQ(part->SaveDecoded(output.get()), kOk);
    // Skips the 8 characters of "Content-" and reads 4, which gives "Type" behind the decoded
    // "data". The next call would end one byte past the part, so it fails and writes nothing.
    EXPECT_EQ(part->ReadRaw(output.get(), 8, 4), kOk);
    EXPECT_EQ(part->ReadRaw(output.get(), 1, part->GetSize()), kInvalidArgument);
    EXPECT_EQ(file->Bytes(), "dataType");
    EXPECT_EQ(GET(IKVXMessagePart, part, GetParent).get(), top.get());

    const auto second = GET(IKVXMessagePart, top, GetPart, 1);
    const auto embedded = GET(IKVXMessageStructure, second, GetEmbeddedMessage);
    // The offset counts from the start of the whole message, not from the start of the part.
    EXPECT_EQ(std::size_t(embedded->GetOffset()), bytes.find(inner));
    // An embedded structure is a view into its parent and can't be given other content. Its
    // address lists can't be changed either.
    EXPECT_EQ(embedded->Assign(top.get()), kAccessDenied);
    Held<IKVXAddressList> absent;
    // A known field that is absent gives kFalse, while a number that stands for no field is an
    // error.
    EXPECT_EQ(embedded->GetAddressList(kXSender, absent.Put()), kFalse);
    EXPECT_EQ(embedded->GetAddressList(7, absent.Put()), kInvalidArgument);
    const auto from = GET(IKVXAddressList, embedded, GetAddressList, kFrom);
    EXPECT_EQ(from->Clear(), kAccessDenied);
    EXPECT_EQ(WideText(GET(IKVXAddress, from, GetItem, 0), kName), "Bob");
}

TEST_F(Host, PluginsChangeHeaderFieldsOfAMessage) {
    const auto save = [](IKVXMessageStructure& structure) {
        const auto file = std::make_shared<MemoryFile>();
        EXPECT_EQ(structure.SaveToStream(WritingStream(file).get()), kOk);
        return file->Bytes();
    };
    const auto fresh = GET(IKVXMessageStructure, bridge, CreateMessageStructure);
    // The line break must not start a new field. The saved header therefore has two fields,
    // Subject and To, and no Bcc.
    EXPECT_EQ(fresh->SetWideString(kHeaderSubject, u"Gr\u00FC\u00DFe\r\nBcc: eve@x.y"), kOk);
    EXPECT_EQ(fresh->SetString(kHeaderTo, "Ann <ann@x.y>"), kOk);
    EXPECT_EQ(fresh->SetString(kPartCharset, "utf-8"), kInvalidArgument);
    const TRFCMessage made = ParseRFCMessage(save(*fresh.get()));
    EXPECT_EQ(made.Headers().Count(), 2u);
    EXPECT_THAT(made.Headers().Subject(), testing::StartsWith("Gr\u00FC\u00DFe"));

    // Bare line feeds and the double space are there on purpose, since saving without a change
    // must return these bytes exactly. After the change, only the To line is written anew, with
    // its own CRLF, and the same address in the body stays.
    const std::string before = "From: a@x.y\nX-Odd:  1\nTo: old@x.org\n\nold@x.org\n";
    const auto parsed = GET(IKVXMessageStructure, bridge, CreateMessageStructure);
    ASSERT_EQ(parsed->SetStream(StreamOf(before).get()), kOk);
    EXPECT_EQ(save(*parsed.get()), before);
    EXPECT_EQ(parsed->SetString(kHeaderTo, "new@x.org"), kOk);
    EXPECT_EQ(save(*parsed.get()), "From: a@x.y\nX-Odd:  1\nTo: new@x.org\r\n\nold@x.org\n");
    // The address list must follow the changed field and not an earlier parse.
    EXPECT_EQ(
        WideText(GET(IKVXAddress, GET(IKVXAddressList, parsed, GetAddressList, 0), GetItem, 0), kAddress),
        "new@x.org");
}

TEST_F(Host, PluginsEditAddressLists) {
    const auto list = GET(IKVXAddressList, bridge, CreateAddressList),
               copy = GET(IKVXAddressList, bridge, CreateAddressList);
    list->AddText("a@x.y, b@x.y, Ann <a@x.y>");
    EXPECT_EQ(list->InsertTextW(4, u"c@x.y"), kInvalidArgument);
    list->InsertTextW(0, u"c@x.y");
    // Before this call the list is c, a, b and Ann's a. Duplicates are found by address and the
    // first one stays, so c, a, b remain.
    list->RemoveDuplicates();
    // The comma in the name must not split the entry in two when the saved list is read back.
    list->SetWideString(list->MakeStringId(0, kName), u"Lee, Zoë");
    const auto file = std::make_shared<MemoryFile>();
    list->SaveToStream(WritingStream(file).get());
    ASSERT_EQ(copy->LoadFromStream(ReadingStream(file).get()), kOk);
    EXPECT_EQ(copy->GetCount(), 3);
    // Uses the id as a plain number, as a built library may contain it. It has to give the address
    // of entry 1.
    EXPECT_EQ(WideText(copy, 67), "a@x.y");
    EXPECT_EQ(WideText(copy, copy->MakeStringId(0, kName)), "Lee, Zoë");
}

TEST_F(Host, PluginsEditAddressBooks) {
    const auto book = GET(IKVXAddressBook, bridge, CreateAddressBook, u"Club", u"");
    const auto contact = GET(IKVXAddrBookContact, book, CreateContact);
    contact->SetString(kContactFirstName, "Eve");
    contact->SetString(kContactLastName, "Moss");
    contact->SetString(kContactAddress, "eve@x.y");
    contact->SetPhoto(StreamOf("JPEG").get());
    // The fields so far exist only in the contact object. The book gets them with Update.
    EXPECT_FALSE(books.FindItemByAddress("eve@x.y"));
    ASSERT_EQ(contact->Update(), kOk);
    EXPECT_EQ(books.FindItemByAddress("eve@x.y")->DisplayName(), "Eve Moss");

    const auto team = GET(IKVXAddrBookGroup, book, CreateGroup, u"Team", u"");
    const auto core = GET(IKVXAddrBookGroup, book, CreateGroup, u"Core", u"Team");
    Held<IKVXAddrBookGroup> twin;
    // Group names are compared without regard to case.
    EXPECT_EQ(book->CreateGroup(u"team", u"", twin.Put()), kInvalidArgument);
    // Core lies within Team, so making it Team's parent would close a circle.
    EXPECT_EQ(team->SetParent(core.get()), kInvalidArgument);
    EXPECT_EQ(book->AddToGroup(core.get(), contact.get()), kOk);
    EXPECT_EQ(book->AddToGroup(core.get(), contact.get()), kFalse);
    EXPECT_EQ(GET(IKVXAddrBookContact, core, GetContact, 0).get(), contact.get());
    // Deleting Team takes Core with it, so no group remains.
    EXPECT_EQ(team->Delete(), kOk);
    EXPECT_EQ(book->GetGroupCount(), 0);

    // Without a group, the contact is taken out of the book itself. The object keeps its data and
    // can be added again.
    EXPECT_EQ(book->RemoveFromGroup(nullptr, contact.get()), kOk);
    EXPECT_EQ(book->GetContactCount(), 0);
    EXPECT_EQ(book->AddToGroup(nullptr, contact.get()), kOk);
    // Clearing the certificate must leave the photo as it was.
    contact->SetCertificateData(nullptr);
    EXPECT_EQ(contact->Update(), kOk);
    EXPECT_EQ(*ReadRest(GET(IStream, contact, GetPhoto).get()), "JPEG");

    // The path is read first, because removing the book with 1 deletes its file as well.
    const std::string file = WideText(book, kBookFile);
    EXPECT_EQ(book->Remove(1), kOk);
    EXPECT_FALSE(books.FindBook("Club") || std::filesystem::exists(file));
}

}
}
