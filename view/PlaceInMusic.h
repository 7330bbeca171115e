#pragma once
#include "engine/model/values/Location.h"

namespace NE {
class CConductor;
}

// A place that stays with its music when measures before it come or go, or barlines move.
class CPlaceInMusic
{
public:
    const NE::CLocation& Get() const { return m_place; }
    void Set(const NE::CConductor& conductor, const NE::CLocation& place);
    // After an edit, while the song still knows what has moved.
    void Follow(const NE::CConductor& conductor);

private:
    NE::CLocation m_place;
    int m_tick = 0, m_songEnd = 0; // before the edit
};
