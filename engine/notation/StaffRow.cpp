#include "engine/notation/StaffRow.h"

#include "engine/model/parts/StaffDescription.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Score.h"

namespace NE {

CStaffRow::CStaffRow(CScore& score, CStaffDescription& description, int index)
    : octaveLines(*description.GetTrack()), m_score(score), m_description(&description),
      m_track(*description.GetTrack()), m_measures(score.m_slotCount), m_index(index),
      m_conductor(description.IsConductor())
{
}

int CStaffRow::GetLineCount() const { return m_track.GetStaffKind(); }

CMeasure* CStaffRow::FindMeasure(int number) const
{
    m_score.EngraveIfDue(number);
    if (due.IsSet(number))
        return nullptr; // engraving has not come to it
    const int slot = m_score.GetSlot(number);
    return slot >= 0 ? m_measures[slot].get() : nullptr;
}

CMeasure* CStaffRow::GetMeasure(int number)
{
    m_score.EngraveIfDue(number);
    const int slot = m_score.GetSlot(number);
    if (slot < 0)
        return nullptr;
    if (!m_measures[slot])
        m_measures[slot] = std::make_unique<CMeasure>(*this, *m_score.FindColumn(number));
    return m_measures[slot].get();
}

void CStaffRow::ClearMeasure(int number)
{
    if (const int slot = m_score.GetSlot(number); slot >= 0)
        m_measures[slot].reset();
}
}
