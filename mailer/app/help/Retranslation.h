#pragma once

#include <string>
#include <vector>

namespace mailer {

// Translates the open windows after a switch of the language: create it before the switch, call Apply() after
// it. Captions that contain values keep the old language until their window sets them again.
class Retranslation {
public:
    Retranslation();
    void Apply() const;

private:
    std::vector<std::string> before_;
};

}
