// A plug-in for tests, and an example. Its configuration is the word that makes a message spam, or "crash in"
// and the call that ends the program. Its information text lists what it has seen.

#include <VeloraPlugin.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <stdexcept>
#include <string>

using namespace kvx;

namespace {

IKVXCoreBridge* bridge = nullptr;
std::string spamWord;
std::mutex seenMutex; // Guards seen.
std::string seen;

void Note(const std::string& what) {
    const std::lock_guard<std::mutex> lock(seenMutex);
    seen += what + ";";
}

void MayCrash(const char* call) {
    if (spamWord == std::string("crash in ") + call) std::_Exit(3);
}

Int Answer(const std::string& text, char* buffer, Int size) {
    return Int(buffer ? text.copy(buffer, std::size_t(size)) : text.size());
}

std::string Item(Int message, DataCallback read, Int item) {
    std::string bytes(std::size_t(std::max(read(message, item, nullptr, 0), 0)), '\0');
    read(message, item, bytes.data(), Int(bytes.size()));
    return bytes;
}

std::string Text(IKVXMacroStrings* strings, Int id) {
    std::string text(std::size_t(strings->GetString(id, nullptr, 0)), '\0');
    strings->GetString(id, text.data(), Int(text.size()));
    return text;
}

// Flags mail whose subject is "veto", and keeps the rules away from it.
Int BeforeFiltering(IKVXDataProvider& run) {
    IUnknown* object = nullptr;
    IKVXMessage* message = nullptr;
    run.GetInterface(kFilteredMessage, &object);
    object->QueryInterface(IKVXMessage::kId, reinterpret_cast<void**>(&message));
    Wide subject[100];
    Int length = 0;
    const bool vetoes = message->GetWideString(kSubject, subject, 100, &length) == kOk &&
                        std::u16string(subject, std::size_t(length)) == u"veto";
    if (vetoes) message->ChangeFlags(kFlagged, 0);
    message->Release();
    object->Release();
    return vetoes ? 1 : 2;
}

void FlagSelection() {
    IKVXMessageList* list = nullptr;
    if (bridge->GetSelectedMessages(&list) != kOk) return;
    list->ChangeFlags(kFlagged, 0);
    list->Release();
}

// It is static, so it need not count its references.
class Listener final : public IKVXEventListener {
public:
    virtual ~Listener() = default;
    Code QueryInterface(const Guid&, void**) override { return kNoInterface; }
    std::uint32_t AddRef() override { return 1; }
    std::uint32_t Release() override { return 1; }

    Int OnEvent(Int kind, IKVXDataProvider* object, std::intptr_t) override {
        if (kind == kMainWindowCreated) MayCrash("event");
        Int skipped = 0;
        if (kind == kAfterFiltering) object->GetBoolean(kRulesSkipped, &skipped);
        Note(std::to_string(kind) + (skipped ? " skipped" : ""));
        if (kind == kCommandRun) FlagSelection();
        return kind == kBeforeFiltering ? BeforeFiltering(*object) : 0;
    }
} listener;

IKVXMenu* AddItem(IKVXMenu* parent, MenuKind kind, const char* name, const Wide* caption) {
    IKVXDataProvider* description = nullptr;
    bridge->CreateDataProvider(&description);
    description->SetInteger(kMenuKind, kind);
    description->SetString(kMenuName, name);
    description->SetWideString(kMenuCaption, caption);
    description->SetInteger(kMenuImage, Int(KeywordHash("flag")));
    IKVXMenu* item = nullptr;
    parent->AddItem(description, &item);
    description->Release();
    parent->Release();
    return item;
}

}

Int KVX_Initialize() {
    seen.clear();
    spamWord = "pills";
    return 0;
}

Int KVX_Finalize() {
    MayCrash("end");
    if (bridge) bridge->Release();
    bridge = nullptr;
    return 0;
}

Int KVX_SetCoreBridge(IKVXCoreBridge* given) {
    (bridge = given)->AddRef();
    for (Int kind = kMainWindowCreated; kind <= kAfterFiltering; ++kind)
        bridge->Subscribe(kind, &listener, 0);
    IKVXMenu* menu = nullptr;
    if (bridge->GetMenu(u"MailerForm", &menu) != kOk) return 0;
    menu = AddItem(menu, kMenuToolBar, "TestBar", u"Test plug-in");
    menu = AddItem(menu, kMenuCommand, "TestFlag", u"Flag the selection");
    menu->Subscribe(kCommandRun, 0, &listener);
    menu->Release();
    return 0;
}

Int KVX_MainWindowLoaded() {
    MayCrash("start");
    return 0;
}

Int KVX_GetName(char* buffer, Int size) { return Answer("Test plug-in", buffer, size); }
Int KVX_GetVersion(char* buffer, Int size) { return Answer("2.5", buffer, size); }
Int KVX_GetStatus() { return 0; }
Int KVX_GetInfo(char* buffer, Int size) {
    const std::lock_guard<std::mutex> lock(seenMutex);
    return Answer(seen, buffer, size);
}

Int KVX_NeedConfig() { return 1; }
Int KVX_Setup() { return 0; }
Int KVX_GetConfigData(char* buffer, Int size) {
    MayCrash("save");
    return Answer(spamWord, buffer, size);
}
Int KVX_SetConfigData(const void* data, Int length) {
    if (length > 0) spamWord.assign(static_cast<const char*>(data), std::size_t(length));
    if (spamWord == "throw") throw std::runtime_error("broken on purpose");
    return 0;
}

Int KVX_GetSpamScore(Int message, DataCallback read) {
    MayCrash("score");
    if (Item(message, read, kItemSubject).find(spamWord) != std::string::npos) return 90;
    return Item(message, read, kItemText).find(spamWord) != std::string::npos ? 70 : -1;
}

Int KVX_FeedSpam(Int message, Int isSpam, DataCallback read) {
    MayCrash("learn");
    Note((isSpam ? "spam " : "ham ") + Item(message, read, kItemSubject));
    return 0;
}

Int KVX_GetMacroList(char* buffer, Int size) { return Answer(" greet \r\n\r\nExpand", buffer, size); }

Int KVX_ExecMacro(const char* name, Int, IKVXMacroStrings* data, IKVXMacroStrings* parameters) {
    MayCrash("macro");
    constexpr Int kResult = 0, kSubjectOfTemplate = 223;
    const std::string first = Text(parameters, 0);
    if (std::string(name) == "EXPAND") {
        const std::string text = "%" + first;
        return data->ExpandTemplate(text.data(), Int(text.size()), 0, data) == 0 ? kResult : -1;
    }
    const std::string text = "Hello " + first + ", about " + Text(data, kSubjectOfTemplate);
    data->SetString(kResult, text.data(), Int(text.size()));
    return kResult;
}
