#include "engine/layout/InstrumentLabels.h"

#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/layout/Bracket.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Score.h"

#include <algorithm>
#include <vector>

namespace NE {
namespace {

const std::string& NameOf(const CTrack& track, bool full)
{
    return full || track.GetShortName().empty() ? track.GetName() : track.GetShortName();
}

// The tracks of each instrument, from the top.
std::vector<std::vector<const CTrack*>> GetInstruments(const CScore& score,
                                                       const CEngraveBracketList* brackets)
{
    std::vector<std::vector<const CTrack*>> instruments;
    const CTrack* lastOfBrace = nullptr;
    for (const auto& row : score.GetRows()) {
        const CTrack* track = &row->GetTrack();
        if (row->IsConductor() || !track->ContainsNotes())
            continue;
        if (!lastOfBrace || score.GetStaffArrangement()->IsTrackAbove(lastOfBrace, track)) {
            lastOfBrace = nullptr;
            instruments.emplace_back();
            for (auto* bracket = brackets ? brackets->GetFirst() : nullptr; bracket;
                 bracket = bracket->GetNext())
                if (bracket->GetKind() == CEngraveBracket::Brace && bracket->GetTopTrack() == track)
                    lastOfBrace = bracket->GetBottomTrack();
        }
        instruments.back().push_back(track);
        if (track == lastOfBrace)
            lastOfBrace = nullptr;
    }
    return instruments;
}
}

std::string GetCommonName(std::span<const CTrack* const> tracks, bool full)
{
    std::string common = NameOf(*tracks[0], full);
    for (const CTrack* track : tracks.subspan(1)) {
        const std::string& name = NameOf(*track, full);
        std::size_t length =
            std::mismatch(common.begin(), common.end(), name.begin(), name.end()).first -
            common.begin();
        const auto endsWord = [&](const std::string& text) {
            return length == text.size() || text[length] == ' ';
        };
        while (length > 0 && !(endsWord(common) && endsWord(name)))
            --length;
        common.resize(length);
    }
    while (!common.empty() &&
           std::string_view(" -,(").find(common.back()) != std::string_view::npos)
        common.pop_back();
    return common;
}

CStaffLabel GetStaffLabel(const CStaff& staff, bool full)
{
    CSystem& system = staff.GetParentSystem();
    for (const CBracket* bracket : system.GetBrackets()) {
        if (!bracket->GetEngrave() ||
            bracket->GetEngraveBracket()->GetKind() != CEngraveBracket::Brace)
            continue;
        const CBracket::Staves staves = bracket->GetStaves();
        if (!staves.top || staff.GetTop() < staves.top->GetTop() ||
            staff.GetTop() > staves.bottom->GetTop())
            continue;
        std::vector<const CTrack*> tracks;
        for (int i = staves.top->GetRow().GetIndex(); i <= staves.bottom->GetRow().GetIndex(); ++i)
            tracks.push_back(system.GetStaff(i)->GetTrack());
        const std::string common = GetCommonName(tracks, full);
        if (!common.empty())
            return { &staff == staves.top ? common : std::string(), staves.bottom };
    }
    return { NameOf(*staff.GetTrack(), full), &staff };
}

CLabelWidths MeasureLabels(const CScore& score, const CEngraveBracketList* brackets, CNotateDC& dc)
{
    CDrawModeGuard guard(dc);
    dc.SelectTextFont(score.GetFontManager()->GetRoleGlobalFontIndex(*score.GetStaffArrangement(),
                                                                     FontInstrumentNames));
    const auto instruments = GetInstruments(score, brackets);
    const auto getWidest = [&](bool full) {
        int widest = 0;
        const auto measure = [&](const std::string& name) {
            widest = std::max(widest,
                              name.empty() ? 0 : dc.DC->GetTextExtent(name).cx + CStaff::NameGap);
        };
        for (const auto& tracks : instruments) {
            const std::string common = GetCommonName(tracks, full);
            measure(common);
            for (const CTrack* track : tracks)
                if (common.empty())
                    measure(NameOf(*track, full));
        }
        return widest;
    };
    return { getWidest(true), getWidest(false), instruments.size() > 1 };
}
int CStaffArrangement::GetInstrumentNameWidth(CSong& song, CNotateDC& dc, bool fullNames) const
{
    dc.SelectTextFont(song.GetFonts().GetRoleGlobalFontIndex(*this, FontInstrumentNames));
    int widest = 0;
    for (const CStaffDescription* staff : m_staves) {
        if (staff->IsHidden() || staff->IsConductor())
            continue;
        const CTrack& track = *staff->GetTrack();
        const std::string& name = fullNames ? track.GetName() : track.GetShortName();
        widest = std::max(widest, static_cast<int>(dc.DC->GetTextExtent(name).cx));
    }
    return widest;
}

}
