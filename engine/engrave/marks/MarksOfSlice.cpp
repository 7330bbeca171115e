#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/engrave/marks/EngraveFingering.h"
#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveRehearsalMark.h"
#include "engine/engrave/marks/EngraveSpelling.h"
#include "engine/engrave/marks/EngraveTempo.h"
#include "engine/engrave/marks/EngraveTie.h"
#include "engine/model/Conductor.h"
#include "engine/model/Error.h"
#include "engine/model/Track.h"

// How slices and tracks find their marks: at most one of a kind stands at a slice.

namespace NE {
namespace {

template <class T>
T* GetMark(CTrackMeasureSlice& slice, CUndoManager* undo, bool create)
{
    T* mark = slice.FindMark<T>();
    return mark || !create ? mark : new T(undo, &slice);
}

template <class T>
using Look = T* (CTrackMeasureSlice::*)(CUndoManager*, bool);

template <class T>
T* GetMarkOfTrack(CTrack& track, Look<T> look, int measure, const CSlice& position,
                  CUndoManager* undo, bool create)
{
    CTrackMeasureSlice* slice = track.GetSlice(measure, position, undo, create);
    return slice ? (slice->*look)(undo, create) : nullptr;
}
}

#define MARK_OF_SLICE(T, Get)                                                                      \
    T* CTrackMeasureSlice::Get(CUndoManager* undo, bool create)                                    \
    {                                                                                              \
        return GetMark<T>(*this, undo, create);                                                    \
    }                                                                                              \
    T* CTrack::Get(int measure, const CSlice& position, CUndoManager* undo, bool create)           \
    {                                                                                              \
        return GetMarkOfTrack(*this, &CTrackMeasureSlice::Get, measure, position, undo, create);   \
    }

MARK_OF_SLICE(CEngraveLyric, GetEngraveLyric)
MARK_OF_SLICE(CEngraveSpelling, GetEngraveSpelling)
MARK_OF_SLICE(CEngraveChordName, GetEngraveChordName)
MARK_OF_SLICE(CEngraveTempo, GetEngraveTempo)
MARK_OF_SLICE(CEngraveDynamicMark, GetEngraveDynamicMark)
MARK_OF_SLICE(CEngraveRehearsalMark, GetRehearsalMark)
MARK_OF_SLICE(CEngraveFingering, GetEngraveFingering)
MARK_OF_SLICE(CEngraveInstrumentSoundChange, GetEngraveInstrumentSoundChange)
MARK_OF_SLICE(CEngraveTie, GetEngraveTie)

CEngraveBeamGroup* CTrackMeasureSliceVoice::GetEngraveBeamGroup(CUndoManager* undo, bool create)
{
    return m_beamGroup || !create ? m_beamGroup : new CEngraveBeamGroup(undo, this);
}

CEngraveArticulation* CTrackMeasureSliceVoice::GetEngraveArticulation(CUndoManager* undo,
                                                                      bool create)
{
    return m_articulation || !create ? m_articulation : new CEngraveArticulation(undo, this);
}

CEngraveBeamGroup* CTrack::GetEngraveBeamGroup(int measure, const CSlice& position, int voice,
                                               CUndoManager* undo, bool create)
{
    auto* record = GetSliceVoice(CLocation(measure, position), voice, undo, create);
    return record ? record->GetEngraveBeamGroup(undo, create) : nullptr;
}

CEngraveArticulation* CTrack::GetEngraveArticulation(int measure, const CSlice& position, int voice,
                                                     CUndoManager* undo, bool create)
{
    auto* record = GetSliceVoice(CLocation(measure, position), voice, undo, create);
    return record ? record->GetEngraveArticulation(undo, create) : nullptr;
}

CEngraveNote* CTrackMeasureSlice::AddNewNote(CUndoManager* undo, const CLocation& notatedEnd,
                                             int voice, int pitch, int attackTick, int velocity,
                                             int releaseTick, int releaseVelocity)
{
    ENGINE_ASSERT(!notatedEnd.slice.IsSet() || notatedEnd >= GetLocation(), "Conductr");
    return new CEngraveNote(undo, this, notatedEnd, voice,
                            { pitch, attackTick, velocity, releaseTick, releaseVelocity });
}
}
