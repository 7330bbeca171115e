#include "engine/notation/ConvertSelection.h"

#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Tie.h"
#include "engine/notation/marks/Articulation.h"

#include <unordered_set>

namespace NE {

std::vector<CChord*> GetChordsOf(CNotation& object)
{
    if (auto* chord = As<CChord>(&object))
        return { chord };
    if (auto* head = As<CNoteHead>(&object))
        return { &head->GetChord() };
    if (auto* articulation = As<CArticulation>(&object))
        return { &articulation->GetChord() };
    if (auto* tie = As<CTie>(&object))
        return { &tie->GetFrom().GetChord() };
    std::vector<CChord*> chords;
    if (auto* beam = As<CBeam>(&object)) {
        for (CBeamNode* node : CChain(beam->GetFirstNode()))
            chords.push_back(&node->GetChord());
    }
    return chords;
}

std::vector<CChord*> GetSelectedChords(const CSelectedNotationList& selection, bool withRests)
{
    auto& [revision, deletions, chords] = selection.m_known[withRests];
    if (revision == selection.GetRevision() && deletions == CNotation::GetDeletionCount())
        return chords;
    revision = selection.GetRevision();
    deletions = CNotation::GetDeletionCount();
    chords.clear();
    std::unordered_set<CChord*> known;
    for (CNotation* object : selection.Collect<CNotation>()) {
        for (CChord* chord : GetChordsOf(*object)) {
            if ((withRests || !chord->IsRest()) && known.insert(chord).second)
                chords.push_back(chord);
        }
    }
    return chords;
}

// The heads that the object stands for: one note, or of its chords those that were chosen, or else all.
static std::vector<CNotation*> HeadsOf(CNotation& object, const CSelectedNotationList& selection)
{
    if (object.IsKindOf(CNoteHead::Class))
        return { &object };
    if (auto* tie = As<CTie>(&object))
        return { &tie->GetFrom() };
    std::vector<CNotation*> heads;
    for (CChord* chord : GetChordsOf(object)) {
        if (chord->IsRest())
            heads.push_back(chord);
        const std::size_t before = heads.size();
        for (CNoteHead* head : CChain(chord->GetFirstNoteHead()))
            if (selection.chosenHeads.contains(CNotationPtr(*head).GetKey()))
                heads.push_back(head);
        if (heads.size() == before)
            for (CNoteHead* head : CChain(chord->GetFirstNoteHead()))
                heads.push_back(head);
    }
    return heads;
}

static std::vector<CNotation*> Converted(CNotation& object, SelectionOf wanted,
                                         const CSelectedNotationList& selection)
{
    if (wanted == SelectionOf::NoteHeads)
        return HeadsOf(object, selection);
    std::vector<CNotation*> found;
    if (wanted == SelectionOf::Ties) {
        for (CNotation* head : HeadsOf(object, selection)) {
            if (auto* note = As<CNoteHead>(head); note && note->GetOutgoingTie())
                found.push_back(note->GetOutgoingTie()->GetMain());
        }
        return found;
    }
    for (CChord* chord : GetChordsOf(object)) {
        if (wanted == SelectionOf::Articulations && chord->GetArticulation())
            found.push_back(chord->GetArticulation());
        else
            found.push_back(chord);
    }
    return found;
}

bool ConvertSelection(CSelectedNotationList& selection, SelectionOf wanted)
{
    const std::vector<CNotationPtr> before = selection.GetPtrs();
    std::vector<CNotationPtr> after;
    bool any = false;
    for (const CNotationPtr& handle : before) {
        CNotation* object = handle.GetNotation();
        if (!object)
            continue;
        if (GetChordsOf(*object).empty()) {
            after.push_back(handle);
            continue;
        }
        for (CNotation* found : Converted(*object, wanted, selection)) {
            after.emplace_back(*found);
            any = true;
        }
    }
    if (!any || after == before)
        return false;
    if (wanted == SelectionOf::NoteHeads)
        selection.chosenHeads.clear();
    else
        for (const CNotationPtr& handle : before)
            if (handle.GetNotationClass() == &CNoteHead::Class)
                selection.chosenHeads.insert(handle.GetKey());
    selection.Replace(after);
    return true;
}
}
