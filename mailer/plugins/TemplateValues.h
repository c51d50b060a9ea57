#pragma once

#include <string>

#include "core/Property.h"
#include "templates/TemplateProcessor.h"

// The values of a running template, by the numbers that plug-ins use for them.
namespace mailer::plugins {

struct TemplateValue {
    PropertyKind kind = PropertyKind::None;
    std::string text = {};
};

TemplateValue ReadTemplateValue(templates::TTemplateProcessor& processor, std::int32_t id);
// Returns false if the id names nothing that can be changed.
bool WriteTemplateValue(templates::TTemplateProcessor& processor, std::int32_t id, const std::string& text);

}
