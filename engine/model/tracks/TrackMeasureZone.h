#pragma once
#include "engine/model/tracks/TrackPosition.h"
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"

namespace NE {
class CEngraveNote;
class CTrackMeasureSlice;

// A stretch of a track's measure, up to the next zone that concerns the same voice. It says whether
// music is written there in one voice or in an upper and a lower one (its "voice kind"), and whether
// it is a tuplet. Where voices are split, an upper and a lower zone run side by side.
//
// The measure keeps its zones by start; among equal ones the lower comes last. Look-ups and edits
// over several zones are CTrackMeasure's.
class CTrackMeasureZone : public CTrackPosition
{
    OBJECT_CLASS(CTrackMeasureZone)

public:
    explicit CTrackMeasureZone(CUndoManager* undo = nullptr) : CTrackPosition(undo) {}
    // The measure takes the zone.
    CTrackMeasureZone(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start,
                      int voiceKind, int tupletKind);

    const CSlice& GetStart() const { return m_start; }
    void SetStart(CUndoManager* undo, const CSlice& start);
    int GetVoiceKind() const { return m_voiceKind; }
    void SetVoiceKind(CUndoManager* undo, int voiceKind);
    int GetTupletKind() const { return m_tupletKind; } // 0 none, 3 triplet, 5 quintuplet
    bool IsTuplet() const { return m_tupletKind != 0; }
    void SetTupletKind(CUndoManager* undo, int tupletKind);
    // A tuplet that nothing uses but the notes of an ornament: its number is not shown.
    bool IsIdle() const { return m_idle; }

    CTrackMeasureZone* GetNext() const { return m_next; }
    CTrackMeasureZone* GetPrevious() const { return m_previous; }
    void SetNext(CTrackMeasureZone* zone) { m_next = zone; }
    void SetPrevious(CTrackMeasureZone* zone) { m_previous = zone; }

    // Where the next zone of the same voice starts, else the measure's end.
    CSlice GetEnd() const;
    // Where the voices split, or come together again.
    CSlice GetSplitEnd() const;
    bool Contains(const CSlice& position) const;
    CTrackMeasureSlice* FindStartSlice() const;
    CTrackMeasureZone* GetNextOfSameKind(bool stopWhereVoicesSplit) const;
    CTrackMeasureZone* GetPrevAffecting() const; // No command uses this.

    // Cuts the zone in two. A half that is no longer a valid tuplet is dissolved.
    void SplitAt(CUndoManager* undo, const CSlice& position);
    void SplitIntoVoices(CUndoManager* undo, bool tidy); // No command uses this.
    bool UpdateNoAttackFlag(CUndoManager* undo);
    bool VoicesDifferOnlyByGraceNotes() const;
    void ScaleMeasurePositions(CUndoManager* undo, int a, int b) override;

    // ---- Tuplets --------------------------------------------------------------------------------
    int GetTupletDivision() const; // units of one member, 0 without a tuplet
    // Returns whether the position is on the grid that cuts each member into `subdivision` steps.
    bool IsOnTupletGrid(const CSlice& position, int subdivision = 4) const;
    // Do all notes of the voice stand on the grid? The last warning says why not.
    bool CheckNotesFitTuplet(bool checkEnd, bool checkChain) const;
    // Gives notes that end off the grid an end on it.
    void FitNotesToTuplet(CUndoManager* undo, int subdivision = 4);
    void FitNotesToTupletInRange(CUndoManager* undo, const CSlice& start, const CSlice& end);
    // Moves the notes from the tuplet to plain positions. False when the zone has none.
    bool DissolveTuplet(CUndoManager* undo, bool useAverageAttack);
    void RemoveTuplet(CUndoManager* undo, bool useAverageAttack);
    void DivideTuplet(CUndoManager* undo);
    // Makes a tuplet without notes a plain zone again; true when it did. Otherwise notes whether
    // the tuplet is idle.
    bool CheckTupletZone(CUndoManager* undo);
    bool RevertIfIdle(CUndoManager* undo);
    void UpdateIdleFlag(CUndoManager* undo);

    void Serialize(CArchive& archive) override;

private:
    CTrackMeasureZone* m_next = nullptr;
    CTrackMeasureZone* m_previous = nullptr;
    CSlice m_start;
    std::uint8_t m_voiceKind = SingleVoice;
    std::int16_t m_tupletKind = 0;
    bool m_idle = false;
    bool m_noAttack = false;

    UNDO_STATE(CTrackMeasureZone, CTrackPosition, m_next, m_previous, m_start, m_voiceKind,
               m_tupletKind, m_idle, m_noAttack)
};

// The zones that hold a position: one for both voices, or one for each. Missing ones are null.
struct CZonesAt
{
    CTrackMeasureZone* both = nullptr;
    CTrackMeasureZone* upper = nullptr;
    CTrackMeasureZone* lower = nullptr;
};
}
