#include "engine/notation/StaffRow.h"

#include "engine/model/StaffDescription.h"
#include "engine/model/Track.h"
#include "engine/notation/Score.h"

namespace NE {

CStaffRow::CStaffRow(CScore& score, CStaffDescription& description, int index)
    : octaveLines(*description.GetTrack()), m_score(score), m_description(&description),
      m_track(*description.GetTrack()), m_measures(score.GetMeasureCount()), m_index(index),
      m_conductor(description.IsConductor())
{
}

int CStaffRow::GetLineCount() const { return m_track.GetStaffKind(); }

CMeasure* CStaffRow::FindMeasure(int number) const
{
    m_score.EngraveIfDue(number);
    if (due.IsSet(number))
        return nullptr; // engraving has not come to it
    const auto index = static_cast<std::size_t>(number - m_score.GetFirstMeasureNumber());
    return index < m_measures.size() ? m_measures[index].get() : nullptr;
}

CMeasure* CStaffRow::GetMeasure(int number)
{
    m_score.EngraveIfDue(number);
    const auto index = static_cast<std::size_t>(number - m_score.GetFirstMeasureNumber());
    if (index >= m_measures.size())
        return nullptr;
    if (!m_measures[index])
        m_measures[index] = std::make_unique<CMeasure>(*this, number);
    return m_measures[index].get();
}

void CStaffRow::ClearMeasure(int number)
{
    const auto index = static_cast<std::size_t>(number - m_score.GetFirstMeasureNumber());
    if (index < m_measures.size())
        m_measures[index].reset();
}
}
