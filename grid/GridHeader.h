#pragma once
#include <QHeaderView>

#include <optional>

class CGridWnd;

// The headings of a grid's rows or columns. Clicks select, edges are dragged to another size or to nothing,
// selected ones to another place. Frozen ones stay where they are while the others scroll.
class CGridHeader : public QHeaderView
{
public:
    CGridHeader(Qt::Orientation orientation, CGridWnd& grid);

    void Freeze(int count);
    int GetFrozenLength() const;
    // All of these count from 0, and pixels as they are on the screen. -1: behind the last one.
    int FindSection(int at) const;
    int FindNearestSection(int at) const;
    int GetPosition(int section) const;
    bool CancelResizing(); // false: nobody drags an edge

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void initStyleOptionForIndex(QStyleOptionHeader* option, int section) const override;

private:
    int Along(const QPoint& point) const;
    std::optional<int> FindEdge(int at) const;
    std::optional<std::pair<int, int>> FindSelectedSections(int section) const;
    // The toolkit knows nothing of frozen sections: it gets the place where it has them.
    QMouseEvent WhereToolkitHasIt(const QMouseEvent& event) const;
    void Hide(int section, bool hide);
    void FinishResizing();
    bool ShowHiddenAround(int section);

    enum { Nothing, Resizing, Selecting, Moving } m_doing = Nothing;
    CGridWnd& m_grid;
    int m_frozen = 0;
    int m_shift = 0;
    int m_resized = 0, m_sizeBefore = 0;
};
