#include "view/PlaceInMusic.h"

#include "engine/model/conductor/Conductor.h"

#include <algorithm>

void CPlaceInMusic::Set(const NE::CConductor& conductor, const NE::CLocation& place)
{
    m_place = place;
    m_tick = conductor.LocationToTicks(place);
    m_songEnd = conductor.GetEndTick();
}

void CPlaceInMusic::Follow(const NE::CConductor& conductor)
{
    const int from = conductor.GetConductorMeasures().GetFirstShiftedTick();
    if (m_tick > 0 && m_tick >= from) // the beginning stays the beginning
        m_tick = std::max(m_tick + conductor.GetEndTick() - m_songEnd, from);
    const bool stays = conductor.LocationToTicks(m_place) == m_tick;
    Set(conductor, stays ? m_place : conductor.TicksToLocation(m_tick));
}
