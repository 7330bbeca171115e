#include "engine/model/tracks/TrackList.h"

#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/engrave/marks/EngraveSpanningObject.h"
#include "engine/model/NestedEdit.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/ChannelSettings.h"
#include "engine/model/tracks/TrackLyrics.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace NE {

PERSISTENT_CLASS(CTrackList, CUndoableObList, 513)

CTrackList::CTrackList() = default;

CTrackList::CTrackList(CUndoManager* undo, CSong* song, bool withConductor)
    : CUndoableTyped(undo), m_song(song)
{
    if (!withConductor)
        return;
    auto* conductor = new CConductor(undo, this);
    Add(undo, conductor);
    conductor->SetName(undo, " ");
    conductor->SetStaffKind(undo, 0);
}

CConductor* CTrackList::GetConductor() const
{
    CTrack* const first = First();
    return first && first->IsConductor() ? static_cast<CConductor*>(first) : nullptr;
}

CTrack* CTrackList::GetFirstTrack() const { return First(); }
CTrack* CTrackList::GetLastTrack() const { return Last(); }

CTrack* CTrackList::GetNextTrack(const CTrack* track) const
{
    const std::size_t index = Find(track);
    return index < Size() && index + 1 < Size() ? (*this)[index + 1] : nullptr;
}

CTrack* CTrackList::FindTrackWithMostLyrics() const
{
    CTrack* best = nullptr;
    int most = 0;
    for (CTrack* track : *this) {
        const int lyrics = track->IsConductor() ? 0 : CountLyrics(*track);
        if (lyrics > most) {
            best = track;
            most = lyrics;
        }
    }
    return best;
}

CTrack* CTrackList::AddTrack(CUndoManager* undo, bool after, CTrack* neighbour, bool setUp)
try {
    CNestedEdit edit(undo, "Add Track");
    // Nothing stands before the conductor.
    std::size_t index = after ? Size() : GetConductor() ? 1 : 0;
    if (neighbour) {
        index = Find(neighbour);
        ENGINE_ASSERT(index != NotFound, "Trcklist");
        if (after || neighbour->IsConductor())
            ++index;
    }
    auto* track = new CTrack(undo, this, setUp);
    InsertAt(undo, index, track);
    track->SetName(undo, "Unnamed");
    if (m_song)
        m_song->NoteTrackListChanged();
    edit.Commit();
    return track;
} catch (const CNotationException&) {
    return nullptr;
}

// "Piano" and "Piano Copy 2" both give "Piano".
static std::string BaseOfCopyName(const std::string& name)
{
    std::string base = name;
    const std::size_t at = name.rfind("Copy");
    if (at != std::string::npos && at > 0) {
        const std::string after = name.substr(at + 4);
        const std::size_t digits = after.find_first_not_of(' ');
        int number;
        const bool numbered =
            digits != std::string::npos &&
            std::from_chars(after.data() + digits, after.data() + after.size(), number).ec ==
                std::errc();
        if (after.empty() || numbered)
            base.resize(at);
    }
    base.resize(base.find_last_not_of(' ') + 1);
    return base;
}

std::string CTrackList::NameForCopyOf(const std::string& name) const
{
    const std::string base = BaseOfCopyName(name);
    for (int n = 2;; ++n) {
        std::string copy = base + " Copy " + std::to_string(n);
        if (std::none_of(begin(), end(), [&](const CTrack* t) { return t->GetName() == copy; }))
            return copy;
    }
}

CTrack* CTrackList::DuplicateTrack(CUndoManager* undo, CTrack* source)
try {
    CNestedEdit edit(undo, "Duplicate Track");
    CTrack* const copy = AddTrack(undo, true, source, false);
    if (!copy)
        return nullptr;
    copy->EnsureMeasureCount(undo, source->GetMeasureCount());
    copy->CopyTrackFrom(undo, *source);
    copy->CopyTrackSettingsFrom(undo, *source, true);
    copy->CopyInstrumentSettingsFrom(undo, *source, true);
    CopyChannelSettings(undo, *source, *copy);
    copy->MarkAllMeasuresForEngraving(undo);
    copy->SetName(undo, NameForCopyOf(source->GetName()));
    copy->SetShortName(undo, source->GetShortName()); // it stands before the staff on every page
    copy->SetPlaysHidden(undo, false);
    if (CStaffArrangement* part = m_song ? m_song->GetCurrentStaffArrangement() : nullptr)
        part->AddStaff(undo, copy, true, part->FindStaffOfTrack(source))->SetHidden(undo, false);
    edit.Commit();
    return copy;
} catch (const CNotationException&) {
    return nullptr;
}

