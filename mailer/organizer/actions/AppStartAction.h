#pragma once

#include "core/Texts.h"
#include "organizer/actions/ActionServices.h"

namespace mailer::organizer {

// Starts a program, never through a shell. It keeps running when this program exits.
class TAppStartAction final : public ServedAction {
public:
    enum Comparison : std::int32_t { Is, IsNot, GreaterThan, SmallerThan, IsOneOf, IsNotOneOf };

    // The first two are the older form of the command line.
    static constexpr Property<std::string> kProgram{2, "Program"}, kParameters{3, "CommandLine"};
    // The next two are only stored: a program decides for itself how its window appears.
    static constexpr Property<std::int32_t> kStartMode{4, "StartMode"};
    static constexpr Property<bool> kDetached{5, "Detached"};
    static constexpr Property<bool> kWait{6, "WaitCompletion"}, kStopOthers{7, "StopOthers"};
    static constexpr Property<std::int32_t> kStopIf{8, "StopIf"};
    static constexpr Property<std::string> kStopList{9, "StopList"}, kCommandLine{10, "CommandLineUTF7"};

    using ServedAction::ServedAction;
    ActionKind GetKind() const override { return ActionKind::AppStart; }
    TextId GetCaption() const override { return Text::StartAProgram; }
    std::span<const PropertyInfo> GetPropertyTable() const override;
    std::string GetDisplayText() const override;
    Status Execute(ActionRun& run) override;

    std::string GetCommandLine() const;
    void SetCommandLine(std::string_view line);
    // Returns the program and its arguments. A link is always one argument, or a part of one.
    Result<std::vector<std::string>> GetWords() const;
    bool StopsOn(int exitCode) const;
};

// Reads comma-separated integers. Returns none if any piece is not one.
std::vector<int> ReadIntegerList(std::string_view text);

}
