#pragma once

#include <map>
#include <optional>
#include <span>

#include "store/config/ConfigItems.h"

namespace mailer {

// A short text that is inserted where its handle is typed, or by a key.
class TQTemplate final : public ConfigItem<16> {
public:
    // Keys: a key code with bits for Shift, Ctrl and Alt; 0 for none.
    static constexpr Property<std::int32_t> kNewKey{301, "NewKey"};
    static constexpr Property<std::int32_t> kReplyKey{302, "ReplyKey"};
    static constexpr Property<std::int32_t> kEditorKey{303, "EditorKey"};
    static constexpr Property<std::string> kName{304, "Name"};
    static constexpr Property<std::string> kHandle{305, "Handle"};
    static constexpr Property<std::string> kText{306, "Text"};
    static constexpr Property<bool> kShared{307, "Shared"}; // other accounts may use it
    static constexpr Property<bool> kForNew{308, "ForNew"};
    static constexpr Property<bool> kForReplies{309, "ForReplies"};
    static constexpr Property<bool> kForForwards{310, "ForForwards"};
};

// The quick templates of one account, or those common to all in the data folder. Main thread only, but for
// FindText: messages are also made by filters at work.
class TQTStorage final : public TDCStorageAbstract {
public:
    // Load() reads them.
    TQTStorage(StoredFiles& files, const std::filesystem::path& accountFolder);

    // In the order of their handles.
    std::vector<TQTemplate*> Templates() const;
    TQTemplate* Find(std::string_view handle) const;

    // Copies the properties of an edited copy to a template and stores it.
    Status Change(TQTemplate& present, const TQTemplate& edited);

    // The text of the template with this handle, whatever the case of its letters.
    std::optional<std::string> FindText(std::string_view handle, bool onlyShared) const;

protected:
    std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t classId) override;
    void ObjectsAdded(const std::vector<TStoredDC*>&) override { CollectTexts(); }
    void ObjectsDeleted(const std::vector<TStoredDC*>&) override { CollectTexts(); }

private:
    struct Text {
        std::string text;
        bool shared = false;
    };
    void CollectTexts();

    mutable std::mutex textsMutex_; // guards the texts
    std::map<std::string, Text, std::less<>> texts_;
};

// Looks among an account's own templates, then the common ones, then what others share. Any of them may be
// null.
std::optional<std::string> FindQuickTemplateText(std::string_view handle, const TQTStorage* own,
                                                 const TQTStorage* common,
                                                 std::span<const TQTStorage* const> others);

}
