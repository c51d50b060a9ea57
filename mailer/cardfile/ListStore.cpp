#include "cardfile/ListStore.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/StoredFiles.h"
#include "core/Unicode.h"

namespace mailer::cardfile {

namespace {

constexpr std::string_view kMainSection = "_main", kIndex = "_names", kStructure = "_struct", kData = "_data";

std::string SectionOf(const ListKey& key) {
    std::string section = FormatListKeys({key});
    section.resize(section.size() - kNbsp.size());
    return std::string(Trim(section));
}

std::vector<ListKey> IndexOf(const TBigIniFile& ini) {
    return ParseListKeys(ini.ReadString(kMainSection, kIndex));
}

TListData ListOf(const TBigIniFile& ini, const ListKey& key) {
    const std::string section = SectionOf(key);
    return TListData::FromTexts(ini.ReadString(section, kStructure), ini.ReadString(section, kData));
}

std::vector<TListData> ListsOf(const TBigIniFile& ini) {
    std::vector<TListData> lists;
    for (const ListKey& key : IndexOf(ini))
        if (TListData list = ListOf(ini, key); !list.IsEmpty()) lists.push_back(std::move(list));
    return lists;
}

}

TListDataIO::TListDataIO(StoredFiles& files, const std::filesystem::path& dataFolder)
    : files_(files), path_(dataFolder / DataFiles::ListData.Name(files.Enciphered())), ini_(files, path_) {}

std::vector<ListKey> TListDataIO::GetListIndex() const { return IndexOf(ini_); }

TListData TListDataIO::LoadList(const ListKey& key) const {
    const std::vector<ListKey> index = GetListIndex();
    const auto listed = std::ranges::find(index, key);
    return listed == index.end() ? TListData() : ListOf(ini_, *listed);
}

std::vector<TListData> TListDataIO::LoadAll() const { return ListsOf(ini_); }

Status TListDataIO::WriteLists(std::span<const TListData> lists) { return Write(lists, GetListIndex()); }

Status TListDataIO::Rewrite(std::span<const TListData> lists) {
    for (const std::string& section : ini_.Sections()) ini_.EraseSection(section);
    return Write(lists, {});
}

Status TListDataIO::ImportFile(std::string_view content) {
    const std::filesystem::path copy = std::filesystem::path(path_).replace_extension(".tmp");
    std::error_code ignored;
    std::filesystem::remove(copy, ignored);
    if (Status written = files_.Replace(copy, TextOfBytes(content)); !written) return written;
    const TBigIniFile imported(files_, copy);
    std::filesystem::remove(copy, ignored);
    return imported.GetStatus() ? Write(ListsOf(imported), {}) : imported.GetStatus();
}

Status TListDataIO::Write(std::span<const TListData> lists, std::vector<ListKey> index) {
    for (const TListData& list : lists) {
        auto listed = std::ranges::find(index, list.key);
        if (listed == index.end()) listed = index.insert(listed, list.key);
        ini_.WriteString(SectionOf(*listed), kStructure, list.GetStructText());
        ini_.WriteString(SectionOf(*listed), kData, list.GetDataText());
    }
    ini_.WriteString(kMainSection, kIndex, FormatListKeys(index));
    return ini_.Store();
}

}
