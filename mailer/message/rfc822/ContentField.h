#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "message/charsets/Charset.h"

namespace mailer {

// A field with parameters, Content-Type or Content-Disposition:
//     text/plain; charset=utf-8; name*0*=utf-8''L%C3%B6; name*1=we.txt
//
// Parameters that come in pieces are joined in the order of their numbers, and every form of encoding that
// senders use in them is decoded to text.
class ContentField {
public:
    struct Parameter {
        std::string name; // lower case
        std::string value;
    };

    ContentField() = default;
    // `unlabelled` is the charset of parameters that name none; null means what the bytes look like.
    explicit ContentField(std::string_view rawValue, const Charset* unlabelled = nullptr);

    // "text/plain", "attachment": lower case, without blanks.
    const std::string& Value() const { return value_; }
    // Empty when there is none.
    const std::string& operator[](std::string_view name) const;
    const std::vector<Parameter>& Parameters() const { return parameters_; }

private:
    std::string value_;
    std::vector<Parameter> parameters_;
};

}
