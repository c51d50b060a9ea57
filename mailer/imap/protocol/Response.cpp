#include "imap/protocol/Response.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "imap/protocol/TextNames.h"

namespace mailer::imap {

namespace {

using Kind = TImapAnswerToken::Kind;

Error Malformed(TextId reason, std::string_view line = {}) {
    return {ErrorKind::Invalid, GetLng(reason), std::string(line.substr(0, 100))};
}

bool IsStatus(std::string_view name) {
    return name == "OK" || name == "NO" || name == "BAD" || name == "BYE" || name == "PREAUTH";
}

// Responses that no command of this client asks for are skipped as free text.
bool HasItems(std::string_view name) {
    return name == "FETCH" || name == "LIST" || name == "LSUB" || name == "STATUS" || name == "CAPABILITY" ||
           name == "NAMESPACE" || name == "MYRIGHTS";
}

bool NamesSection(std::string_view atom) {
    return StartsWithNoCase(atom, "BODY[") || EqualNoCase(atom, "RFC822") ||
           EqualNoCase(atom, "RFC822.HEADER") || EqualNoCase(atom, "RFC822.TEXT");
}

void ReadStatusText(std::string_view line, Reply& reply) {
    constexpr std::size_t kMaxWords = 1000, kMaxText = 2000;
    line = Trim(line);
    if (const std::size_t end = line.find(']'); line.starts_with('[') && end != line.npos) {
        for (std::string_view code = line.substr(1, end - 1); !code.empty() && reply.code.size() < kMaxWords;)
            if (const std::string_view word = CutToken(code, ' '); !word.empty())
                reply.code.push_back(reply.code.empty() ? ToUpperAscii(word) : std::string(word));
        line = Trim(line.substr(end + 1));
    }
    reply.text = line.substr(0, kMaxText);
}

// Returns the digits of a literal's announcement if `text` is exactly one.
std::optional<std::string_view> LiteralDigits(std::string_view text) {
    if (text.size() < 3 || !text.starts_with('{') || !text.ends_with('}')) return std::nullopt;
    text = text.substr(1, text.size() - (text.ends_with("+}") ? 3 : 2));
    return !text.empty() && std::ranges::all_of(text, IsDigit) ? std::optional(text) : std::nullopt;
}

// Appends the content of the quoted string at the start of `line` and returns its length; 0 if unterminated.
std::size_t Unquote(std::string_view line, std::string& target) {
    for (std::size_t start = 1, at = 1; at < line.size(); ++at) {
        if (line[at] != '"' && line[at] != '\\') continue;
        target += line.substr(start, at - start);
        if (line[at] == '"') return at + 1;
        start = ++at;
    }
    return 0;
}

std::size_t AtomLength(std::string_view line, bool inFetch) {
    std::size_t at = inFetch && StartsWithNoCase(line, "BODY[") ? std::min(line.find(']'), line.size()) : 0;
    while (at < line.size() && line[at] != ' ' && line[at] != '(' && line[at] != ')') ++at;
    return at;
}

}

Kind TImapAnswerToken::GetKind() const { return response_ ? response_->nodes_[index_].kind : Kind::Nil; }

std::string_view TImapAnswerToken::GetText() const {
    if (!response_) return {};
    const Response::Node& node = response_->nodes_[index_];
    return node.size == 0 ? std::string_view() : std::string_view(&response_->texts_[node.begin], node.size);
}

std::uint64_t TImapAnswerToken::GetNumber() const {
    return ParseInteger<std::uint64_t>(GetText()).value_or(0);
}

std::shared_ptr<const ByteFile> TImapAnswerToken::GetFile() const {
    if (GetKind() == Kind::String) return std::make_shared<MemoryFile>(std::string(GetText()));
    return GetKind() == Kind::File ? response_->files_[response_->nodes_[index_].begin] : nullptr;
}

TImapAnswerToken TImapAnswerToken::GetItem(std::size_t index) const {
    if (!IsList()) return {};
    TImapAnswerToken item(response_, index_ + 1, response_->nodes_[index_].end);
    for (; item && index > 0; --index) item = item.Next();
    return item;
}

TImapAnswerToken TImapAnswerToken::Next() const {
    return response_ ? TImapAnswerToken(response_, response_->nodes_[index_].end, limit_)
                     : TImapAnswerToken();
}

TImapAnswerToken Response::GetItem(std::size_t index) const {
    TImapAnswerToken item(this, 0, static_cast<std::uint32_t>(nodes_.size()));
    for (; item && index > 0; --index) item = item.Next();
    return item;
}

Result<std::string_view> ResponseReader::ReadLine() {
    line_.clear();
    while (!line_.ends_with('\n')) {
        const auto input = source_.Peek();
        if (!input) return input.error();
        const std::string_view piece = input->substr(0, std::min(input->find('\n'), input->size() - 1) + 1);
        if ((bytes_ += piece.size()) > kMaxBytes) return Malformed(NamedText::ImapAnswerTooLong);
        line_ += piece;
        source_.Take(piece.size());
    }
    std::string_view line = line_;
    line.remove_suffix(line.ends_with("\r\n") ? 2 : 1);
    source_.OnLine(line);
    return line;
}

Status ResponseReader::Read(Response& response, const SectionTarget& target) {
    response.tag.clear();
    response.name.clear();
    response.code.clear();
    response.text.clear();
    response.number = 0;
    response.numbers.clear();
    response.fileError.reset();
    response.nodes_.clear();
    response.texts_.clear();
    response.files_.clear();
    bytes_ = 0;

    std::string_view line;
    while (line.empty()) {
        const auto read = ReadLine();
        if (!read) return read.error();
        line = *read;
    }
    const std::string_view whole = line;
    if (line.starts_with('+')) {
        response.tag = "+";
        response.text = Trim(line.substr(1));
        return {};
    }
    response.tag = CutToken(line, ' ');
    std::string_view name = CutToken(line, ' ');
    if (response.tag == "*" && !name.empty() && IsDigit(name.front())) {
        const auto number = ParseInteger<std::uint32_t>(name);
        if (!number) return Malformed(NamedText::ImapUnreadable, whole);
        response.number = *number;
        name = CutToken(line, ' ');
    }
    response.name = ToUpperAscii(name);
    if (IsStatus(response.name)) {
        ReadStatusText(line, response);
        return {};
    }
    if (response.tag != "*" || name.empty()) return Malformed(NamedText::ImapUnreadable, whole);
    if (response.name == "SEARCH") {
        while (!line.empty())
            if (const auto number = ParseInteger<std::uint32_t>(CutToken(line, ' ')); number && *number != 0)
                response.numbers.push_back(*number);
        return {};
    }
    // A literal must be consumed even in a response that is of no interest.
    return HasItems(response.name) || line.ends_with('}') ? ReadItems(line, response, target) : Status();
}

Status ResponseReader::ReadItems(std::string_view line, Response& response, const SectionTarget& target) {
    auto& nodes = response.nodes_;
    std::string& texts = response.texts_;
    const bool isFetch = response.name == "FETCH";
    bool followsSectionName = false;
    std::size_t skipped = 0; // The open lists whose contents are left out.
    open_.clear();
    while (!line.empty()) {
        if (line.front() == ' ') {
            line.remove_prefix(1);
            continue;
        }
        const bool isLeftOut = skipped > 0 || nodes.size() >= kMaxItems;
        const auto index = static_cast<std::uint32_t>(nodes.size());
        const auto begin = static_cast<std::uint32_t>(texts.size());
        const auto add = [&](Kind kind) {
            if (isLeftOut) return texts.resize(begin);
            nodes.push_back({kind, begin, static_cast<std::uint32_t>(texts.size()) - begin, index + 1});
        };
        const bool isSection = std::exchange(followsSectionName, false);
        std::size_t length = 1;
        if (line.front() == '(') {
            add(Kind::List);
            if (isLeftOut || open_.size() >= kMaxDepth)
                ++skipped;
            else
                open_.push_back(index);
        } else if (line.front() == ')' && skipped > 0) {
            --skipped;
        } else if (line.front() == ')') {
            if (open_.empty()) return Malformed(NamedText::ImapUnreadable, line);
            nodes[open_.back()].end = index;
            open_.pop_back();
        } else if (line.front() == '"') {
            length = Unquote(line, texts);
            if (length == 0) return Malformed(NamedText::ImapUnreadable, line);
            add(Kind::String);
        } else if (line.front() == '{') {
            const auto digits = LiteralDigits(line);
            if (!digits) return Malformed(NamedText::ImapUnreadable, line);
            const auto size = ParseInteger<std::uint32_t>(*digits);
            if (!size) return Malformed(NamedText::ImapLiteralTooLarge, line);
            if (auto read = ReadLiteral(*size, isSection, response, target); !read) return read;
            add(isSection ? Kind::File : Kind::String);
            if (isSection && !isLeftOut)
                nodes.back().begin = static_cast<std::uint32_t>(response.files_.size() - 1);
            const auto next = ReadLine();
            if (!next) return next.error();
            line = *next;
            continue;
        } else {
            const bool mayNameSection = isFetch && open_.size() == 1 && !isLeftOut;
            length = AtomLength(line, mayNameSection);
            const std::string_view atom = line.substr(0, length);
            // A mailbox may be called NIL.
            const bool isNil = EqualNoCase(atom, "NIL") && (isFetch || length < line.size());
            if (!isNil) texts += atom;
            add(isNil ? Kind::Nil : Kind::Atom);
            followsSectionName = mayNameSection && NamesSection(atom);
        }
        line.remove_prefix(length);
    }
    return open_.empty() && skipped == 0 ? Status() : Malformed(NamedText::ImapUnreadable, line_);
}

Status ResponseReader::ReadLiteral(std::uint32_t size, bool isSection, Response& response,
                                   const SectionTarget& target) {
    if (isSection ? response.files_.size() >= kMaxSections : (bytes_ += size) > kMaxBytes)
        return Malformed(NamedText::ImapAnswerTooLong);
    std::shared_ptr<ByteFile> file;
    std::optional<FileOutput> output;
    // After a failed write the rest is skipped, so that the connection stays usable.
    const auto check = [&](const Status& status) {
        if (status) return;
        response.fileError = status.error();
        output.reset();
    };
    if (isSection && target.create) {
        auto created = target.create(size);
        if (created)
            output.emplace(*(file = std::move(*created)));
        else
            check(created.error());
    }
    for (std::uint64_t done = 0; done < size;) {
        const auto input = source_.Peek();
        if (!input) return input.error();
        const std::string_view piece = input->substr(0, size - done);
        if (!isSection) response.texts_ += piece;
        if (output) check(output->Write(piece));
        done += piece.size();
        source_.Take(piece.size());
        if (isSection && target.progress)
            if (auto goesOn = target.progress(done, size); !goesOn) return goesOn;
    }
    if (output) check(output->Finish());
    if (isSection) response.files_.push_back(output ? file : nullptr);
    return {};
}

}
