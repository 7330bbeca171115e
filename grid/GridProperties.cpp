#include "grid/GridProperties.h"

CGridPrintSettings::CGridPrintSettings()
{
    constexpr int Rows = 10, Cols = 3, TitlePoints = 16;
    for (CGridData& table : pageTables) {
        table.OpenRows(1, Rows);
        table.OpenCols(1, Cols);
    }
    QFont title;
    title.setBold(true);
    title.setPointSize(TitlePoints);
    pageTables[0].PutStyle(1, 1, { .value = "$D" }, CGridStyle::Copy);
    pageTables[0].PutStyle(1, 3, { .value = "$P/$N" }, CGridStyle::Copy);
    pageTables[1].PutStyle(1, 2, { .value = "$R", .font = title }, CGridStyle::Copy);
}

int CGridPrintSettings::RegisterPageToken(const std::string& token)
{
    pageTokens.push_back(token);
    return int(pageTokens.size()) - 1;
}

static std::vector<std::string> GetFrameNames()
{
    return { "Invert Thin.", "Invert Thick.", "Thin Border.", "Thick Border.", "No Border." };
}

CGridProperties::CGridProperties()
    : m_colors{ { "Grid Lines", {} },
                { "Fixed Lines", {} },
                { "Tracking Line", Qt::red },
                { "Dragging Line", Qt::red },
                { "Background", {} } }
{
    RegisterUserProperty(
        CurrentCell,
        { "Current Cell.", { .control = CGridControlId::ComboBox, .choiceList = GetFrameNames } });
    SetCurrentCellFrame(InvertThin);
}

int CGridProperties::RegisterColorName(const std::string& name, const std::optional<QColor>& value)
{
    const auto found = std::find_if(m_colors.begin(), m_colors.end(),
                                    [&](const auto& color) { return color.first == name; });
    const int index = int(found - m_colors.begin());
    if (found == m_colors.end())
        m_colors.emplace_back(name, value);
    return index;
}

std::optional<QColor> CGridProperties::ColorAt(int index) const
{
    return std::size_t(index) < m_colors.size() ? m_colors[std::size_t(index)].second
                                                : QColor(Qt::black);
}

void CGridProperties::ReplaceColorAt(int index, const std::optional<QColor>& value)
{
    m_colors.at(std::size_t(index)).second = value;
}

void CGridProperties::ChangeUserProperty(int id, const CGridStyle& style)
{
    m_userProperties.at(id).style.ChangeStyle(style, CGridStyle::Override);
}

CGridStyle CGridProperties::UserPropertyStyle(int id) const
{
    const auto found = m_userProperties.find(id);
    return found == m_userProperties.end() ? CGridStyle() : found->second.style;
}

CGridProperties::Frame CGridProperties::GetCurrentCellFrame() const
{
    const std::vector<std::string> names = GetFrameNames();
    const auto found = std::find(names.begin(), names.end(), UserPropertyStyle(CurrentCell).value);
    return found == names.end() ? InvertThin : Frame(found - names.begin());
}

void CGridProperties::SetCurrentCellFrame(Frame frame)
{
    ChangeUserProperty(CurrentCell, { .value = GetFrameNames()[frame] });
}
