#pragma once
#include <QHeaderView>

#include <optional>

class CGridWnd;
class QScrollBar;

// Keeps the sizes and positions of one view's rows, or of its columns, and draws their headings. "Line"
// means a row or a column. Lines count from 1; line 0 is the heading row or the heading column, which
// the other header view draws. Frozen lines do not scroll. Mouse events are passed on to the grid.
class CGridHeaderView : public QHeaderView
{
public:
    CGridHeaderView(Qt::Orientation orientation, CGridWnd& grid);

    bool OfRows() const { return orientation() == Qt::Vertical; }
    int Along(const QPoint& point) const { return OfRows() ? point.y() : point.x(); }
    int GetRoom() const; // the height of the viewport for rows, its width for columns
    QScrollBar& GetScrollBar() const;

    void Freeze(int count, int headers);
    // Hides the headings and unfreezes the lines, because the pane above or to the left shows them.
    void MakeLaterPane(); // No command uses this.
    int GetFrozen() const { return m_frozen; }
    int GetHeaders() const { return m_headers; }
    int GetFrozenLength() const;

    int GetSize(int line) const; // 0 for a hidden line
    int GetSizeWhenShown(int line);
    void SetSize(int line, int size); // a negative size restores the default
    bool IsHidden(int line) const;
    void SetHidden(int line, bool hide);
    // Returns the first line from this one on that is not hidden, else the last such line before it.
    // Returns 0 if there is none besides the headings.
    int FindShownLine(int line) const;
    // Lines of the default size get the new default. The others are scaled.
    void Rescale(int defaultSize, double factor);
    void CopySizes(CGridHeaderView& other); // No command uses this.

    // Positions are pixels in the grid's viewport.
    int GetStart(int line) const;
    int FindLine(int at) const;        // -1: before all lines; count() + 1: behind them
    int FindNearestLine(int at) const; // returns at least 1, also beyond the lines
    int GetFirstScrolled() const { return FindNearestLine(GetFrozenLength()); }
    void ScrollToLine(int line);
    struct CEdge
    {
        int line; // before the edge
        bool isHidden;
    };
    std::optional<CEdge> FindEdge(int at) const;

protected:
    bool viewportEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    QSize sectionSizeFromContents(int section) const override;

private:
    CGridHeaderView& GetOther() const;
    void DrawHeading(QPainter& painter, int line) const;

    CGridWnd& m_grid;
    int m_frozen = 0, m_headers = 0;
    bool m_isLaterPane = false;
    int m_sizeOfLine0 = -1; // negative: as large as its headings need
};
