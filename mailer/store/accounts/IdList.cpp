#include "store/accounts/IdList.h"

#include <algorithm>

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
    ids_.clear();
    bool damaged = false;
    for (std::size_t next; (next = rest.find("\r\n")) != rest.npos; rest.remove_prefix(next + 2)) {
        const std::string_view line = rest.substr(0, next),
                               id = line.substr(0, line.rfind(kChecksumSeparator));
        // Older programs wrote no checksum. Noise is told from their lines by not being printable.
        if (!IsPrintable(line) && rest.substr(0, next + 2) != LineOf(id))
            damaged = true;
        else if (!id.empty())
            ids_.emplace(id);
    }
    end_ = text->size() - rest.size();
    // An unfinished line was being written when the program was killed. A cut cipher block reads as zeros.
    std::string unfinished(rest);
    std::erase_if(unfinished, [](char c) { return c == kChecksumSeparator || c == '\r' || c == '\0'; });
    if (damaged || !IsPrintable(unfinished)) {
        const std::filesystem::path copy = path.string() + ".damaged";
        const std::string lines = LinesOf(ids_);
        if (auto kept = files_.Replace(copy, *text, platform::Previous::Drop); !kept) return kept;
        if (auto written = files_.Replace(path, lines, platform::Previous::Drop); !written) return written;
        end_ = lines.size();
        TellUser(FormatText(NamedText::IdListDamaged, path.string(), copy.string()));
    }
    loaded_ = true;
    return {};
}

bool IdList::Contains(std::string_view id) const {
    const std::lock_guard lock(mutex_);
    return Load() && ids_.contains(id);
}

std::vector<std::string> IdList::All() const {
    const std::lock_guard lock(mutex_);
    if (!Load()) return {};
    return {ids_.begin(), ids_.end()};
}

Status IdList::Add(const std::vector<std::string>& ids) {
    const std::lock_guard lock(mutex_);
    if (auto loaded = Load(); !loaded) return loaded;
    std::string lines;
    std::vector<std::string> fresh;
    for (const std::string& id : ids) {
        if (id.empty() || id.find_first_of(std::string_view("\r\n\0", 3)) != id.npos || ids_.contains(id))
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
    ids_.insert(fresh.begin(), fresh.end());
    return {};
}

Status IdList::Keep(const std::function<bool(const std::string&)>& keep) {
    const std::lock_guard lock(mutex_);
    if (auto loaded = Load(); !loaded) return loaded;
    auto kept = ids_;
    if (std::erase_if(kept, [&](const std::string& id) { return !keep(id); }) == 0) return {};
    const std::string text = LinesOf(kept);
    if (auto written = files_.Replace(path_(), text, platform::Previous::Drop); !written) return written;
    ids_ = std::move(kept);
    end_ = text.size();
    return {};
}

}
