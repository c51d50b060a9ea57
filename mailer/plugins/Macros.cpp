/*
 * Lets plug-ins expand template macros. The macro's parameters are copied into a string list and
 * the template processor is wrapped in an adaptor; the plug-in receives both and answers with the
 * id under which its text is found. Through the adaptor it can also read and write template values
 * or expand further templates, which may lead back here. The processor is attached only around the
 * plug-in's call.
 */
#include "plugins/Macros.h"

#include <algorithm>
#include <map>

#include "core/Ascii.h"
#include "core/Property.h"
#include "plugins/TemplateValues.h"

namespace mailer::plugins {

namespace {

// A plug-in may keep these objects after its call, so they can be cut off from the processor.
class TKVXMacroStringAdaptor : public Implements<kvx::IKVXMacroStrings> {
public:
    // A null buffer asks for the length; otherwise the number of bytes copied is returned, and no
    // terminating zero is added. For "Hello", null gives 5 and a size of 3 copies "Hel" and gives
    // 3. A negative size copies nothing.
    Int GetString(Int id, char* buffer, Int size) final {
        return Guard(
            [&] {
                const std::string text = Read(id);
                return Int(buffer ? text.copy(buffer, std::size_t(std::max(size, 0))) : text.size());
            },
            0);
    }
    Int SetString(Int id, const char* data, Int length) final {
        constexpr Int kLongest = 10'240'000;
        // Null data counts as empty text, and a negative length as zero. The clamped length is
        // also the answer.
        length = data ? std::clamp(length, 0, kLongest) : 0;
        return Guard([&] { return Write(id, TextOfBytes({data, std::size_t(length)})), length; }, 0);
    }
    Int GetInteger(Int id) final {
        return Guard([&] { return ParseInteger<Int>(Trim(Read(id))).value_or(0); }, 0);
    }
    Int SetInteger(Int id, Int value) final {
        return Guard([&] { return Write(id, std::to_string(value)), 0; }, 0);
    }
    Int GetKind(Int) override { return 0; }
    Int ExpandTemplate(const char*, Int, std::intptr_t, kvx::IKVXMacroStrings*) override { return 0; }

    virtual std::string Read(Int id) = 0;
    virtual void Write(Int id, std::string text) = 0;
};

class TKVXWStringsAdaptor final : public TKVXMacroStringAdaptor {
public:
    std::vector<std::string> items;

    Int GetCount() override { return Int(items.size()); }
    std::string Read(Int id) override { return IsIndexOf(id, items) ? items[id] : ""; }
    // An id equal to the count appends and a smaller one replaces. With three items, id 3 adds a
    // fourth, while id 5 is dropped because the list never gets gaps.
    void Write(Int id, std::string text) override {
        if (id == GetCount()) items.emplace_back();
        if (IsIndexOf(id, items)) items[id] = std::move(text);
    }
};

class TKVXTemplateAdaptor final : public TKVXMacroStringAdaptor {
public:
    // Not owned. While it is null, reads and writes reach only the plug-in's own values.
    templates::TTemplateProcessor* processor = nullptr;

    // An id that the processor does not have holds what the plug-in stored during this call.
    std::string Read(Int id) override {
        if (const auto own = own_.find(id); own != own_.end()) return own->second;
        return processor ? ReadTemplateValue(*processor, id).text : "";
    }
    void Write(Int id, std::string text) override {
        // The processor is offered the text first, and only a value it does not accept is stored
        // here. Read looks in the same store first, so the plug-in gets back what it wrote.
        if (!processor || !WriteTemplateValue(*processor, id, text)) own_[id] = std::move(text);
    }
    Int GetKind(Int id) override {
        if (own_.contains(id)) return Int(PropertyKind::Text);
        return processor ? Guard([&] { return Int(ReadTemplateValue(*processor, id).kind); }, 0) : 0;
    }
    Int GetCount() override { return Int(own_.size()); }

    // Returns 0 for success and 1 for failure, and puts the result into entry 0 of the target.
    // Empty text succeeds without touching the target.
    Int ExpandTemplate(const char* text, Int length, std::intptr_t, kvx::IKVXMacroStrings* target) override {
        constexpr int kMaxDepth = 16; // A macro may name itself.
        // Counts per thread, not per object, because each nested macro gets a new adaptor whose
        // own counter would restart at zero. Sixteen levels may be open at once; the next one is
        // refused.
        thread_local int depth = 0;
        if (!text || length <= 0) return 0;
        if (!processor || !target || depth == kMaxDepth) return 1;
        ++depth;
        const Int failed = Guard(
            [&] {
                const std::string result = processor->Process(std::string_view(text, std::size_t(length)));
                return target->SetString(0, result.data(), Int(result.size())), 0;
            },
            1);
        --depth;
        return failed;
    }

private:
    std::map<Int, std::string> own_;
};

}

// Only the first plug-in that has the macro is asked. A negative id from it gives empty text,
// which still counts as an expansion, unlike the missing value returned when no plug-in has the
// macro.
std::optional<std::string> ExpandPluginMacro(const PluginList& plugins, std::string_view name,
                                             templates::TMacroParams& parameters,
                                             templates::TTemplateProcessor& processor) {
    for (const auto& plugin : plugins.FindWith(TJoxPlugin::HasMacros)) {
        if (!plugin->HasMacro(name)) continue;
        const auto list = MakeObject<TKVXWStringsAdaptor>();
        for (std::size_t i = 0; i < parameters.Count(); ++i) list->items.push_back(parameters.Get(i));
        const auto data = MakeObject<TKVXTemplateAdaptor>();
        data->processor = &processor;
        const Int id = plugin->ExecMacro(std::string(name), data.get(), list.get());
        // Must come before the processor is detached, since the id may name one of the processor's
        // values.
        const std::string text = id < 0 ? "" : data->Read(id);
        data->processor = nullptr;
        return text;
    }
    return std::nullopt;
}

}