namespace {

// A bracket over the deleted track alone goes with it, others end at the track beside it.
void ReleaseBrackets(CUndoManager* undo, CEngraveBracketList& list, CTrack* track, CTrack* above,
                     CTrack* below)
{
    for (CEngraveBracket* bracket = list.GetFirst(); bracket;) {
        CEngraveBracket* const next = bracket->GetNext();
        CTrack* const top = bracket->GetTopTrack() == track ? below : bracket->GetTopTrack();
        CTrack* const bottom =
            bracket->GetBottomTrack() == track ? above : bracket->GetBottomTrack();
        const bool alone = bracket->GetTopTrack() == bracket->GetBottomTrack();
        if (top != bracket->GetTopTrack() || bottom != bracket->GetBottomTrack()) {
            if (alone || !top || !bottom)
                bracket->Delete(undo);
            else
                bracket->SetTracks(undo, top, bottom);
        }
        bracket = next;
    }
}

// What reaches from this measure to a staff of the deleted track.
void ReleaseMeasure(CUndoManager* undo, CTrackMeasure& measure, const CTrack* track)
{
    for (auto* span = measure.GetFirstSpanningEngrave(); span; span = span->GetNext()) {
        if (span->GetEndTrack() == track)
            span->SetEndTrack(undo, measure.GetOwningTrack());
    }
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext()) {
        for (const int voice : AllVoices) {
            CTrackMeasureSliceVoice* record = slice->GetVoice(voice);
            auto* beam = record ? record->GetBeamGroup() : nullptr;
            if (beam &&
                (beam->GetFirstChord().track == track || beam->GetSecondChord().track == track))
                beam->Delete(undo);
        }
    }
}

}

// Nothing in the song may go on naming a track that is no longer in it.
void CTrackList::ReleaseReferences(CUndoManager* undo, CTrack* track)
{
    const std::size_t index = Find(track);
    CTrack* const above = index > 1 ? (*this)[index - 1] : nullptr; // not the conductor
    CTrack* const below = GetNextTrack(track);
    CConductor* const conductor = GetConductor();
    for (int i = 0; conductor && i < conductor->GetMeasureCount(); ++i) {
        if (auto* brackets = conductor->GetConductorMeasure(i)->GetBracketList())
            ReleaseBrackets(undo, *brackets, track, above, below);
    }
    for (CTrack* other : *this) {
        for (int i = 0; other != track && i < other->GetMeasureCount(); ++i) {
            if (CTrackMeasure* measure = other->FindTrackMeasure(i))
                ReleaseMeasure(undo, *measure, track);
        }
    }
}

// The names of pitches in the other staves go by the notes of all.
void CTrackList::MarkWhereWritten(CUndoManager* undo, const CTrack& track)
{
    CConductor* const conductor = GetConductor();
    for (int i = 0;
         conductor && i < std::min(track.GetMeasureCount(), conductor->GetMeasureCount()); ++i) {
        const CTrackMeasure* measure = track.FindTrackMeasure(i);
        if (measure && measure->GetFirstSlice())
            conductor->MarkMeasuresForEngraving(undo, i, i);
    }
}

bool CTrackList::DeleteTrack(CUndoManager* undo, CTrack* track)
try {
    CNestedEdit edit(undo, "Delete Track");
    ENGINE_ASSERT(Find(track) != NotFound && !track->IsConductor(), "Trcklist");
    ReleaseReferences(undo, track);
    MarkWhereWritten(undo, *track);
    Remove(undo, track);
    track->DeleteUndoable(undo);
    if (m_song) {
        m_song->NoteTrackListChanged();
        m_song->MarkAllMeasuresForRelayout(undo);
    }
    edit.Commit();
    return true;
} catch (const CNotationException&) {
    return false;
}

void CTrackList::DeleteAllTracks(CUndoManager* undo, bool keepConductor)
{
    for (std::size_t i = Size(); i-- > 0;) {
        CTrack* const track = (*this)[i];
        if (keepConductor && track->IsConductor())
            continue;
        RemoveAt(undo, i);
        track->DeleteUndoable(undo);
    }
}

void CTrackList::Serialize(CArchive& ar)
{
    CUndoableTyped::Serialize(ar);
    ar.Ref(m_song);
}

}
