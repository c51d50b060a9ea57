/*
 * Turns the reason why a calculation failed into the sentence that GetLng supplies for it. An
 * error without a case of its own, including one added to the enumeration later, is reported as
 * too complex.
 */
#include "editctl/buffer/CalculationErrors.h"

#include "core/Texts.h"
#include "editctl/buffer/TextNames.h"

namespace mailer::editctl {

std::string Explain(CalculationError error) {
    switch (error) {
        case CalculationError::NoExpression:
            return GetLng(NamedText::CalculationHasNoExpression);
        case CalculationError::DivisionByZero:
            return GetLng(NamedText::CalculationDividesByZero);
        case CalculationError::OutOfRange:
            return GetLng(NamedText::CalculationOutOfRange);
        case CalculationError::NotArithmetic:
            return GetLng(NamedText::CalculationNeedsNumbers);
        default:
            return GetLng(NamedText::CalculationTooComplex);
    }
}

}
