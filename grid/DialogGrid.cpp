#include "grid/DialogGrid.h"

#include <QHeaderView>
#include <QScreen>

CDialogGrid::CDialogGrid()
{
    CGridParam& param = GetParam();
    param.activationFlags = CGridParam::OnClick;
    param.enterDirection = CGridParam::Nowhere;
    param.EnableRowMoving(false);
    param.EnableColumnMoving(false);
    param.rowResizeFlags = 0;
    param.colResizeFlags |= CGridParam::FixedHeaders;
    param.transparentBackground = true;
    param.toolTips = true;
    CGridProperties properties;
    properties.verticalLines = false;
    properties.SetCurrentCellFrame(CGridProperties::ThinBorder);
    ChangeProperties(properties);
    ChangeBaseStyle(CGridStylesMap::ColumnHeader, { .control = CGridControlId::Header },
                    CGridStyle::Copy);
    HideCols(0, 0);
}

void CDialogGrid::TintCurrentRow()
{
    CGridProperties properties = GetProperties();
    properties.tintCurrentRow = true;
    ChangeProperties(properties);
}

bool CDialogGrid::ShowsRows(const std::vector<int>& rows)
{
    const bool isInSight = std::any_of(rows.begin(), rows.end(), [this](int row) {
        return row >= GetTopRow() && row <= GetLastVisibleRow();
    });
    if (!isInSight && !rows.empty())
        SetTopRow(rows.front());
    return isInSight;
}

// Asks for the width of all columns as the minimum, because the toolkit limits the preferred size of a
// dialog to two thirds of the screen.
QSize CDialogGrid::minimumSizeHint() const
{
    constexpr double MostOfScreen = 0.8;
    const QSize least = CGridWnd::minimumSizeHint();
    if (sizeAdjustPolicy() != AdjustToContents)
        return least;
    const int room = int(MostOfScreen * screen()->availableGeometry().width());
    const int needed = m_neededWidth ? m_neededWidth : sizeHint().width();
    return { std::max(std::min(needed, room), least.width()), least.height() };
}

// The last column keeps a width that the user gives it.
bool CDialogGrid::OnEndColResize(int col, int)
{
    if (col == GetColCount())
        horizontalHeader()->setStretchLastSection(false);
    return true;
}

void CDialogGrid::showEvent(QShowEvent* event)
{
    CGridWnd::showEvent(event);
    if (m_neededWidth)
        return;
    m_neededWidth = sizeHint().width();
    horizontalHeader()->setStretchLastSection(true); // earlier, it would distort sizeHint
}
