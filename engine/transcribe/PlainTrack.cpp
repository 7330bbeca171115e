#include "engine/transcribe/PlainTrack.h"

#include "engine/engrave/TrackMeasureZone.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Conductor.h"
#include "engine/model/Error.h"
#include "engine/model/EventNote.h"
#include "engine/model/EventStream.h"
#include "engine/model/NestedEdit.h"
#include "engine/model/TrackList.h"

#include <algorithm>

namespace NE {
namespace {

constexpr int Lower = CTrackMeasureZone::LowerVoice;

bool IsOfChord(int type) { return type >= CEngraveOrnament::ArpeggioUp; }

std::vector<CEngraveNote*> GetAttacks(const CTrack& track, const CLocation& from,
                                      const CLocation& to, bool lowerVoice)
{
    std::vector<CEngraveNote*> notes;
    for (auto* slice = track.GetSliceAtOrAfter(from); slice && slice->GetLocation() < to;
         slice = track.GetNextSlice(slice))
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->IsAttack() && (note->GetVoice() == Lower) == lowerVoice)
                notes.push_back(note);
    return notes;
}

CTrack::NewNote Describe(const CEngraveNote& note)
{
    CTrack::NewNote described{ .start = note.GetLocation(),
                               .duration = note.GetNotatedDurationTicks(false),
                               .pitch = note.GetPitch(),
                               .velocity = note.GetVelocity(),
                               .releaseVelocity = note.GetReleaseVelocity(),
                               .attackTick = note.GetAttackTick(),
                               .releaseTick = note.GetReleaseTick() };
    if (const CTrackMeasureZone* zone = note.GetZone(); zone && zone->IsTuplet()) {
        described.tupletKind = zone->GetTupletKind();
        described.tuplet = { zone->GetStart().ToUnits(), zone->GetEnd().ToUnits() };
    }
    return described;
}

CEngraveNote* FindNote(const CTrack& track, int tick, int pitch)
{
    for (auto* event = track.GetEventStream()->FindAt(tick); event && event->GetTick() == tick;
         event = event->GetNext())
        if (const auto* on = As<CEventNoteOn>(event); on && on->GetPitch() == pitch)
            return on->GetEngraveNote();
    return nullptr;
}

}

CPlainTrack::CPlainTrack(CUndoManager* undo, CTrack& source, const TypeFilter& isKept)
    : m_undo(undo), m_source(source), m_track(&source)
{
    std::vector<CEngraveOrnament*> ornaments =
        CollectOrnaments(source, 0, source.GetMeasureCount());
    std::erase_if(ornaments, [&](const CEngraveOrnament* ornament) {
        return isKept && !isKept(ornament->GetOrnamentType());
    });
    for (const CEngraveOrnament* ornament : ornaments)
        if (const auto* group = As<CEngraveGraceNoteGroup>(ornament))
            Remember(*group);
    std::erase_if(ornaments,
                  [](const auto* ornament) { return As<CEngraveGraceNoteGroup>(ornament); });
    if (ornaments.empty())
        return;
    m_track = source.GetTrackList()->AddTrack(undo, true, nullptr, false);
    if (!m_track)
        ThrowNotationException();
    m_track->CopyTrackFrom(undo, source);
    for (const CEngraveOrnament* ornament : ornaments)
        Take(*ornament);
}

void CPlainTrack::Delete() const
{
    if (m_track != &m_source)
        m_track->GetTrackList()->DeleteTrack(m_undo, m_track);
}

// From the copy; the source stays as it is.
void CPlainTrack::Take(const CEngraveOrnament& ornament)
{
    const CConductor& conductor = *m_source.GetConductor();
    const bool lower = ornament.IsInLowerVoice(), ofChord = IsOfChord(ornament.GetOrnamentType());
    Ornament taken{ {}, ornament.GetStartLocation(), ornament.GetEndLocation(), {}, {} };
    for (const CEngraveNote* note : GetAttacks(m_source, taken.start, taken.end, lower))
        if (ofChord || ornament.OwnsNote(*note))
            taken.notes.push_back(Describe(*note));
    const auto request = TakeOrnament(m_undo, *m_track, taken.start, lower ? Lower : 0);
    if (!request || taken.notes.empty())
        return;
    taken.request = *request;
    std::vector<CEngraveNote*> plain = GetAttacks(*m_track, taken.start, taken.end, lower);
    if (!ofChord)
        plain.resize(std::min<std::size_t>(plain.size(), 1)); // the highest
    // It was played a little before or after its place, as all that is near.
    const int late =
        *taken.notes.front().attackTick - conductor.LocationToTicks(taken.notes.front().start);
    for (CEngraveNote* note : plain) {
        const int tick = conductor.LocationToTicks(note->GetLocation()) + late;
        note->SetAttackTick(m_undo, std::max(tick, 0));
        note->SetReleaseTick(m_undo, tick + note->GetNotatedDurationTicks(false));
        taken.plain.push_back({ note->GetAttackTick(), note->GetPitch() });
    }
    m_ornaments.push_back(std::move(taken));
}

