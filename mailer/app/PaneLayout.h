#pragma once

#include <QWidget>
#include <array>
#include <optional>
#include <string>
#include <string_view>

class QSplitter;

namespace mailer {

// Arranges the main window's three panes in one of seven layouts. An outer splitter holds one pane and an
// inner splitter with the other two. The folder pane keeps its width when the window grows.
class PaneLayout final : public QWidget {
public:
    static constexpr std::size_t kRecordSize = 116;

    PaneLayout(QWidget* folders, QWidget* list, QWidget* viewer);

    // Selects a layout by its "WinSplitMode" number (0 if unknown) and resets the splitters.
    void Arrange(int arrangement);
    int Arrangement() const { return arrangement_; }
    // Shows or hides the viewer; the other panes take over its space.
    void ShowViewer(bool show);

    // The stored form of the splitter positions. A malformed record is ignored.
    std::string ToRecord() const;
    void FromRecord(std::string_view record);

protected:
    void showEvent(QShowEvent* event) override;

private:
    using Extents = std::array<int, 2>;
    struct Sizes {
        Extents outer, inner;
    };
    // Returns the current sizes, counting a hidden viewer at the size it would return to.
    Sizes Present() const;
    void Apply();

    const std::array<QWidget*, 3> panes_;
    QSplitter *outer_, *inner_;
    int arrangement_ = 0;
    bool isDue_ = true;           // Apply() is deferred until the window is shown
    std::optional<Sizes> wanted_; // unset for default positions; kept while the viewer is hidden
};

}
