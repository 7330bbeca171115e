#include "view/player/PracticeLoop.h"

#include "engine/engrave/marks/EngraveRehearsalMark.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "settings/Settings.h"

#include <cstdlib>
#include <utility>

std::vector<CMarkPlace> FindRehearsalMarks(const NE::CSong& song)
{
    std::vector<CMarkPlace> marks;
    const NE::CConductor& conductor = *song.GetConductor();
    for (int i = 0; i < conductor.GetMeasureCount(); ++i) {
        const NE::CTrackMeasure* measure = conductor.FindTrackMeasure(i);
        for (auto* slice = measure ? measure->GetFirstSlice() : nullptr; slice;
             slice = slice->GetNext()) {
            if (const auto* mark = slice->FindMark<NE::CEngraveRehearsalMark>())
                marks.push_back({ slice->GetLocation(), mark->GetText() });
        }
    }
    return marks;
}

// Of several marks with that text, returns the place of the one nearest to where the marker was set.
static std::optional<NE::CLocation> FindMark(const NE::CSong& song, const CMarkPlace& marker)
{
    const auto distance = [&](const NE::CLocation& place) {
        return std::pair(std::abs(place.measure - marker.place.measure), place != marker.place);
    };
    std::optional<NE::CLocation> nearest;
    for (const CMarkPlace& mark : FindRehearsalMarks(song)) {
        if (mark.name == marker.name && (!nearest || distance(mark.place) < distance(*nearest)))
            nearest = mark.place;
    }
    return nearest;
}

CPracticeLoop::CPracticeLoop()
    : times(Setting::RepeatCount), pauseBefore(Setting::InitialPause),
      pauseBetween(Setting::PauseBetweenLoops), firstPercent(Setting::StartTempoPercent),
      lastPercent(Setting::StartEndPercent)
{
}

int CPracticeLoop::GetPercent(int loop) const
{
    return times < 2 ? firstPercent
                     : firstPercent + loop * (lastPercent - firstPercent) / (times - 1);
}

void CPracticeLoop::SetRange(const NE::CSong& song, const NE::CLocation& from,
                             const std::optional<NE::CLocation>& to)
{
    m_from = { from, "" };
    m_to = to ? std::optional(CMarkPlace{ *to, "" }) : std::nullopt;
    for (const CMarkPlace& mark : FindRehearsalMarks(song)) {
        if (mark.place == from)
            m_from = mark;
        if (mark.place == to)
            m_to = mark;
    }
}

NE::CLocation CPracticeLoop::GetFrom(const NE::CSong& song) const
{
    return m_from.name.empty() ? m_from.place : FindMark(song, m_from).value_or(NE::CLocation());
}

std::optional<NE::CLocation> CPracticeLoop::GetTo(const NE::CSong& song) const
{
    if (!m_to)
        return {};
    const auto to = m_to->name.empty() ? std::optional(m_to->place) : FindMark(song, *m_to);
    return to && GetFrom(song) < *to ? to : std::nullopt;
}
