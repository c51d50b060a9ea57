#pragma once

#include <QWidget>
#include <array>
#include <optional>
#include <string>
#include <string_view>

class QSplitter;

namespace mailer {

// The main window's three panes, which share it in one of seven ways: an outer splitter holds one of them and
// an inner splitter with the two others. The folders keep their width when the window grows.
class PaneLayout final : public QWidget {
public:
    static constexpr std::size_t kRecordSize = 116;

    PaneLayout(QWidget* folders, QWidget* list, QWidget* viewer);

    // By the numbers of "WinSplitMode"; 0 for one that isn't there. The splitters go to their usual places.
    void Arrange(int arrangement);
    int Arrangement() const { return arrangement_; }
    // The others take its place meanwhile.
    void ShowViewer(bool show);

    // Where the splitters stand, as it is stored. A record that makes no sense changes nothing.
    std::string ToRecord() const;
    void FromRecord(std::string_view record);

protected:
    void showEvent(QShowEvent* event) override;

private:
    using Extents = std::array<int, 2>;
    struct Sizes {
        Extents outer, inner;
    };
    // As they are, or would be if the viewer came back now.
    Sizes Present() const;
    void Apply();

    const std::array<QWidget*, 3> panes_;
    QSplitter *outer_, *inner_;
    int arrangement_ = 0;
    bool isDue_ = true;           // Apply() waits for the window
    std::optional<Sizes> wanted_; // nothing for the usual places; with a hidden viewer, those from before
};

}
