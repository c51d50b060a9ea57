#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace mailer {

struct DefinitionToken {
    enum class Kind { End, Keyword, Identifier, Integer, String };
    Kind kind = Kind::End;
    std::string text; // without brackets or quotes
    std::int32_t number = 0;
    int line = 1;
};

// Takes a text of the definition language apart.
class DefinitionScanner {
public:
    using Complaint = std::function<void(int line, std::string_view what)>;
    DefinitionScanner(std::string_view text, Complaint complain)
        : rest_(text), size_(text.size()), complain_(std::move(complain)) {}

    DefinitionToken Next();
    // These return the place of the latest token in the text.
    std::size_t TokenStart() const { return tokenStart_; }
    std::size_t TokenEnd() const { return size_ - rest_.size(); }

private:
    void SkipBlanks();
    void SkipComment();
    char Take();
    DefinitionToken TakeString();
    DefinitionToken TakeInteger();
    bool TakeBracketedName(DefinitionToken& token);

    std::string_view rest_;
    std::size_t size_, tokenStart_ = 0;
    int line_ = 1;
    Complaint complain_;
};

}