void CPlainTrack::Remember(const CEngraveGraceNoteGroup& group)
{
    const auto first =
        GetAttacks(m_source, group.GetStartLocation(), group.GetEndLocation(), false);
    const CTrackMeasureSlice* end = m_source.FindSlice(group.GetEndLocation());
    const CEngraveNote* main = end ? end->GetFirstNote() : nullptr;
    while (main && !main->IsAttack())
        main = main->GetNextInSlice();
    if (!first.empty() && main)
        m_graceNotes.push_back({ { first.front()->GetAttackTick(), first.front()->GetPitch() },
                                 { main->GetAttackTick(), main->GetPitch() },
                                 group.IsOnBeat(),
                                 group.HasSlash(),
                                 group.GetStemDirection(),
                                 group.GetFlagCount() });
}

void CPlainTrack::GiveOrnamentsTo(CTrack& track) const
{
    for (const Ornament& ornament : m_ornaments)
        GiveTo(track, ornament);
    for (const GraceNotes& group : m_graceNotes)
        GiveTo(track, group);
}

void CPlainTrack::GiveTo(CTrack& track, const Ornament& ornament) const
{
    std::vector<CEngraveNote*> plain;
    for (const Played& played : ornament.plain)
        if (CEngraveNote* note = FindNote(track, played.tick, played.pitch))
            plain.push_back(note);
    if (plain.empty())
        return;
    const CLocation start = plain.front()->GetLocation(), end = plain.back()->GetNotatedEnd();
    int voice = plain.front()->GetVoice();
    // What else begins there would be taken for its notes.
    for (const CEngraveNote* other : GetAttacks(track, start, end, voice == Lower)) {
        const bool isHigher = other->GetPitch() > plain.front()->GetPitch();
        if (std::count(plain.begin(), plain.end(), other) ||
            (other->GetLocation() == start && !isHigher && !IsOfChord(ornament.request.type)))
            continue;
        if (voice)
            return;
        voice = isHigher ? Lower : CTrackMeasureZone::UpperVoice;
    }

    CAtomicEdit edit(m_undo, "Keep Ornament");
    CUndoManager* const undo = edit.Undo();
    OrnamentRequest request = ornament.request;
    request.lowerVoice = voice == Lower;
    if (start != ornament.start || end != ornament.end) {
        if (MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(undo, track, start, request))
            edit.Commit();
        return;
    }
    std::vector<CTrack::NewNote> notes;
    for (CTrack::NewNote note : ornament.notes)
        if (!IsOfChord(request.type) ||
            std::any_of(plain.begin(), plain.end(),
                        [&](const auto* other) { return other->GetPitch() == note.pitch; })) {
            note.voice = voice;
            notes.push_back(note);
        }
    if (notes.size() == 1) { // of a rolled chord: it is as late as it was
        plain.front()->SetAttackTick(undo, *notes.front().attackTick);
        return edit.Commit();
    }
    for (CEngraveNote* note : plain)
        note->DeleteNote(undo);
    const bool written = std::all_of(notes.begin(), notes.end(), [&](const CTrack::NewNote& note) {
        return track.AddNote(undo, note);
    });
    if (written && AddOrnamentOverPerformance(undo, track, start, end, request))
        edit.Commit();
}

void CPlainTrack::GiveTo(CTrack& track, const GraceNotes& group) const
{
    const CEngraveNote* first = FindNote(track, group.first.tick, group.first.pitch);
    const CEngraveNote* main = FindNote(track, group.main.tick, group.main.pitch);
    if (!first || !main || first->GetVoice() == Lower ||
        first->GetLocation() >= main->GetLocation())
        return;
    const CLocation start = first->GetLocation(), end = main->GetLocation();
    if (FindOverlappingEngraveOrnament(track, start, end, false) ||
        !CreateGraceNoteGroup(track, m_undo, start, end, group.onBeat, group.stemDirection,
                              group.slash))
        return;
    CGraceNoteGroups(*track.GetTrackMeasure(start.measure))
        .Find(start)
        ->SetFlagCount(m_undo, group.flags);
}

}
