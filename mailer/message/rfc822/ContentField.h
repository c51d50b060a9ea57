#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "message/charsets/Charset.h"

namespace mailer {

// A field with parameters, Content-Type or Content-Disposition:
//     text/plain; charset=utf-8; name*0*=utf-8''L%C3%B6; name*1=we.txt
//
// Continued parameters are joined in numerical order. All values except the boundary are decoded to text.
class ContentField {
public:
    struct Parameter {
        std::string name; // lower case
        std::string value;
    };

    ContentField() = default;
    // `unlabelled` is the charset of 8-bit parameters that name none; null selects the default charset.
    explicit ContentField(std::string_view rawValue, const Charset* unlabelled = nullptr);

    // Returns the main value, such as "text/plain" or "attachment", in lower case and without spaces.
    const std::string& Value() const { return value_; }
    // Returns an empty string if the parameter is missing.
    const std::string& operator[](std::string_view name) const;
    const std::vector<Parameter>& Parameters() const { return parameters_; }

private:
    std::string value_;
    std::vector<Parameter> parameters_;
};

}
