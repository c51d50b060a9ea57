#include "store/accounts/IdList.h"

#include <algorithm>
#include <charconv>

#include "core/Ascii.h"
#include "core/KeywordHash.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "store/accounts/TextNames.h"

namespace mailer {

namespace {

constexpr char kChecksumSeparator = '\1';

std::string LineOf(std::string_view id) {
    return std::string(id) + kChecksumSeparator + FormatPattern("%8.8x", {BufCrc32(id)}) + "\r\n";
}

std::string LinesOf(const std::set<std::string, std::less<>>& ids) {
    std::string text;
    for (const std::string& id : ids) text += LineOf(id);
    return text;
}

bool HasChecksum(std::string_view line, std::string_view id) {
    constexpr std::size_t kDigits = 8;
    if (line.size() != id.size() + 1 + kDigits) return false;
    std::uint32_t sum = 0;
    const char* end = line.data() + line.size();
    return std::from_chars(end - kDigits, end, sum, 16).ptr == end && sum == BufCrc32(id);
}

bool IsPrintable(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return (c >= ' ' && c <= '~') || c == '\t'; });
}

}

// The list is loaded on first use, because most runs never need it.
Status IdList::Load() const {
    if (loaded_) return {};
    const std::filesystem::path path = path_();
    auto text = files_.ReadOrRecover(path, [](std::string_view) { return true; });
    if (!text) return text.error();
    std::string_view rest = *text;
    ids_.reset();
    text_.clear();
    text_.reserve(rest.size());
    bool damaged = false;
    for (std::size_t next; (next = rest.find("\r\n")) != rest.npos; rest.remove_prefix(next + 2)) {
        const std::string_view line = rest.substr(0, next),
                               id = line.substr(0, line.rfind(kChecksumSeparator));
        // Older programs wrote no checksum. Noise is told from their lines by not being printable.
        if (!HasChecksum(line, id) && !IsPrintable(line))
            damaged = true;
        else if (!id.empty())
            text_.append(id) += '\n';
    }
    end_ = text->size() - rest.size();
    // An unfinished line was being written when the program was killed. A cut cipher block reads as zeros.
    std::string unfinished(rest);
    std::erase_if(unfinished, [](char c) { return c == kChecksumSeparator || c == '\r' || c == '\0'; });
    if (damaged || !IsPrintable(unfinished)) {
        const std::filesystem::path copy = path.string() + ".damaged";
        const std::string lines = LinesOf(Index());
        if (auto kept = files_.Replace(copy, *text, platform::Previous::Drop); !kept) return kept;
        if (auto written = files_.Replace(path, lines, platform::Previous::Drop); !written) return written;
        end_ = lines.size();
        TellUser(FormatText(NamedText::IdListDamaged, path.string(), copy.string()));
    }
    loaded_ = true;
    return {};
}

IdList::Ids& IdList::Index() const {
    if (!ids_) {
        ids_.emplace();
        for (std::string_view rest = text_; !rest.empty();)
            ids_->emplace_hint(ids_->end(), CutToken(rest, '\n'));
    }
    return *ids_;
}

Result<std::string> IdList::Text() const {
    const std::lock_guard lock(mutex_);
    if (auto loaded = Load(); !loaded) return loaded.error();
    return text_;
}

bool IdList::Contains(std::string_view id) const {
    const std::lock_guard lock(mutex_);
    return Load() && Index().contains(id);
}

std::vector<std::string> IdList::All() const {
    const std::lock_guard lock(mutex_);
    if (!Load()) return {};
    return {Index().begin(), Index().end()};
}

std::vector<std::string> IdList::StartingWith(std::string_view text) const {
    const std::lock_guard lock(mutex_);
    std::vector<std::string> found;
    if (!Load()) return found;
    for (auto id = Index().lower_bound(text); id != Index().end() && id->starts_with(text); ++id)
        found.push_back(*id);
    return found;
}

Status IdList::Add(const std::vector<std::string>& ids) {
    const std::lock_guard lock(mutex_);
    if (auto loaded = Load(); !loaded) return loaded;
    std::string lines;
    std::vector<std::string> fresh;
    for (const std::string& id : ids) {
        if (id.empty() || id.find_first_of(std::string_view("\r\n\0", 3)) != id.npos || Index().contains(id))
            continue;
        lines += LineOf(id);
        fresh.push_back(id);
    }
    if (fresh.empty()) return {};
    auto file = files_.Open(path_(), platform::OpenMode::Create);
    if (!file) return file.error();
    if (auto cut = (*file)->Resize(end_); !cut) return cut;
    if (auto written = (*file)->WriteAt(end_, lines); !written) return written;
    if (auto synced = (*file)->Sync(); !synced) return synced;
    end_ += lines.size();
    for (const std::string& id : fresh) text_.append(id) += '\n';
    Index().insert(fresh.begin(), fresh.end());
    return {};
}

Status IdList::Keep(const std::function<bool(const std::string&)>& keep) {
    const std::lock_guard lock(mutex_);
    if (auto loaded = Load(); !loaded) return loaded;
    auto kept = Index();
    if (std::erase_if(kept, [&](const std::string& id) { return !keep(id); }) == 0) return {};
    const std::string text = LinesOf(kept);
    if (auto written = files_.Replace(path_(), text, platform::Previous::Drop); !written) return written;
    text_.clear();
    for (const std::string& id : kept) text_.append(id) += '\n';
    ids_ = std::move(kept);
    end_ = text.size();
    return {};
}

}
