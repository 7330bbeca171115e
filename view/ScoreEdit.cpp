#include "view/ScoreEdit.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ConvertSelection.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "view/Program.h"

#include <algorithm>
#include <climits>
#include <unordered_set>

// -- Notes ------------------------------------------------------------------------------------

std::vector<NE::CEngraveNote*> GetSelectedNotes(const CBVView& view)
{
    std::vector<NE::CEngraveNote*> notes;
    std::unordered_set<NE::CEngraveNote*> known;
    const auto add = [&](const NE::CNoteHead& head) {
        NE::CEngraveNote* note = head.GetEngraveNote();
        note = note ? note->GetFirstPieceOfEvent() : nullptr;
        if (note && known.insert(note).second)
            notes.push_back(note);
    };
    for (NE::CNotation* object : view.GetScore()->GetSelection().Collect<NE::CNotation>()) {
        if (const auto* head = As<NE::CNoteHead>(object)) {
            add(*head);
            continue;
        }
        for (NE::CChord* chord : NE::GetChordsOf(*object)) {
            for (NE::CNoteHead* head : NE::CChain(chord->GetFirstNoteHead()))
                add(*head);
        }
    }
    return notes;
}

// -- Stretches --------------------------------------------------------------------------------

std::vector<CStretchesEdit::Stretch> CStretchesEdit::Collect(CBVView& view)
{
    std::vector<Stretch> stretches;
    const CRangeSelection::Region& region = view.GetRegion().Get();
    for (NE::CTrack* track : view.GetRegion().GetTracks())
        stretches.push_back({ track, region.from, region.to });
    if (region)
        return stretches;
    for (const NE::CChord* chord : NE::GetSelectedChords(view.GetScore()->GetSelection(), true))
        stretches.push_back({ chord->GetTrack(), chord->GetLocation(), chord->GetEndLocation() });
    std::sort(stretches.begin(), stretches.end(), [](const Stretch& a, const Stretch& b) {
        return a.track != b.track ? std::less<>()(a.track, b.track) : a.from < b.from;
    });
    std::vector<Stretch> joined;
    for (const Stretch& next : stretches) {
        if (!joined.empty() && joined.back().track == next.track && next.from <= joined.back().to)
            joined.back().to = std::max(joined.back().to, next.to);
        else
            joined.push_back(next);
    }
    return joined;
}

CStretchesEdit::CStretchesEdit(CBVView& view, CUndoManager* undo)
    : CScoreEdit(view, undo), stretches(Collect(view))
{
}

std::string CStretchesEdit::FindMissing(CBVView& view)
{
    return Collect(view).empty()
               ? "Select a region, or select notes and rests, before using this command."
               : "";
}

void CStretchesEdit::ShowPlace(CBVView& view)
{
    int first = INT_MAX, last = 0;
    for (const auto& [track, from, to] : Collect(view)) {
        first = std::min(first, from.measure);
        last = std::max(last, to.measure - to.slice.IsZero());
    }
    view.ShowMeasures(first, last);
}
