#pragma once
#include <QHeaderView>

#include <optional>

class CGridWnd;
class QScrollBar;

// The rows or the columns of one view, which are called lines here: their sizes, their places and their
// headings. Lines count as the grid does, and line 0 is the heading across the others. Frozen lines stay
// where they are while the others scroll. The grid itself handles the mouse.
class CGridHeaderView : public QHeaderView
{
public:
    CGridHeaderView(Qt::Orientation orientation, CGridWnd& grid);

    bool OfRows() const { return orientation() == Qt::Vertical; }
    int Along(const QPoint& point) const { return OfRows() ? point.y() : point.x(); }
    int GetRoom() const; // of the viewport
    QScrollBar& GetScrollBar() const;

    void Freeze(int count, int headers);
    // The view is a pane behind another one, which shows the headings and the frozen lines.
    void MakeLaterPane();
    int GetFrozen() const { return m_frozen; }
    int GetHeaders() const { return m_headers; }
    int GetFrozenLength() const;

    int GetSize(int line) const;
    int GetSizeWhenShown(int line);
    void SetSize(int line, int size); // below 0: the default
    bool IsHidden(int line) const;
    void SetHidden(int line, bool hide);
    // Lines of the default size get the new default. The others are scaled.
    void Rescale(int defaultSize, double factor);
    void CopySizes(CGridHeaderView& other);

    // Places are those in the grid's viewport.
    int GetStart(int line) const;
    int FindLine(int at) const;        // -1: before all lines; count() + 1: behind them
    int FindNearestLine(int at) const; // from 1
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
    int m_sizeOfLine0 = -1; // below 0: what its headings need
};
